/*
 * Decides which elliptic curve a key exchange up to TLS 1.2 uses. A table leads from group numbers
 * to curve identifiers, and another holds the server's order of preference for each suite hash,
 * with and without the safe curves. The caller passes the selector the safeCurves flag, which
 * picks the row. Suite B modes narrow the choice through their own checks, which the selector does
 * not repeat.
 */
#include "extension/groups.h"

#include <algorithm>
#include <array>

#include "cms/asn1/oid.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "engine/alerts.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/environment/algorithms.h"

namespace {

using namespace NamedGroup;

constexpr std::pair<std::uint32_t, std::string_view> curves[] = {
    {secp256r1, ZVTASNOID::VALUE_EC_NamedCurve_secp256r1}, {secp384r1, ZVTASNOID::VALUE_EC_NamedCurve_secp384r1},
    {secp521r1, ZVTASNOID::VALUE_EC_NamedCurve_secp521r1}, {x25519, ZVTASNOID::VALUE_EC_NamedCurve_x25519},
    {x448, ZVTASNOID::VALUE_EC_NamedCurve_x448},
};

// The first group of a row is used for clients that name none. Rows are padded with zeros.
struct Preference {
    std::uint32_t suiteHash;
    bool safeCurves;
    std::array<std::uint32_t, 5> groups;
};
// Each pair of hash and flag has one row, so at most one row fits a call.
constexpr Preference preferences[] = {
    {CipherSpec::prfSHA256, false, {secp256r1, secp384r1, secp521r1}},
    {CipherSpec::prfSHA256, true, {x25519, secp256r1, x448, secp384r1, secp521r1}},
    {CipherSpec::prfSHA384, false, {secp384r1, secp521r1, secp256r1}},
    {CipherSpec::prfSHA384, true, {x448, secp384r1, secp521r1, x25519, secp256r1}},
};

}  // namespace

std::string_view getCurveOfGroup(std::uint32_t group) {
    const auto* found = std::ranges::find(curves, group, &std::pair<std::uint32_t, std::string_view>::first);
    return found != std::end(curves) ? found->second : std::string_view();
}

// The general mode switches on both levels, while the other two settings switch on one each.
SuiteB::SuiteB(const EnvironmentHandle& environment)
    : is128(environment.algorithms->suiteBMode || environment.algorithms->suiteB128Mode),
      is192(environment.algorithms->suiteBMode || environment.algorithms->suiteB192Mode) {}

// P-384 belongs to both levels, P-256 only to the 128-bit one. With the 192-bit level alone,
// secp384r1 is the only group left.
bool SuiteB::allows(std::uint32_t group) const {
    return !any() || group == secp384r1 || (is128 && group == secp256r1);
}

// The provider is asked for X25519 alone, and only if the setting is on.
bool TLSv12SafeCurvesSupported(const SSLHandle& shp) {
    return shp.connection->settings.tlsv12SafeCurves &&
           getAlgorithmFactory(shp).make_ECDHE_PublicKeyGenAlgorithm(ZVTASNECParameters(getCurveOfGroup(x25519))) != nullptr;
}

bool mayChooseSafeCurves(const SSLHandle& shp) {
    return !SuiteB(*shp.connection->environment).any() && (shp.fellBackFromTLS13 || TLSv12SafeCurvesSupported(shp));
}

std::uint32_t TLSv12SupportedGroupSelector(const std::vector<std::uint32_t>& clientGroups, std::uint32_t suiteHash, bool safeCurves) {
    if (suiteHash == CipherSpec::prfOfVersion)  // suites older than TLS 1.2 have no preference
        return clientGroups.empty() ? std::uint32_t{secp256r1} : clientGroups.front();
    for (const Preference& row : preferences) {
        if (row.suiteHash != suiteHash || row.safeCurves != safeCurves)
            continue;
        if (clientGroups.empty())
            return row.groups.front();
        // The row's order decides: for SHA-384 without safe curves, a client list of secp256r1,
        // secp384r1 gives secp384r1.
        for (const std::uint32_t group : row.groups) {
            // Zero is padding, and without this check a client that lists group 0 would match it.
            if (group != 0 && std::ranges::find(clientGroups, group) != clientGroups.end())
                return group;
        }
    }
    // Reached if the row shares no group with the client, or if no row has this hash.
    throwError<ZVTSSLException>(Code::Engine::noCiphers, "no matching named curves", Alert::handshakeFailure);
}
