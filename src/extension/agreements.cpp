// Extensions without data, through which both sides agree on a feature: extended master secret, encrypt-then-MAC, long-term support.

#include "extension/methods.h"
#include "state/connection.h"

namespace TLSExtnMethod {

// If the setting is on, the hello offers the extension even with a session that does not use it, because the server may decline that session.
ZVTBuffer EMS::getExtensionRequest() {
    if (!settings().emsClientEnable && (session().newSession || !session().extendedMasterSecret))
        return {};
    shp.emsOffered = true;
    return encodeExtension(type);
}

void EMS::parseExtensionReply(ZVTASNCBuffer extension) {
    if (!session().newSession && !session().extendedMasterSecret)
        refuse(Alert::unsupportedExtension, "EMS Extension not requested");
    checkEmptyReply<SSLV3Extension_EMS>(extension, "EMS Not valid", "EMS Length Not valid as it must be an empty reply");
    shp.emsNegotiated = session().extendedMasterSecret = true;
}

ZVTBuffer EMS::parseExtensionRequest(ZVTASNCBuffer extension) {
    const bool isResumedWithIt = !session().newSession && session().extendedMasterSecret;
    if (!isResumedWithIt && !settings().emsServerEnable)
        return {};
    if (!session().newSession && !isResumedWithIt) {
        traceMessage("Upgrade to EMS request", ZVTTraceMask::failure);
        session().forgetResumption(shp.peerCertificateBefore);
    }
    decode<SSLV3Extension_EMS>(extension, "EMS Not valid");
    shp.emsOffered = shp.emsNegotiated = session().extendedMasterSecret = true;
    return encodeExtension(type);
}

// If the setting is on, the hello offers the extension even with a session that does not use it: each handshake agrees on it anew, even a resumption.
ZVTBuffer ETM::getExtensionRequest() {
    if (!settings().etmClientEnable && (session().newSession || !session().encryptThenMac))
        return {};
    shp.etmOffered = true;
    return encodeExtension(type);
}

void ETM::parseExtensionReply(ZVTASNCBuffer extension) {
    checkEmptyReply<SSLV3Extension_ETM>(extension, "ETM Not valid", "ETM Length Not valid as it must be an empty reply");
    shp.etmNegotiated = session().encryptThenMac = true;
}

// The answer is provisional until the cipher suite is known: it is withdrawn for suites without a block cipher.
ZVTBuffer ETM::parseExtensionRequest(ZVTASNCBuffer extension) {
    if (session().newSession && !settings().etmServerEnable)
        return {};
    if (!session().newSession && !session().encryptThenMac)
        traceMessage("upgrade to ETM request", ZVTTraceMask::failure);
    decode<SSLV3Extension_ETM>(extension, "ETM Not valid");
    shp.etmOffered = shp.etmNegotiated = session().encryptThenMac = true;
    return encodeExtension(type);
}

ZVTBuffer LTS::getExtensionRequest() {
    if (!settings().ltsEnable)
        return {};
    shp.ltsOffered = true;
    return encodeExtension(type);
}

void LTS::parseExtensionReply(ZVTASNCBuffer extension) {
    decode<SSLV3Extension_LTS>(extension, "LTS Not valid");
    settings().sslv2HelloEnable = false;
    restrictConnection();
}

ZVTBuffer LTS::parseExtensionRequest(ZVTASNCBuffer extension) {
    decode<SSLV3Extension_LTS>(extension, "LTS Length Not valid");
    shp.ltsOffered = true;
    if (!settings().ltsEnable)
        return {};
    settings().sslv2HelloServerEnable = false;
    restrictConnection();
    return encodeExtension(type);
}

// Changes only this connection: the request of one client must not restrict what the environment offers to all others.
void LTS::restrictConnection() {
    shp.enabledProtocols &= ~(ProtocolMask::SSLV2 | ProtocolMask::SSLV3 | ProtocolMask::TLSV10 | ProtocolMask::TLSV11);
    settings().cipherSuite.pruneNonLTSCipherSpecs();
    shp.ltsNegotiated = session().longTermSupport = true;
}

}  // namespace TLSExtnMethod
