#pragma once

#include "support/endpoint.h"

// The key store of both ends, and the settings with which they agree on one version.
inline const std::string& keyringOfBothEnds() {
    static const pki::Identity root = pki::makeAuthority("Root");
    static const std::string keyring = pki::keyring({{pki::makeLeaf("localhost", root), "own"}}, {root});
    return keyring;
}

inline Settings speaking(int version, Settings more = {}) {
    more.insert(more.end(), {{ZVT_PROTOCOL_TLSV10, 0}, {ZVT_PROTOCOL_TLSV11, 0}, {version, 1}, {ZVT_KEYRING_LABEL, "own"}});
    return more;
}
