// RSA key exchange: the client encrypts the premaster secret. In the export suites, the server signs a short key for that.

#include "certificate/keys.h"
#include "certificate/rsa.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/tls/keyexchange.h"
#include "handshake/keyexchange.h"
#include "handshake/messages.h"
#include "handshake/premaster.h"
#include "handshake/signatures.h"
#include "record/keys.h"
#include "state/connection.h"

namespace {

bool isSSLV3(const SSLHandle& shp) {
    return shp.version == ProtocolVersion{3, 0};
}

ZVTASNCBuffer viewOf(const std::array<std::uint8_t, 32>& random) {
    return {random.data(), static_cast<unsigned>(random.size())};
}

// Signer and verifier both hash through here, so the order of client random, server random and
// parameters cannot drift apart. The two random values tie the signature to this handshake;
// without them, a signed key from another handshake would fit as well.
ZVTBuffer hashExportParameters(const SSLHandle& shp, ZVTASNCBuffer parameters) {
    return hashForLegacySignature(shp, {viewOf(shp.clientRandom), viewOf(shp.serverRandom), parameters});
}

}  // namespace

int SSLV3Protocol::SendClientKeyExchange() {
    // keyHolder has the short key of an export suite. All others use the certificate's key.
    const std::optional<ZVTKRYKey>& serverKey = shp->keyHolder ? shp->keyHolder : shp->peerPublicKey;
    if (!serverKey || serverKey->empty())
        failWithAlert(*this, Alert::handshakeFailure, Code::internal, "peer_CMSPublicKey");
    const ZVTBuffer premaster = makePremaster(*shp);
    zvtsslDissector_Length2ByteVector encrypted;
    encrypted.setValue(ZVTKRYUtility::encryptData_RSAPKCS(*serverKey, premaster, &getAlgorithmFactory(*shp)));
    zvtsslData body;
    // An RSA key of 2048 bits gives 256 encrypted bytes. SSL 3.0 sends just these; TLS puts the
    // length 01 00 before them, which makes a body of 258 bytes.
    if (isSSLV3(*shp))
        body.write(encrypted.value);  // the length of the message is sufficient
    else
        encrypted.encode(body);
    if (const int result = sendMessage(*this, HandshakeType::clientKeyExchange, body.takeBuffer()); result < 0)
        return result;
    // Derivation follows the sending because the hash for an extended master secret covers the
    // messages up to and including ClientKeyExchange. The receiving side keeps the same order by
    // taking the body first.
    deriveMasterSecret(*this, premaster);
    return 0;
}

int SSLV3Protocol::RcvClientKeyExchange() {
    zvtsslData body = takeBody(*this, "RcvClientKeyExchange");
    ZVTBuffer encrypted;
    if (isSSLV3(*shp)) {
        // Without a length field, whatever the body holds is the encrypted secret, so emptiness is
        // all that can be checked here.
        encrypted = body.readRest();
        if (encrypted.empty())
            failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "ClientKeyExchange message too short");
    } else {
        constexpr unsigned lengthSize = 2;
        if (body.getRemaining() < lengthSize)
            failWithAlert(*this, Alert::decodeError, Code::Engine::badPeer, "RcvClientKeyExchange msg too short");
        zvtsslDissector_Length2ByteVector field;
        readFields(
            *this, [&] { field.decode(body); }, Alert::decodeError, Code::Engine::badMessage, "ClientKeyExchange message size mismatch");
        // The field must fill the body exactly. With a length of 00 80, 127 following bytes fail
        // in the decoding above, and 129 leave one byte over and fail here.
        if (body.getRemaining() != 0)
            failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "ClientKeyExchange message size mismatch");
        encrypted = std::move(field.value);
    }
    // The connection keeps the short key it has sent, even if the environment replaces its own meanwhile.
    const std::shared_ptr<ZVTRSATempKeyPair> announced = std::move(shp->temporaryRsaKey);
    // The move above has emptied the member, so a later message cannot use the short key again.
    // One of the two keys must exist, as the next statement dereferences localKeyRecord when there
    // is no short key.
    if (!announced && shp->localKeyRecord == nullptr)
        failWithAlert(*this, Alert::handshakeFailure, Code::internal, "no own key");
    // A badly encrypted secret gives no error at this point. Do not add a check or an alert for
    // it, as that would tell the peer what decryptPremaster hides.
    deriveMasterSecret(*this, decryptPremaster(*shp, announced ? announced->privateKey : shp->localKeyRecord->GetPrivateKey(), encrypted));
    return continueAfterClientKey(*this);
}

int SSLV3Protocol::SendServerKeyExchange() {
    if (!shp->temporaryRsaKey)
        failWithAlert(*this, Alert::handshakeFailure, Code::internal, "no temporary key");
    // The parameters are kept in encoded form, so the bytes that are signed are the very bytes
    // that are sent. The key itself stays with the connection until RcvClientKeyExchange takes it.
    const ZVTBuffer& parameters = shp->temporaryRsaKey->parameters;
    zvtsslDissector_Length2ByteVector signature;
    signature.setValue(signLegacyHashes(*shp, hashExportParameters(*shp, parameters)));
    zvtsslData body;
    body.write(parameters);
    signature.encode(body);
    return sendMessage(*this, HandshakeType::serverKeyExchange, body.takeBuffer());
}

int SSLV3Protocol::RcvServerKeyExchange() {
    // The other strengths use the key in the certificate, so this message is refused before its
    // body is read.
    const std::uint32_t strength = shp->pendingCipherSpec.Strength;
    if (strength != CipherSpec::export40 && strength != CipherSpec::export56)
        failWithAlert(*this, Alert::handshakeFailure, Code::noCiphers, "Not Export CipherSuite");

    zvtsslData body = takeBody(*this, "RcvServerKeyExchange");
    ServerRSAParams parameters;
    zvtsslDissector_Length2ByteVector signature;
    unsigned signedLength = 0;
    readFields(*this, [&] {
        parameters.decode(body);
        // The position between the two fields marks the end of the signed part. A modulus of 64
        // bytes and an exponent of 3, each after a length of two bytes, give 2 + 64 + 2 + 3 = 71.
        signedLength = body.getPosition();
        signature.decode(body);
    });
    const ZVTASNCBuffer received = body.getBuffer();
    // The hash covers the bytes as received, not a new encoding of the decoded numbers, which
    // could differ from what the server has signed.
    const LegacySignature outcome = checkLegacySignature(*shp, signature.value, hashExportParameters(*shp, received.sub(0, signedLength)));
    if (outcome != LegacySignature::good)
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::certificateRefused, getReason(outcome));
    ZVTKRYKey announced;
    // The key is built after its signature has been accepted, and in a local variable, so a
    // failure leaves keyHolder unchanged. Once set, keyHolder takes precedence over the
    // certificate's key in SendClientKeyExchange.
    if (const int code = cms_createPublicKey(parameters.rsa_modulus.value, parameters.rsa_exponent.value, announced); code != 0)
        return code;
    shp->keyHolder = announced;
    return 0;
}
