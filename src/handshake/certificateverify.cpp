// CertificateVerify: the client signs all messages so far with the key of the certificate it has sent.

#include <algorithm>
#include <array>

#include "cms/asn1/certificate.h"
#include "cms/base/errors.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/keyexchange.h"
#include "handshake/keyexchange.h"
#include "handshake/messages.h"
#include "handshake/signatures.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment.h"

namespace {

// ---- Up to TLS 1.1 ----

// H(master, pad2, H(messages, master, pad1))
ZVTBuffer hashLikeSSLV3(std::unique_ptr<ZVTKRYDigestAlgorithm> algorithm, const SSLHandle& shp, unsigned padLength) {
    // The factory may have no such algorithm and deliver null. That must be noticed before the
    // first update.
    if (!algorithm)
        throwError<ZVTSSLException>(Code::cryptoFailed, "digest not offered");
    // Both pads have room for the longest use, the 48 bytes for MD5. SHA-1 takes only the first
    // 40, and padLength must not exceed 48.
    std::array<unsigned char, 48> pad1, pad2;
    pad1.fill(0x36);
    pad2.fill(0x5C);
    const ZVTBuffer& masterSecret = shp.session->masterSecret;
    algorithm->update(shp.handshakeBuffer);
    algorithm->update(masterSecret);
    algorithm->update({pad1.data(), padLength});
    // The same object goes on to compute the outer hash, so finish() has to leave it ready for new
    // input. The master secret enters both hashes, before the pad each time.
    const ZVTBuffer inner = algorithm->finish();
    algorithm->update(masterSecret);
    algorithm->update({pad2.data(), padLength});
    algorithm->update(inner);
    return algorithm->finish();
}

ZVTBuffer hashMessages(const SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    // Only SSLv3 mixes the master secret into the hashes. TLS 1.0 and 1.1 hash the messages alone.
    if (protocol.level() != ProtocolLevel::SSLV3)
        return hashForLegacySignature(shp, {shp.handshakeBuffer});
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    // MD5 comes first with 16 bytes, then SHA-1 with 20, which makes 36 bytes. Both sides call
    // this function, so the order is the same for signing and checking.
    ZVTBuffer hashes = hashLikeSSLV3(factory.make_MD5_DigestAlgorithm(), shp, 48);
    hashes.append(hashLikeSSLV3(factory.make_SHA1_DigestAlgorithm(), shp, 40));
    return hashes;
}

// ---- TLS 1.2 ----

[[noreturn]] void refuseAlgorithms(SSLV3Protocol& protocol, const char* text) {
    // Must be set before the alert, since failWithAlert does not come back.
    protocol.shp->connection->lastValidationError = ZVTError::Chain::incorrectSignatureAlgorithm;
    failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badCertificate, text);
}

// The pairs of the server's request that work with the own key, in the server's order.
SignaturePairs findOwnPairs(SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    SignaturePairs pairs;
    // No key gives an empty list, not an error here. SendCertificateVerify turns the empty list
    // into an alert.
    if (shp.localKeyRecord == nullptr)
        return pairs;
    const std::uint32_t signature = getSignatureCode(shp.localKeyRecord->certificate.subjectPublicKeyInfo().algorithm);
    const int keySize = shp.localKeyRecord->keySizeInBits;
    // The size is needed by fitsKey below. Zero stands for an unknown size and is refused only for
    // ECDSA.
    if (signature == SignatureCode::ECDSA && keySize == 0)
        refuseAlgorithms(protocol, "Unknown keySize for certificate verify");
    // Copying in sequence keeps the server's order. For an RSA key, a request with ECDSA/SHA256,
    // RSA/SHA256 and RSA/SHA1 leaves the last two, as far as they fit the key size. The test for
    // `none` keeps an unknown kind of key from matching a pair that says `none` itself.
    std::ranges::copy_if(shp.certificateRequestAlgorithms, std::back_inserter(pairs),
                         [&](SignaturePair pair) { return signature != SignatureCode::none && pair.second == signature && fitsKey(pair, keySize); });
    return pairs;
}

}  // namespace

int SSLV3Protocol::SendCertificateVerify() {
    SSLV3CertificateVerify proof;
    // The hashes cover the messages before this one, so they must be computed before the message
    // is sent.
    proof.signature.setValue(signLegacyHashes(*shp, hashMessages(*this)));
    zvtsslData body;
    proof.encode(body);
    return sendMessage(*this, HandshakeType::certificateVerify, body.takeBuffer());
}

