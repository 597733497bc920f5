#pragma once

#include <fcntl.h>

#include <array>
#include <future>

#include "sslv2/scriptedpeer.h"
#include "support/endpoint.h"
#include "support/questions.h"

struct Identities {
    pki::Identity root = pki::makeAuthority("Root"), otherRoot = pki::makeAuthority("Other Root");
    pki::Identity server = pki::makeLeaf("localhost", root, {.key = pki::KeyKind::RSA});
    pki::Identity client = pki::makeLeaf("client", root, {.key = pki::KeyKind::RSA});
    pki::Identity stranger = pki::makeLeaf("stranger", otherRoot, {.key = pki::KeyKind::RSA, .existingKey = client.key});
};
inline const Identities& identities() {
    static const Identities made;
    return made;
}

inline Settings onlySSLv2(const char* kinds = "7") {
    return {{ZVT_V2_CIPHER_SPECS, kinds}, {ZVT_PROTOCOL_SSLV3, ZVT_PROTOCOL_SSLV3_OFF}, {ZVT_PROTOCOL_TLSV10, 0}, {ZVT_PROTOCOL_TLSV11, 0}};
}

inline Environment makeEnvironment(int type, const pki::Identity* own, const Settings& settings) {
    if (own == nullptr)
        return {type, pki::keyring({}, {identities().root}), settings};
    return {type, pki::keyring({{*own, "own"}}, {identities().root}), settings + Settings{{ZVT_KEYRING_LABEL, "own"}}};
}
inline Environment makeServer(const Settings& settings = onlySSLv2(), int type = ZVT_SERVER_SESSION) {
    return makeEnvironment(type, &identities().server, settings);
}
inline Environment makeClient(const Settings& settings = onlySSLv2(), const pki::Identity* own = nullptr) {
    return makeEnvironment(ZVT_CLIENT_SESSION, own, settings);
}

inline std::array<int, 2> makeSocketPair() {
    std::array<int, 2> fds{};
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fds.data()), 0);
    return fds;
}

// After a failure, the end stops sending, so that the other one does not wait for it.
inline std::future<int> startHandshake(Connection& end) {
    return std::async(std::launch::async, [&end] {
        const int code = end.handshake();
        if (code != 0)
            shutdown(end.fd, SHUT_WR);
        return code;
    });
}

// Our end in its handshake with a scripted peer.
struct Scene {
    std::array<int, 2> fds = makeSocketPair();
    Connection ours;
    std::future<int> handshake;
    scripted::Peer peer;  // is destroyed first, which ends the handshake

    Scene(const Environment& environment, const scripted::Kind& kind = scripted::tripleDes, const Settings& settings = {})
        : ours(environment, fds[0], settings), peer(fds[1], getEnum(environment.handle, ZVT_SESSION_TYPE) == ZVT_CLIENT_SESSION, kind) {
        handshake = startHandshake(ours);
    }
};

inline void setBlocking(const Connection& end, bool blocks) {
    EXPECT_EQ(fcntl(end.fd, F_SETFL, blocks ? 0 : O_NONBLOCK), 0);
}
