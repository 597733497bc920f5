// The proof that a peer holds the key of its certificate.

#include <algorithm>

#include "certificate/keys.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/states.h"
#include "tls13/certificates.h"
#include "tls13/cryptoprocessor.h"
#include "tls13/recordprocessor.h"
#include "tls13/schemes.h"

// Checks the scheme before the signature: it must be in the environment's list and must fit the
// peer's key. The scheme is recorded at the end, so a failed check leaves
// d_peerSignatureSchemeUsed unchanged.
void tls13CertificateVerify::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificateVerify);
    TLSV13CertificateVerify verify;
    readBody(message, verify);
    const std::uint32_t scheme = verify.algorithm.get();
    std::vector<std::uint32_t> offered;
    connection.connection->environment->sigSchemes.getSigSchemeListValues(offered);
    if (std::ranges::find(offered, scheme) == offered.end()) {
        traceMessage("No matching alg for certificate verify");
        refuse(Alert::handshakeFailure, Code::noCertificate);
    }
    // The key must have been stored before this message arrives; without one, the message is
    // refused like one with an unfit scheme.
    if (!connection.peerPublicKey || !isSchemeForPeerKey(scheme, *connection.peerPublicKey))
        refuse(Alert::illegalParameter, Code::badMessage);
    tls13CryptoProcessor& crypto = *owner.d_cryptoProcessor;
    if (!crypto.verifySignature(scheme, verify.signature.getValue(), crypto.certificateVerifyDecode())) {
        traceMessage(" hash did not match", ZVTTraceMask::failure);
        if (connection.connection->settings.pqcDemoNegotiated)  // one of two, and the other one is still to be looked at
            throwError<ZVTSSLException>(Code::badPeer, "verify decode fail");
        refuse(Alert::decryptError, Code::badPeer);
    }
    owner.d_peerSignatureSchemeUsed = static_cast<std::int32_t>(scheme);
}

// The peer's order decides.
std::uint32_t tls13CertificateVerify::chooseScheme() {
    if (connection.localKeyRecord == nullptr)
        throwError<ZVTSSLException>(Code::wrongState, "Key Record is NULL");
    // These two are accepted whatever the key is, so a key that fits none of the offered schemes
    // can still sign if the peer offers one of them.
    constexpr std::uint32_t anyKey[] = {SignatureScheme::rsaPssRsaeSha256, SignatureScheme::rsaPssRsaeSha384};  // in the post-quantum mode
    const bool isPostQuantum = connection.connection->settings.pqcDemoNegotiated;
    // The first match wins: if the peer lists two schemes that both fit the key, the one it names
    // first is used.
    for (const auto& offered : owner.d_peerSignatureSchemes) {
        const std::uint32_t scheme = offered.get();
        if (isSchemeForKey(scheme, *connection.localKeyRecord) || (isPostQuantum && std::ranges::find(anyKey, scheme) != std::end(anyKey)))
            return scheme;
    }
    traceMessage("No matching alg for certificate verify");
    refuse(Alert::handshakeFailure, Code::noCertificate);
}

void tls13CertificateVerify::encode(TLSV13Handshake& message) {
    const std::uint32_t scheme = chooseScheme();
    tls13CryptoProcessor& crypto = *owner.d_cryptoProcessor;
    TLSV13CertificateVerify verify;
    verify.algorithm.set(scheme);
    verify.signature.setValue(crypto.signData(crypto.certificateVerifyEncode(), scheme));
    writeBody(message, HandshakeType::certificateVerify, verify);
    owner.d_signatureSchemeUsed = static_cast<std::int32_t>(scheme);
}

// ---- Two signatures: the classical one covers the post-quantum one ----

void tls13PQCCertificateVerify::addToTranscript(const TLSV13Handshake& message) {
    // The body goes in as it is, under the type messageHash. Both sides do this between the two
    // signatures; if one left it out, their transcripts would differ and the second signature
    // would not verify.
    TLSV13Handshake entry(HandshakeType::messageHash, message.hs_body.getValue());
    owner.getRecordProcessor()->transcript.add(entry);
}

