/*
 * Lets a test put a connection into the state after a handshake without any peer. OpenEnvironment
 * supplies the environment, OpenConnection opens a connection in it, and connect() gives this
 * connection an engine whose protocol calls functions that the test provides. Both wrappers close
 * their handles when they are destroyed, so the environment should be declared first and thus be
 * closed last.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "engine/protocolmanager.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/registry.h"
#include "support/pki.h"
#include "tls13/protocol.h"
#include "zvtssl.h"

// A protocol that does what a test tells it.
class ScriptedProtocol : public SSLProtocol {
public:
    explicit ScriptedProtocol(SSLHandle* handle, int versionId = 0) : SSLProtocol(handle, handle->protocolManager.get()), id(versionId) {}

    int id;
    std::function<int(std::uint8_t*, int)> receive = [](std::uint8_t*, int) { return 0; };
    // This copies the default of receive when the object is made. A test that replaces receive
    // later must also set peek if both are to behave alike.
    std::function<int(std::uint8_t*, int)> peek = receive;
    std::function<int(const std::uint8_t*, int)> send = [](const std::uint8_t*, int length) { return length; };
    std::function<int()> run = [] { return 0; };  // every other operation

    int Receive(std::uint8_t* buffer, int length) override { return receive(buffer, length); }
    int Peek(std::uint8_t* buffer, int length) override { return peek(buffer, length); }
    int Send(const std::uint8_t* data, int length) override { return send(data, length); }
    int Handshake() override { return run(); }
    int Handshake(int) override { return run(); }
    int ReHandshake() override { return run(); }
    int Close() override { return run(); }
    int KeyUpdate() override { return run(); }
    int SendTicket() override { return run(); }
    int SendPostHskCertificateRequest() override { return run(); }
    int getVersionId() const override { return id; }
};

constexpr int tls13Id = 34;

// Opens an environment and, unless told otherwise, initialises it with a key store that holds one trusted authority.
struct OpenEnvironment {
    void* handle = nullptr;

    explicit OpenEnvironment(bool initialise = true, const std::function<void(EnvironmentHandle&)>& configure = {}) {
        // The key store is built on first use and then shared by all later environments.
        static const std::string keyring = pki::keyring({}, {pki::makeAuthority("Test Root")});
        EXPECT_EQ(zvt_environment_open(&handle), 0);
        EXPECT_EQ(zvt_attribute_set_buffer(handle, ZVT_KEYRING_DATA, keyring.data(), static_cast<int>(keyring.size())), 0);
        // This runs before the initialisation, so a test can still change what the initialisation
        // reads.
        if (configure)
            configure(get());
        if (initialise) {
            EXPECT_EQ(zvt_environment_init(handle), 0);
        }
    }
    ~OpenEnvironment() { zvt_environment_close(&handle); }
    OpenEnvironment(const OpenEnvironment&) = delete;
    OpenEnvironment& operator=(const OpenEnvironment&) = delete;

    EnvironmentHandle& get() const { return *HandleRegistry::instance().environment(handle); }
};

struct OpenConnection {
    void* handle = nullptr;

    explicit OpenConnection(const OpenEnvironment& environment) { EXPECT_EQ(zvt_secure_soc_open(environment.handle, &handle), 0); }
    ~OpenConnection() { zvt_secure_soc_close(&handle); }
    OpenConnection(const OpenConnection&) = delete;
    OpenConnection& operator=(const OpenConnection&) = delete;

    SecureSocHandle& get() const { return *HandleRegistry::instance().connection(handle); }

    // Puts the connection into the state after a handshake. The test decides what the returned protocol does.
    ScriptedProtocol& connect(bool isServer = false, int versionId = 0) const {
        SecureSocHandle& connection = get();
        const auto engine = makeStreamEngine(ProtocolMask::TLSV12, &connection, isServer);
        const auto protocol = std::make_shared<ScriptedProtocol>(engine.get(), versionId);
        engine->protocolManager->useProtocol(protocol);
        engine->session = std::make_unique<ZvtSSLSession>(isServer, ZVTBuffer(16, "0123456789abcdef"));
        // The protocol version is {3, 4} for TLS 1.3 and {3, 3} for TLS 1.2. Every versionId other
        // than tls13Id, including the default 0, therefore gives a TLS 1.2 engine.
        engine->version = {3, static_cast<std::uint8_t>(versionId == tls13Id ? 4 : 3)};
        connection.sslHandle = engine;
        connection.state = 2;
        // The local pointer ends here, so the reference relies on the engine's protocol manager to
        // keep the protocol alive. It should not be used after another connect(), which replaces
        // the engine, or after the connection is closed.
        return *protocol;
    }
};
