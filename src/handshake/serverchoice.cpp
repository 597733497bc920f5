// Which of its keys a server uses, and which cipher suite it chooses for it.

#include <algorithm>
#include <iterator>

#include "certificate/keys.h"
#include "certificate/peerchain.h"
#include "certificate/testers.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "handshake/clienthello.h"
#include "handshake/keyexchange.h"
#include "handshake/signatures.h"
#include "handshake/suites.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/states.h"

namespace {

int checkSessionType(SSLHandle& shp) {
    switch (shp.connection->settings.sessionType) {
        case ZVT_SERVER_SESSION_WITH_CL_AUTH:
        case ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL:
            return settlePassThrough(shp);  // the application may have decided during the handshake to ask for a certificate
        case ZVT_SERVER_SESSION:
            return 0;
        default:
            return Code::wrongSessionType;
    }
}

bool canServe(SSLHandle& shp, ZVTASNCBuffer offer) {
    switch (getLocalKey(shp).type) {
        case SignatureCode::RSA:
            return !isPssKey(shp) && ssl_Select_RSA_V3Cipher(shp, offer) >= 0;
        case SignatureCode::DSA:
            return ssl_Select_DSA_V3Cipher(shp, offer) >= 0;
        case SignatureCode::ECDSA:
            return ssl_Select_ECDSA_V3Cipher(shp, offer) >= 0;
        default:
            return false;
    }
}

// Chooses the first key that fits the client's offer, or else the last one.
void chooseKey(SSLHandle& shp, ZVTASNCBuffer offer) {
    const std::vector<ZVTConstString> labels = shp.connection->settings.keyLabelList;
    for (const ZVTConstString& label : labels) {
        if (cms_setSSLKey(ZVTString(std::string_view(label)), KeyRole::server, shp) != 0)
            traceMessage("bad label?", ZVTTraceMask::failure);
        if (canServe(shp, offer))
            return;
    }
}

// A certificate can name TLS extensions that its server must support. Returns a text if this one does not support them.
const char* findFeatureObstacle(const ZVTASNx509Extensions& extensions) {
    using namespace ExtensionType;
    constexpr std::int64_t clientCertificateUrl = 2, truncatedHmac = 4;  // accepted, although no hello answers them
    constexpr std::int64_t supported[] = {serverName,      maxFragmentLength, clientCertificateUrl, trustedCaKeys,           truncatedHmac,
                                          statusRequest,   supportedGroups,   ecPointFormats,       signatureAlgorithms,     alpn,
                                          statusRequestV2, longTermSupport,   extendedRandom,       nextProtocolNegotiation, renegotiationInfo};
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(extensions, ZVTASNOID::VALUE_TLSFeature);
    if (extension == nullptr)
        return nullptr;
    try {
        ZVTASNSequenceOf<ZVTASNInteger> features;
        ZVTASNUtility::setDEREncoding(features, extension->extnValue);
        for (const ZVTASNInteger& feature : features) {
            if (std::find(std::begin(supported), std::end(supported), feature.getNumber()) == std::end(supported))
                return "tlsFeature not supported";
        }
        return nullptr;
    } catch (const ZVTException&) {
        return "tlsFeature ASN error";
    }
}

// Removes suites that the key cannot serve, for the rest of the connection: later handshakes use the same key.
void narrowToKey(CipherSuite& suites, std::uint32_t keyType) {
    switch (keyType) {
        case SignatureCode::DSA:
            suites.pruneOffNonDSSCipherSpecs();
            break;
        case SignatureCode::ECDSA:
            suites.pruneOffECWithRSACipherSpecs();
            suites.pruneOffNonECCCipherSpecs();
            break;
        case SignatureCode::RSA:
            suites.pruneOffECWithDSACipherSpecs();
            break;
        default:
            break;
    }
}

CipherSpec getSpec(SSLV3Protocol& protocol, std::uint32_t suite) {
    CipherSpec spec;
    protocol.DecodeCipherSuite(suite, spec);
    return spec;
}

// Removes the suites with DHE for the rest of the connection. Only TLS 1.2 and DTLS 1.2 have any.
void leaveOutDHE(SSLV3Protocol& protocol) {
    const auto hasDHE = [&](std::uint32_t suite) {
        const KeyExchangeKind* const kind = findKeyExchangeKind(getSpec(protocol, suite).Kea);
        return kind != nullptr && kind->agreement == Agreement::finiteField;
    };
    for (const CipherProtocol version : {CipherProtocol::TLSV12, CipherProtocol::DTLSV12})
        std::erase_if(protocol.shp->connection->settings.cipherSuite[version], hasDHE);
}

int selectNewSuite(SSLHandle& shp, const ClientHelloOffer& offer, std::uint32_t keyType) {
    if (offer.isV2Format) {
        if (const int suite = ssl_SelectV3CipherFromV2(shp, offer.v2CipherSpecs); suite >= 0)
            return suite;
    }
    if (!shp.eccSuitesAllowed)
        shp.connection->settings.cipherSuite.pruneOffECCCipherSpecs();
    // narrowToKey leaves some suites that an RSA key cannot serve, such as those with ECDSA in the lists of DTLS.
    return keyType == SignatureCode::RSA ? ssl_Select_RSA_V3Cipher(shp, offer.cipherSuites) : ssl_SelectV3Cipher(shp, offer.cipherSuites);
}

// Many clients refuse to encrypt with a key if its certificate allows only signatures. So key transport is used only if no other suite is certain to
// work: whether this side can sign, and on which curve, depends on what the client has named. Keeps the cipher if possible, because in some lists the
// ECDHE suites start with triple DES.
int avoidKeyTransport(SSLV3Protocol& protocol, ZVTASNCBuffer offer, int suite) {
    SSLHandle& shp = *protocol.shp;
    CipherSpec chosen;
    if (suite < 0 || protocol.DecodeCipherSuite(static_cast<std::uint32_t>(suite), chosen) != 0 || chosen.Kea != CipherSpec::RSA ||
        shp.localKeyRecord == nullptr ||
        SSLCertificateKeyUsageTester(SSLCertificateList(*shp.localKeyRecord), SSLCertificateKeyUsageTester::keyEncipherment)() != 0)
        return suite;
    const bool canSign = std::ranges::count(shp.peerSignatureAlgorithms, std::uint32_t{SignatureCode::RSA}, &SignaturePair::second) != 0;
    const bool hasCurve = shp.eccSuitesAllowed && !shp.sharedList.empty();
    CipherSuite others = shp.connection->settings.cipherSuite;
    for (const CipherProtocol version : {CipherProtocol::TLSV12, CipherProtocol::DTLSV12}) {
        std::erase_if(others[version], [&](std::uint32_t code) {
            const CipherSpec spec = getSpec(protocol, code);
            const KeyExchangeKind* const kind = findKeyExchangeKind(spec.Kea);
            return !canSign || kind == nullptr || kind->signature != SignatureCode::RSA || (kind->agreement == Agreement::curve && !hasCurve) ||
                   spec.Cipher_Alg < std::min<std::uint32_t>(chosen.Cipher_Alg, CipherSpec::AES_CBC);
        });
        std::stable_partition(others[version].begin(), others[version].end(),
                              [&](std::uint32_t code) { return getSpec(protocol, code).Cipher_Alg == chosen.Cipher_Alg; });
    }
    const int other = others.selectV3Cipher(shp.enabledProtocols, shp.version.major, shp.version.minor, offer, ServerKey::RSA);
    return other >= 0 ? other : suite;
}

}  // namespace

