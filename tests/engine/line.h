/*
 * Joins a client and a server connection of the library within one process, so that a test can run
 * real handshakes and look at the engine behind the handles. A Site sets up and initialises an
 * environment, and a Line opens one connection in it on a given socket. Pair runs the server's
 * handshake on a second thread while the client's runs on the calling one, because each end waits
 * for the other's messages.
 */
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "engine/protocolmanager.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/registry.h"
#include "support/bytes.h"
#include "support/pki.h"
#include "zvtssl.h"

// Both ends of connections through the C interface, over pairs of sockets.

inline const pki::Identity& root() {
    static const pki::Identity identity = pki::makeAuthority("Test Root");
    return identity;
}
class Site {
public:
    Site(std::uint32_t sessionType, std::uint32_t protocols, const std::vector<pki::Entry>& keys, const pki::Identity& trusted = root()) {
        EXPECT_EQ(zvt_environment_open(&handle), 0);
        EnvironmentHandle& environment = get();
        const std::string keyring = pki::keyring(keys, {trusted});
        EXPECT_EQ(zvt_attribute_set_buffer(handle, ZVT_KEYRING_DATA, keyring.data(), static_cast<int>(keyring.size())), 0);
        environment.connectionSettings.sessionType = sessionType;
        environment.connectionSettings.protocolMask = protocols;
        environment.connectionSettings.sslv2HelloEnable = false;
        environment.connectionSettings.clientDefaultCertEnable = true;
        EXPECT_EQ(zvt_environment_init(handle), 0);
    }
    ~Site() { EXPECT_EQ(zvt_environment_close(&handle), 0); }
    Site(const Site&) = delete;
    Site& operator=(const Site&) = delete;
    EnvironmentHandle& get() const { return *HandleRegistry::instance().environment(handle); }

    void* handle = nullptr;
};

class Line {
public:
    Line(const Site& site, int socket) : d_socket(socket) {
        EXPECT_EQ(zvt_secure_soc_open(site.handle, &handle), 0);
        connection().fd = socket;
    }
    ~Line() {
        // After the shutdown, reads find the end of the stream and writes fail, so closing the
        // connection cannot wait for the peer. The descriptor is closed last, because the
        // connection still uses it.
        shutdown(d_socket, SHUT_RDWR);
        if (handle != nullptr) {
            EXPECT_EQ(zvt_secure_soc_close(&handle), 0);
        }
        close(d_socket);
    }
    Line(const Line&) = delete;
    Line& operator=(const Line&) = delete;

    SecureSocHandle& connection() const { return *HandleRegistry::instance().connection(handle); }
    SSLHandle& engine() const { return *connection().sslHandle; }
    // If this end fails, the shutdown wakes the other end, which may still be waiting for a
    // message in its own thread. Without it, the join in Pair might never return.
    int shakeHands() {
        const int code = zvt_secure_soc_init(handle);
        if (code != 0)
            shutdown(d_socket, SHUT_RDWR);
        return code;
    }
    std::string receive() {  // what the application reads, or the code in brackets
        char buffer[100];
        int count = 0;
        const int code = zvt_secure_soc_read(handle, buffer, sizeof buffer, &count);
        return code != 0 ? "(" + std::to_string(code) + ")" : std::string(buffer, static_cast<std::size_t>(count));
    }

    void* handle = nullptr;

private:
    int d_socket;
};

struct Sockets {
    int ends[2] = {-1, -1};
    Sockets() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0); }
};

// Sockets is a base class because bases are constructed before members, so ends is filled when the
// two Lines take their descriptors from it.
struct Pair : Sockets {
    Line server, client;
    int serverCode = -1, clientCode = -1;
    Pair(const Site& serverSite, const Site& clientSite) : server(serverSite, ends[0]), client(clientSite, ends[1]) {
        std::thread other([&] { serverCode = server.shakeHands(); });
        clientCode = client.shakeHands();
        other.join();
    }
    bool isOpen() const { return serverCode == 0 && clientCode == 0; }
};