int SSLV3Protocol::RcvCertificateVerify() {
    // The body is only peeked at. The message is taken after the check, because the signature
    // covers the messages before it and not itself.
    zvtsslData body = peekBody(*this, "RcvCertificateVerify");
    SSLV3CertificateVerify proof;
    constexpr const char* malformed = "Badly formated handshake message";
    readFields(
        *this, [&] { proof.decode(body); }, Alert::decodeError, Code::Engine::badMessage, malformed);
    if (body.getRemaining() != 0)
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, malformed);
    traceBytes(level() == ProtocolLevel::SSLV3 ? "Signed Hash: " : "Encrypted Data: ", proof.value);
    // Only `good` leaves the switch. The other cases have no break and rely on failWithAlert not
    // returning. A signature that cannot be decrypted is reported as badPeer, one that decrypts to
    // something wrong as certificateRefused.
    switch (checkLegacySignature(*shp, proof.value, hashMessages(*this))) {
        case LegacySignature::good:
            break;
        case LegacySignature::undecipherable:
            failWithAlert(*this, Alert::handshakeFailure, Code::badPeer, "Public decrypt failed");
        case LegacySignature::wrongLength:
            failWithAlert(*this, Alert::handshakeFailure, Code::Engine::certificateRefused, "Public decrypt length did not end up as SHA and MD5");
        case LegacySignature::wrongMD5:
            failWithAlert(*this, Alert::handshakeFailure, Code::Engine::certificateRefused, "Public decrypt msg md5 hash did not match");
        case LegacySignature::wrongSHA1:
            failWithAlert(*this, Alert::handshakeFailure, Code::Engine::certificateRefused, "Public decrypt msg Sha did not match sha hash");
    }
    // The signature has been accepted, so the message can now be taken and ChangeCipherSpec may
    // follow.
    takeMessage(*this);
    return enterChangeCipherSpec(*this);
}

int TLSV12Protocol::SendCertificateVerify() {
    const SignaturePairs pairs = findOwnPairs(*this);
    // Covers both a missing key and a request without a pair for this key. The end of the method
    // is reached only if there were pairs but no signer was usable.
    if (pairs.empty())
        failWithAlert(*this, Alert::handshakeFailure, ZVT_ERROR_CERTIFICATE_INVALIDSIGALG, "No matching alg for certificate verify");
    // The first pair with a usable signer wins, so the server's preference decides. The others are
    // not tried after that.
    for (SignaturePair pair : pairs) {
        HandshakeSigner signer(*shp, pair);
        if (!signer.isUsable())
            continue;
        TLSV12CertificateVerify proof;
        // The chosen pair travels with the signature, because the server could not tell from the
        // signature alone which hash to use.
        proof.algorithm.hash.set(pair.first);
        proof.algorithm.signature.set(pair.second);
        proof.signature.setValue(signer.sign(shp->handshakeBuffer));
        traceHashLength("SendCertificateVerify", pair.first);
        zvtsslData body;
        proof.encode(body);
        return sendMessage(*this, HandshakeType::certificateVerify, body.takeBuffer());
    }
    // Does not return, which is why the method may end here without a value.
    refuseAlgorithms(*this, "No matching alg for certificate verify");
}

int TLSV12Protocol::RcvCertificateVerify() {
    zvtsslData body = peekBody(*this, "RcvCertificateVerify");
    TLSV12CertificateVerify proof;
    readFields(*this, [&] { proof.decode(body); });

    const ZVTASNx509Certificate certificate(shp->session->peerCertificate);
    const std::uint32_t keyKind = getSignatureCode(certificate.subjectPublicKeyInfo().algorithm);
    const SignaturePairs accepted = getAcceptedSignaturePairs(*shp->connection->environment);
    // Only the signature half of the pairs is compared, so one accepted pair with the same kind as
    // the client's key is enough, whatever its hash.
    if (std::ranges::find(accepted, keyKind, &SignaturePair::second) == accepted.end())
        failWithAlert(*this, Alert::handshakeFailure, ZVT_ERROR_CERTIFICATE_INVALIDSIGALG, "No matching alg for certificate verify");
    // The messages are checked with the pair that the client has named in its own message. As in
    // the older versions, this has to happen before the message is taken.
    if (!verifySignedData(shp->handshakeBuffer, proof.signature.value, proof.algorithm.hash.get(), proof.algorithm.signature.get()))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badPeer, " hash did not match");
    takeMessage(*this);
    return enterChangeCipherSpec(*this);
}
