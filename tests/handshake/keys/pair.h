#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "cms/crypto/utility.h"
#include "codec/exceptions.h"
#include "engine/protocolmanager.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "support/bytes.h"
#include "support/pki.h"

// A client and a server that exchange handshake messages directly, without sockets, records or a state machine. The effects of an operation are the
// messages that it sends, the alert and the premaster secret.

class KeyWire {
public:
    ZVTBuffer sent;       // the last message
    ZVTBuffer premaster;  // the input of the master secret
    int alert = -1;       // the last alert
    bool cipherChanged = false;
};

template <class Version>
class WiredProtocol : public Version, public KeyWire {
public:
    using Version::Version;
    int WriteHskMsg(const std::uint8_t* bytes, int length) override {
        sent.assign(static_cast<unsigned>(length), bytes);
        return length;
    }
    int SendAlert(std::uint8_t, std::uint8_t description) override {
        alert = description;
        return 2;
    }
    int MakeMasterSecret(ZVTASNCBuffer secret) override {
        premaster = ZVTBuffer(secret);
        return 0;
    }
    int SendCertificateStatus() override { return 0; }
    int SendChangeCipherSpec() override { return cipherChanged = true; }
};

const pki::Identity& testAuthority();
const pki::Identity& testKey(pki::KeyKind kind);  // one certificate for each kind, made once
std::unique_ptr<ZVTKeyRecord> makeKeyRecord(const pki::Identity& identity);
// RSA without padding: the caller provides the whole block.
ZVTBuffer encryptBlock(const pki::Identity& identity, const ZVTBuffer& block);

class KeyParty {
public:
    KeyParty(bool isServer, ProtocolVersion version);
    ~KeyParty();

    void own(pki::KeyKind kind);          // shows this certificate
    void trust(pki::KeyKind kind);        // has taken this certificate from the peer
    void receive(ZVTASNCBuffer message);  // makes it the current message

    std::shared_ptr<EnvironmentHandle> environment;
    std::shared_ptr<SecureSocHandle> connection;
    std::shared_ptr<SSLHandle> shp;
    std::unique_ptr<ZVTKeyRecord> key;
    ZVTBuffer input;
};

template <class Version>
class KeySide : public KeyParty {
public:
    KeySide(bool isServer, ProtocolVersion version) : KeyParty(isServer, version), protocol(shp.get(), shp->protocolManager.get()) {}
    WiredProtocol<Version> protocol;
};

// Both sides after the ServerHello of a suite.
template <class Version>
class KeyPeers {
public:
    KeyPeers(ProtocolVersion version, std::uint32_t kea, std::uint32_t suiteHash = 1) : client(false, version), server(true, version) {
        for (KeyParty* side : {static_cast<KeyParty*>(&client), static_cast<KeyParty*>(&server)}) {
            side->shp->pendingCipherSpec.Kea = kea;
            side->shp->pendingCipherSpec.Suite_Hash = suiteHash;
            side->shp->clientRandom.fill(1);
            side->shp->serverRandom.fill(2);
        }
    }
    void ownServerKey(pki::KeyKind kind) {
        server.own(kind);
        client.trust(kind);
    }
    void shareSecret(const char* label, std::string_view secret) {
        for (KeyParty* side : {static_cast<KeyParty*>(&client), static_cast<KeyParty*>(&server)}) {
            side->environment->algorithms->preSharedKeyLabel = label;
            side->environment->algorithms->preSharedKey = ZVTBuffer(text(secret));
        }
    }
    void serverToClient() { client.receive(server.protocol.sent); }
    void clientToServer() { server.receive(client.protocol.sent); }

    KeySide<Version> client, server;
};
