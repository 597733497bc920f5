/*
 * Supplies the identities and settings that the tests share: one authority signs the server and
 * the client, so a keyring with its root trusts both.
 */
#pragma once

#include "support/endpoint.h"

// Keys for both ends of a connection, made once.
struct TestKeys {
    // Initialization runs from top to bottom, so root must stay above the leaves, and these above
    // the keyrings.
    pki::Identity root = pki::makeAuthority("Root", {.key = pki::KeyKind::P256});
    pki::Identity server = pki::makeLeaf("localhost", root, {.key = pki::KeyKind::P256});
    pki::Identity client = pki::makeLeaf("Client", root, {.key = pki::KeyKind::P256});
    std::string serverKeys = pki::keyring({{server, "server"}}, {root});
    std::string clientKeys = pki::keyring({{client, "client"}}, {root});
    std::string trust = pki::keyring({}, {root});

    static const TestKeys& get() {
        static const TestKeys instance;
        return instance;
    }
};

inline Settings onlyTLS13(Settings more = {}) {
    more.insert(more.begin(), {{ZVT_PROTOCOL_TLSV13, 1}, {ZVT_PROTOCOL_TLSV12, 0}, {ZVT_PROTOCOL_TLSV11, 0}, {ZVT_PROTOCOL_TLSV10, 0}});
    return more;
}