int chooseSuite(SSLV3Protocol& protocol, const ClientHelloOffer& offer) {
    SSLHandle& shp = *protocol.shp;
    ZvtSSLSession& session = *shp.session;
    if (const int result = checkSessionType(shp); result < 0)
        return result;
    const bool hasParameters = shp.connection->environment->algorithms->dhParams.has_value();
    if (session.newSession) {
        if (!hasParameters)
            leaveOutDHE(protocol);
        chooseKey(shp, offer.cipherSuites);
    }
    const LocalKey key = getLocalKey(shp);
    if (shp.connection->environment->chains->tlsFeaturesExtnEnable) {
        if (const char* const obstacle = findFeatureObstacle(key.extensions)) {
            traceMessage(obstacle, ZVTTraceMask::failure);
            return Code::Engine::badCertificate;
        }
    }
    if (const int result = checkSuiteB(shp, key); result < 0)
        return result;
    if (session.newSession)  // a resumption needs no key
        narrowToKey(shp.connection->settings.cipherSuite, key.type);

    // A session is resumed with its own suite, which the client must still offer.
    const int suite = session.newSession ? avoidKeyTransport(protocol, offer.cipherSuites, selectNewSuite(shp, offer, key.type))
                      : GetIsV3CipherIncluded(getSessionSuite(session), offer.cipherSuites) ? static_cast<int>(getSessionSuite(session))
                                                                                            : -1;
    if (suite < 0) {
        if (!hasParameters)
            traceMessage("The server has no DH parameters, so the suites with DHE were left out", ZVTTraceMask::failure);
        return refuseHello(protocol, Alert::handshakeFailure, Code::Engine::noCiphers, "Could not find matching cipher.");
    }
    shp.negotiatedCipher = static_cast<std::uint32_t>(suite);
    if (session.newSession) {
        setSessionSuite(session, shp.negotiatedCipher);
        beginSession(shp);
    }
    return 0;
}
