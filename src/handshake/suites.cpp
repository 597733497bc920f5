/*
 * Connects a handle with the CipherSuite object in its connection's settings. The functions add
 * what the handle knows, such as enabled protocols, version and renegotiation state, and leave
 * building, searching and choosing to CipherSuite.
 */
#include "handshake/suites.h"

#include "state/connection.h"
#include "state/environment/hellos.h"

namespace {

// Returns a reference, not a copy, so a choice works on the lists as ssl_GetV3CipherSuite left
// them.
const CipherSuite& suitesOf(const SSLHandle& shp) {
    return shp.connection->settings.cipherSuite;
}

// Passes the handle's version as it stands, so it must be set before an offer is judged.
int select(const SSLHandle& shp, ZVTASNCBuffer offer, ServerKey key) {
    return suitesOf(shp).selectV3Cipher(shp.enabledProtocols, shp.version.major, shp.version.minor, offer, key);
}

ZVTBuffer getSignals(const SSLHandle& shp, std::uint32_t protocols) {
    const EnvironmentHandle& environment = *shp.connection->environment;
    // The renegotiation value needs both switches, and is left out once the connection has
    // protected renegotiation.
    const bool renegotiationScsv =
        environment.hellos->renegotiationIndicationEnable && environment.hellos->renegotiationIndicationScsv && !shp.renegotiation_protected;
    return CipherSuite::getV3SpecialCipherSuite(protocols, renegotiationScsv, environment.hellos->fallbackScsvClient);
}

}  // namespace

ZVTBuffer ssl_GetV3CipherSuite(SSLHandle& shp) {
    return shp.connection->settings.cipherSuite.getV3CipherSuite(shp.enabledProtocols);
}
ZVTBuffer ssl_GetV3CipherSuiteInV2(SSLHandle& shp) {
    return shp.connection->settings.cipherSuite.getV3CipherSuiteInV2(shp.enabledProtocols);
}

ZVTBuffer ssl_GetV3SpecialCipherSuite(const SSLHandle& shp) {
    return getSignals(shp, shp.enabledProtocols);
}
ZVTBuffer getSignallingSuites(const SSLHandle& shp) {
    // Passes a fixed TLS 1.2 mask instead of the enabled protocols, so the signals do not depend
    // on which versions are enabled.
    return getSignals(shp, ProtocolMask::TLSV12);
}

bool ssl_GetHaveECCCipherSuite(const SSLHandle& shp) {
    return suitesOf(shp).getHaveECCCipherSuite(shp.enabledProtocols);
}

int ssl_SelectV3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return select(shp, offer, ServerKey::any);
}
int ssl_SelectV3CipherFromV2(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return suitesOf(shp).selectV3CipherFromV2(shp.version.major, shp.version.minor, offer);
}
int ssl_SelectV2Cipher(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return suitesOf(shp).selectV2Cipher(offer);
}
int ssl_Select_RSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return select(shp, offer, ServerKey::RSA);
}
int ssl_Select_DSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return select(shp, offer, ServerKey::DSA);
}
int ssl_Select_ECDSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer) {
    return select(shp, offer, ServerKey::EC);
}

// Needs no handle, since it searches only the given offer.
bool GetIsV3CipherIncluded(std::uint32_t suite, ZVTASNCBuffer offer) {
    return CipherSuite::search_V3Suite(suite, offer);
}
