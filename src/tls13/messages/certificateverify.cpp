// The proof that a peer owns the key of its certificate.

#include <algorithm>

#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/keys/schemes.h"
#include "tls13/messages/certificates.h"

void tls13CertificateVerify::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificateVerify);
    TLSV13CertificateVerify verify;
    readBody(message, verify);
    // A signature that does not verify becomes a decrypt_error here. A scheme that is not allowed
    // has already been refused inside isProven, with a different alert.
    if (!isProven(verify))
        refuse(Alert::decryptError, Code::badPeer);
}

bool tls13CertificateVerify::isProven(TLSV13CertificateVerify& verify, HybridKey place, ZVTASNCBuffer besides) {
    const std::uint32_t scheme = verify.algorithm.get();
    std::vector<std::uint32_t> offered;
    engine.connection->environment->algorithms->sigSchemes.getSigSchemeListValues(offered);
    // The peer may sign only with a scheme from this side's own configured list, even if its key
    // could be used with others.
    if (std::ranges::find(offered, scheme) == offered.end()) {
        traceMessage("No matching alg for certificate verify");
        refuse(Alert::handshakeFailure, Code::noCertificate);
    }
    // The key comes from tls13Certificate::checkChain. It is missing if no certificate was
    // accepted before, and the order of the two tests keeps the empty optional from being read.
    if (!engine.peerPublicKey || !isSchemeForPeerKey(scheme, *engine.peerPublicKey))
        refuse(Alert::illegalParameter, Code::badMessage);
    tls13CryptoProcessor& crypto = *owner.d_cryptoProcessor;
    // A Dilithium key in the classical place counts as a failed signature: the caller gets false,
    // and verifySignature is not called.
    const bool isMisplaced = place == HybridKey::classical && engine.peerPublicKey->getAlgorithm() == ZVTKRYKey::Dilithium;
    if (isMisplaced || !crypto.verifySignature(scheme, verify.signature.getValue(), crypto.certificateVerifyDecode(besides))) {
        traceMessage(" hash did not match", ZVTTraceMask::failure);
        return false;
    }
    // Recorded only after the signature has verified, so a failed attempt leaves the previous
    // value.
    owner.d_peerSignatureSchemeUsed = static_cast<std::int32_t>(scheme);
    return true;
}

// Returns the first scheme in the peer's list that fits the own key.
std::uint32_t tls13CertificateVerify::chooseScheme(HybridKey place) {
    if (engine.localKeyRecord == nullptr)
        throwError<ZVTSSLException>(Code::wrongState, "Key Record is NULL");
    const ZVTKeyRecord& own = *engine.localKeyRecord;
    // Both conditions are needed. In the classical place, a Dilithium key is judged by
    // isSchemeForKey like any other key.
    const bool isDilithium = place == HybridKey::postQuantum && own.privateKey.getAlgorithm() == ZVTKRYKey::Dilithium;
    // The peer's order decides: if it lists A, B and C and the key fits B and C, the result is B.
    // An empty list leads to the refusal below.
    for (const auto& offered : owner.d_peerSignatureSchemes) {
        const std::uint32_t scheme = offered.get();
        if (isDilithium ? isSchemeForDilithium(scheme) : isSchemeForKey(scheme, own))
            return scheme;
    }
    traceMessage("No matching alg for certificate verify");
    refuse(Alert::handshakeFailure, Code::noCertificate);
}

// The scheme is chosen first because it determines how signData signs. The signature covers the
// transcript, so the own Certificate must have been added to it before this is called.
void tls13CertificateVerify::prove(TLSV13CertificateVerify& verify, HybridKey place, ZVTASNCBuffer besides) {
    const std::uint32_t scheme = chooseScheme(place);
    tls13CryptoProcessor& crypto = *owner.d_cryptoProcessor;
    verify.algorithm.set(scheme);
    verify.signature.setValue(crypto.signData(crypto.certificateVerifyEncode(besides), scheme));
    owner.d_signatureSchemeUsed = static_cast<std::int32_t>(scheme);
}

void tls13CertificateVerify::encode(TLSV13Handshake& message) {
    TLSV13CertificateVerify verify;
    prove(verify);
    writeBody(message, HandshakeType::certificateVerify, verify);
}
