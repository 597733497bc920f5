#pragma once

#include "state/cipherspec.h"

constexpr ProtocolVersion versionDTLS10{1, 0}, versionDTLS12{1, 2};

constexpr ProtocolVersion getHighestDTLSVersion(std::uint32_t protocolMask) {
    return (protocolMask & ProtocolMask::DTLSV12) != 0 ? versionDTLS12 : versionDTLS10;
}

// On the wire, a DTLS version is encoded as its complement.
constexpr ProtocolVersion complementOf(ProtocolVersion version) {
    return {static_cast<std::uint8_t>(~version.major), static_cast<std::uint8_t>(~version.minor)};
}
