// The Certificate message: { total, three length bytes: { length, three: certificate } ... }, the sender's own certificate first.

#include "handshake/certificatemessage.h"

#include <algorithm>

#include "certificate/keys.h"
#include "certificate/peerchain.h"
#include "certificate/staples.h"
#include "certificate/testers.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/trust/path.h"
#include "codec/codes.h"
#include "engine/renegotiation.h"
#include "engine/resumable.h"
#include "handshake/certificatesignatures.h"
#include "handshake/messages.h"
#include "handshake/signatures.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"

namespace {

// How the key exchange uses the server's key.
struct KeyUse {
    std::uint32_t kea;
    std::uint32_t usage;
};
constexpr KeyUse keyUses[] = {
    {CipherSpec::ECDHE_ECDSA, SSLCertificateKeyUsageTester::digitalSignature},
    {CipherSpec::ECDHE_RSA, SSLCertificateKeyUsageTester::digitalSignature},
    {CipherSpec::DHE_RSA, SSLCertificateKeyUsageTester::digitalSignature},
    {CipherSpec::DHE_DSS, SSLCertificateKeyUsageTester::digitalSignature},
    {CipherSpec::RSA, SSLCertificateKeyUsageTester::keyEncipherment},
    {CipherSpec::RSA_PSK, SSLCertificateKeyUsageTester::keyEncipherment},
};

bool mayServeKeyExchange(const SSLHandle& shp, const SSLCertificateList& chain) {
    if (!shp.connection->environment->chains->strictEeKeyUsageCheck)
        return true;
    for (const KeyUse& use : keyUses) {
        if (use.kea == shp.pendingCipherSpec.Kea && !SSLCertificateKeyUsageTester(chain, use.usage)()) {
            if (use.usage == SSLCertificateKeyUsageTester::digitalSignature)
                traceMessage("SSLCertificateKeyUsageTester(digitalSignature) failed", ZVTTraceMask::failure);
            else
                traceMessage("SSLCertificateKeyUsageTester(keyEncipherment) failed");
            return false;
        }
    }
    return true;
}

bool fitsTLSV13(const SSLHandle& shp, const SSLCertificateList& chain) {
    const bool enabled = (shp.connection->settings.protocolMask & ProtocolMask::TLSV13) != 0;
    return SSLCertificateTLS13CompliantTester(chain, enabled, shp.connection->environment->algorithms->strictSigAlg)() != 0;
}

// ---- Sending ----

bool hasCertificateToShow(const SSLHandle& shp) {
    ZVTASNCBuffer own;
    return (shp.isServer || shp.certificateOwed) && cms_getMyCertChain(shp, own) == 0 && !own.empty();
}

int sendChain(SSLV3Protocol& protocol, const SSLCertificateList& chain) {
    ZVTBuffer entries;
    chain.encode(entries);
    zvtsslDissector_Length3ByteVector list;
    list.setValue(std::move(entries));
    zvtsslData body;
    list.encode(body);
    return sendMessage(protocol, HandshakeType::certificate, body.takeBuffer());
}

int sendNoCertificate(SSLV3Protocol& protocol) {
    SSLHandle& shp = *protocol.shp;
    if (shp.isServer)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::noCertificate, "server without a certificate");
    shp.certificateOwed = false;
    noteCertificateAnswer(shp);
    traceMessage("NO CERTIFICATE.");
    if (protocol.level() != ProtocolLevel::SSLV3)
        return sendChain(protocol, {});
    shp.lastSentType = HandshakeType::certificate;
    return std::min(protocol.SendAlert(Alert::warning, Alert::noCertificate), 0);
}

// Export suites before TLS 1.1: a certificate key longer than 512 bits is used only for signing, and replaced by a short one for encryption.
bool needsTemporaryKey(const SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    const ZVTKeyRecord& own = *shp.localKeyRecord;
    return shp.isServer && protocol.level() <= ProtocolLevel::TLSV10 && shp.pendingCipherSpec.Strength == CipherSpec::export40 &&
           own.keySizeInBits > 512 && own.certificate.subjectPublicKeyInfo().algorithm.algorithm == ZVTASNOID::VALUE_RSA;
}

// ---- Receiving ----

SSLCertificateList splitChain(SSLV3Protocol& protocol, const ZVTBuffer& entries) {
    try {
        return readPeerChain(*protocol.shp, entries);
    } catch (const ZVTException&) {  // a truncated entry, or one that is no certificate
        traceMessage("Badly formatted handshake message", ZVTTraceMask::failure);
        protocol.SendAlert(Alert::fatal, Alert::badCertificate);
        throw;
    }
}

