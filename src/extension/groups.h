#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "codec/numbers.h"
#include "state/forward.h"

// The elliptic curves of the key exchange up to TLS 1.2.

std::string_view getCurveOfGroup(std::uint32_t group);  // the curve's object identifier; empty for a group that is not used here
inline bool isSafeCurve(std::uint32_t group) {
    return group == NamedGroup::x25519 || group == NamedGroup::x448;
}

// The Suite B modes that are on.
struct SuiteB {
    bool is128, is192;
    explicit SuiteB(const EnvironmentHandle& environment);
    bool any() const { return is128 || is192; }
    bool allows(std::uint32_t group) const;  // every group if no mode is on
};

// Whether X25519 and X448 may be used: they are enabled, and the provider supports them.
bool TLSv12SafeCurvesSupported(const SSLHandle& shp);

// Whether a server may choose X25519 or X448. Suite B allows neither. After a fallback from TLS 1.3, they need not be enabled for TLS 1.2.
bool mayChooseSafeCurves(const SSLHandle& shp);

// Chooses the group of a server's ephemeral key. For suites of TLS 1.2, the server's own order decides, depending on the hash of the suite
// (CipherSpec::Suite_Hash). For older suites, the client's first group is used. An empty client list allows everything. Throws if there is no common
// group.
std::uint32_t TLSv12SupportedGroupSelector(const std::vector<std::uint32_t>& clientGroups, std::uint32_t suiteHash, bool safeCurves);
