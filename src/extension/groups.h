#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "codec/numbers.h"
#include "state/forward.h"

// The elliptic curves of the key exchange up to TLS 1.2.

std::string_view getCurveOfGroup(std::uint32_t group);  // its object identifier; empty for a group that is none of the five
inline bool isSafeCurve(std::uint32_t group) {
    return group == NamedGroup::x25519 || group == NamedGroup::x448;
}

// Whether the modes of Suite B allow it, if any is on.
bool isInSuiteB(const EnvironmentHandle& environment, std::uint32_t group);

// Whether X25519 and X448 may be used: they are switched on, and the provider has them.
bool TLSv12SafeCurvesSupported(const SSLHandle& shp);

// The group of a server's ephemeral key. The server's own order decides, by the hash of the suite (CipherSpec::Suite_Hash); the client's list only
// says what is possible, and an empty one leaves everything possible. Throws when nothing is common.
std::uint32_t TLSv12SupportedGroupSelector(const std::vector<std::uint32_t>& clientGroups, std::uint32_t suiteHash, bool safeCurves);