// Cheap checks of the chain's form, before its validation. Returns 0 or a negative code.
int inspectChain(SSLV3Protocol& protocol, const SSLCertificateList& chain) {
    const SSLHandle& shp = *protocol.shp;
    if (chain.count() > static_cast<unsigned>(shp.connection->environment->chains->validationMaxChainLength)) {
        traceMessage("chain count > val_max_chain_len");
        noteChainRefusal(*shp.connection, ZVTError::Chain::invalidChain);
        return Code::noCertificate;
    }
    if (!fitsTLSV13(shp, chain)) {
        noteChainRefusal(*shp.connection, ZVTError::Chain::incorrectSignatureAlgorithm, chain.getCertificate(0));
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::noCertificate, "Certificate not Compliant with TLS 1.3");
    }
    return hasNamedCurves(*shp.connection, chain) ? 0 : Code::noCertificate;
}

// Before TLS 1.2, hellos do not name signatures. But a list set by the application applies there too: otherwise, a peer could evade it by choosing an
// old version. Without such a list, MD5 and older hashes are refused if TLS 1.2 is enabled here. A root's signature on itself proves nothing, so
// outside Suite B, any algorithm is accepted for it.
bool hasAcceptedSignatures(const SSLV3Protocol& protocol, const SSLCertificateList& chain) {
    const SSLHandle& shp = *protocol.shp;
    if (shp.clientAuthPassThrough)
        return true;
    const EnvironmentHandle& environment = *shp.connection->environment;
    SignaturePairs accepted;
    if (protocol.level() >= ProtocolLevel::TLSV12)
        accepted = getAcceptedSignaturePairs(environment);
    else
        environment.algorithms->sigAlgList.getSigAlgListValues(accepted);
    const bool knowsTLS12 = (shp.connection->settings.protocolMask & (ProtocolMask::TLSV12 | ProtocolMask::DTLSV12)) != 0;
    for (unsigned i = 0; i < chain.count(); ++i) {
        const ZVTASNx509Certificate& certificate = chain.getCertificate(i);
        traceMessage([&](std::ostream& out) { out << " Checking Signature Alg on: " << ZVTASNUtility::getRFC2253String(certificate.subject()); });
        const bool isTaken =
            accepted.empty() ? !knowsTLS12 || !isSignedOverBrokenHash(certificate) : isSignedUnder(certificate, accepted, environment);
        if ((!isTaken && !ZVTKRYUtility::isSelfSigned(certificate)) || !fitsSuiteB(certificate, environment)) {
            traceMessage("!goodtogo");
            noteChainRefusal(*shp.connection, ZVTError::Chain::incorrectCurve, certificate);
            return false;
        }
    }
    return true;
}

// Requirements of the settings in addition to the validation. Returns 0 or a negative code.
int checkSettings(SSLV3Protocol& protocol, const SSLCertificateList& chain) {
    const SSLHandle& shp = *protocol.shp;
    const auto refuse = [&](int code) {
        noteChainRefusal(*shp.connection, ZVTError::Chain::invalidChain, chain.getCertificate(0));
        return code;
    };
    if (!shp.isServer && !mayServeKeyExchange(shp, chain))
        return refuse(Code::Engine::noCertificate);
    const SSLCertificateList complete = completePeerChain(shp, chain);
    if (!hasLongRSAKeys(*shp.connection, complete))
        return Code::noCertificate;
    if (shp.connection->environment->chains->checkPeerCertChain && findBrokenLink(*shp.connection, chain) != nullptr)
        return refuse(Code::noCertificate);
    if (!hasAcceptedSignatures(protocol, complete))
        return Code::Engine::badCertificate;
    if (!shp.certificateStatusDue && insistsOnStaple(shp, chain.getCertificate(0)))
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badPeer, "ocsp must staple");
    return 0;
}

// Stores what later messages and the application need. Returns 0 or a negative code.
int keepPeer(SSLHandle& shp, const SSLCertificateList& chain) {
    shp.peerCertificateChain = chain.getChain();
    shp.session->peerHostConstraints = findHostConstraints(shp, chain);
    shp.peerPublicKey.emplace();
    const int result = cms_getCertPublicKey(chain.getDER(0), *shp.peerPublicKey);
    return result > 0 ? Code::Engine::certificateRefused : result;
}

}  // namespace

int checkLoneCertificate(SSLV3Protocol& protocol, const SSLCertificateList& certificate) {
    if (const int result = inspectChain(protocol, certificate); result != 0)
        return result;
    if (const int result = validatePeerChain(*protocol.shp, certificate, PeerChainRules::SSLV2); result != 0)
        return result;
    return checkSettings(protocol, certificate);
}