void tls13PQCCertificateVerify::encode(TLSV13Handshake& message) {
    SecureSocSettings& settings = connection.connection->settings;
    tls13CertificateVerify plain(&owner, &connection);
    // Two labels are needed, the classical key at 0 and the post-quantum key at 1. With any other
    // number, one plain signature is sent and the fallback is noted in the settings.
    if (settings.keyLabelList.size() != 2) {
        traceMessage("not configured for dilithium?", ZVTTraceMask::failure);
        settings.pqcDemoCertFallback = true;
        plain.encode(message);
        return;
    }
    TLSV13PQCCertificateVerify both;
    // Selects the key for the label, lets the plain processor write a whole message, and reads its
    // body back into one half of the double message. The whole message is returned because the
    // transcript needs it.
    const auto encodeWith = [&](const ZVTConstString& label, TLSV13CertificateVerify& part) {
        if (cms_setSSLKey(ZVTString(std::string_view(label)), KeyRole::server, connection) != 0)
            traceMessage("bad label?", ZVTTraceMask::failure);
        TLSV13Handshake single;
        plain.encode(single);
        readBody(single, part);
        return single;
    };
    // The post-quantum signature has to come first and enter the transcript before the classical
    // one is made, or the classical one would not cover it.
    addToTranscript(encodeWith(settings.keyLabelList[1], both.PQCverifyData));
    // Coming second, the classical signature also leaves its scheme in d_signatureSchemeUsed.
    encodeWith(settings.keyLabelList[0], both.verifyData);
    traceMessage([&](std::ostream& out) { both.display(out, 0, " "); }, ZVTTraceMask::dump);
    writeBody(message, HandshakeType::certificateVerify, both);
}

// Both certificates speak for the same holder, and one of them names the other by its serial number.
bool tls13PQCCertificateVerify::areBound(const SSLCertificateList& classical, const SSLCertificateList& postQuantum) const {
    const ZVTASNx509Certificate& c = classical.getCertificate(0);
    const ZVTASNx509Certificate& p = postQuantum.getCertificate(0);
    const auto isNamedBy = [](const ZVTASNx509Certificate& named, const ZVTASNx509Certificate& naming) {
        const ZVTBuffer digest = ZVTKRYUtility::digestData_SHA256(named.getDER());
        // The serial number has to equal the SHA-256 digest of the other certificate's whole DER
        // encoding. The named certificate must therefore exist first, so one direction is all that
        // can be expected, and the caller accepts either.
        return ZVTASNCBuffer(naming.tbsCertificate().serialNumber.getValue()) == ZVTASNCBuffer(digest);
    };
    return ZVTASNUtility::getRFC2253String(c.subject()) == ZVTASNUtility::getRFC2253String(p.subject()) &&
           ZVTASNUtility::getRFC2253String(c.issuer()) == ZVTASNUtility::getRFC2253String(p.issuer()) && (isNamedBy(p, c) || isNamedBy(c, p));
}

void tls13PQCCertificateVerify::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificateVerify);
    tls13CertificateVerify plain(&owner, &connection);
    // The peer's message then holds a single signature, which could not be read as a double one.
    if (connection.connection->settings.pqcDemoCertFallback) {
        plain.decode(message);
        return;
    }
    TLSV13PQCCertificateVerify both;
    readBody(message, both);
    bool isGood = true;
    // Wraps one half as a complete message, since that is what the plain processor decodes. A
    // failure is just remembered, so the second signature is looked at too, and the refusal comes
    // at the end.
    const auto check = [&](TLSV13CertificateVerify& part, const char* good, const char* bad) {
        TLSV13Handshake single;
        writeBody(single, HandshakeType::certificateVerify, part);
        try {
            plain.decode(single);
            traceMessage(good, ZVTTraceMask::failure);
        } catch (const ZVTException&) {
            traceMessage(bad, ZVTTraceMask::failure);
            isGood = false;
        }
        return single;
    };
    // The plain processor verifies with connection.peerPublicKey, so the post-quantum key takes
    // that place for the first check. The second swap puts the classical key back; without it, the
    // classical signature would be checked against the wrong key.
    connection.peerPublicKey.swap(owner.d_peerPqcPublicKey);
    const TLSV13Handshake first = check(both.PQCverifyData, " PQC hash did     match", " PQC hash did not match");
    connection.peerPublicKey.swap(owner.d_peerPqcPublicKey);
    // Has to happen between the two checks, as in encode, because the classical signature was made
    // over a transcript with this entry.
    addToTranscript(first);
    check(both.verifyData, "~PQC hash did     match", "~PQC hash did not match");
    // Two good signatures are not enough: they could come from unrelated certificates, so the
    // first certificates of both chains must also be bound to each other.
    if (isGood && areBound(SSLCertificateList(connection.peerCertificateChain), SSLCertificateList(owner.d_peerPqcCertificateChain)))
        return;
    traceMessage(" A PQC hash or check did not match", ZVTTraceMask::failure);
    refuse(Alert::decryptError, Code::badPeer);
}