int SSLV3Protocol::SendCertificate() {
    if (!hasCertificateToShow(*shp))
        return sendNoCertificate(*this);
    SSLCertificateList chain(*shp->localKeyRecord);
    if (!hasLongRSAKeys(*shp->connection, chain))
        failWithAlert(*this, Alert::badCertificate, Code::unusableCertificate, "own RSA key too short");
    if (isPssKey(*shp))
        failWithAlert(*this, Alert::handshakeFailure, Code::unusableCertificate, "own key is for RSA-PSS alone, which needs TLS 1.3");
    if (!fitsTLSV13(*shp, chain))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::noCertificate, "Certificate not Compliant with TLS 1.3");
    if (shp->isServer && !mayServeKeyExchange(*shp, chain))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::noCertificate, "own certificate may not serve this key exchange");

    chain.includeRoot = !shp->connection->settings.certificateMessageNoRoot;
    chain.includeChain = !shp->connection->settings.certificateMessageNoChain;
    if (!shp->isServer)
        noteCertificateAnswer(*shp);
    else if (shp->session->localCertificateDigest.empty())
        shp->session->localCertificateDigest = getLocalCertificateDigest(*shp);
    shp->temporaryRsaKey.reset();
    const int result = sendChain(*this, chain);
    if (result < 0 || !shp->isServer)
        return result;
    if (const int status = SendCertificateStatus(); status < 0)
        return status;
    if (needsTemporaryKey(*this)) {
        shp->temporaryRsaKey = getTemporaryRsaKeyPair(*shp->context);
        if (shp->temporaryRsaKey)
            return SendServerKeyExchange();
    }
    return result;
}

// In TLS 1.2, the peer has named the signatures that it accepts. The own certificate must be signed with one of them; with strictSigAlg, so must the
// rest of its chain.
int TLSV12Protocol::SendCertificate() {
    if (!hasCertificateToShow(*shp))
        return SSLV3Protocol::SendCertificate();
    const SSLCertificateList chain(*shp->localKeyRecord);
    if (!fitsTLSV13(*shp, chain))
        failWithAlert(*this, Alert::handshakeFailure, ZVT_ERROR_NO_CERTIFICATE, "Certificate not Compliant with TLS 1.3");
    const EnvironmentHandle& environment = *shp->connection->environment;
    const SignaturePairs& pairs = shp->isServer ? shp->peerSignatureAlgorithms : shp->certificateRequestAlgorithms;
    const unsigned tested = environment.algorithms->strictSigAlg ? chain.count() : 1;
    for (unsigned i = 0; i < tested; ++i) {
        const ZVTASNx509Certificate& certificate = chain.getCertificate(i);
        const bool taken =
            shp->isServer && pairs.empty() ? isSignedUnderCommonPair(certificate, environment) : isSignedUnder(certificate, pairs, environment);
        if ((!taken && !ZVTKRYUtility::isSelfSigned(certificate)) || !fitsSuiteB(certificate, environment))
            failWithAlert(*this, Alert::handshakeFailure, ZVT_ERROR_CERTIFICATE_INVALIDSIGALG, "No matching alg for certificate ");
    }
    return SSLV3Protocol::SendCertificate();
}

// The message stays in the input until its chain is accepted, so a check that has to wait starts again with the same message.
int SSLV3Protocol::RcvCertificate() {
    zvtsslData body = peekBody(*this, "RcvCertificate");
    zvtsslDissector_Length3ByteVector list;
    constexpr const char* malformed = "Badly formated handshake message";
    readFields(
        *this, [&] { list.decode(body); }, Alert::decodeError, Code::Engine::badMessage, malformed);
    if (body.getRemaining() != 0)
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, malformed);
    if (list.length == 0) {
        if (!shp->isServer)
            failWithAlert(*this, Alert::badCertificate, Code::Engine::certificateRefused, "server without a certificate");
        shp->certificateOwed = false;
        shp->clientCertificateReceived = false;
        takeMessage(*this);
        return 0;
    }

    beginPeerChain(*shp->connection);
    const SSLCertificateList chain = splitChain(*this, list.value);
    checkIdentity(*this, chain.getDER(0));
    if (const int result = inspectChain(*this, chain); result != 0)
        return result;
    shp->session->peerCertificate = ZVTBuffer(chain.getDER(0));
    if (const int result = validatePeerChain(*shp, chain, PeerChainRules::beforeTLS13); result != 0)
        return result < 0 ? result : Code::Engine::certificateRefused;
    shp->certificateStatusDue = shp->statusRequestAcknowledged || shp->statusRequestV2Acknowledged;
    if (const int result = checkSettings(*this, chain); result != 0)
        return result;
    if (const int result = keepPeer(*shp, chain); result != 0)
        return result;
    takeMessage(*this);
    return 0;
}
