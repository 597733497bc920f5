/*
 * Carries out the parts of a key exchange that the messages are built from, from looking up the
 * kind of a suite to deriving the master secret. A client gets its public value and the shared
 * secret together from answerServerKey. A server needs two steps, since its key is generated
 * before the client's value arrives and is combined with it later in agreeWithClient. Both ways
 * end in computeSecret. With a pre-shared key, the secret is then wrapped into a premaster before
 * deriveMasterSecret takes it, and the server goes on to its ChangeCipherSpec.
 */
#include "handshake/keyexchange.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/alerts.h"
#include "extension/groups.h"
#include "handshake/signatures.h"
#include "handshake/versions.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"
#include "state/states.h"

namespace {

// The columns are kea, preSharedKey, agreement and signature. The rows with a pre-shared key have
// no signature, because knowing the key is what authenticates the server. The lookup returns the
// first match, so a kea must not appear twice.
constexpr KeyExchangeKind kinds[] = {
    {CipherSpec::DHE_RSA, false, Agreement::finiteField, SignatureCode::RSA},
    {CipherSpec::DHE_DSS, false, Agreement::finiteField, SignatureCode::DSA},
    {CipherSpec::PSK, true, Agreement::none, SignatureCode::none},
    {CipherSpec::DHE_PSK, true, Agreement::finiteField, SignatureCode::none},
    {CipherSpec::ECDHE_RSA, false, Agreement::curve, SignatureCode::RSA},
    {CipherSpec::ECDHE_ECDSA, false, Agreement::curve, SignatureCode::ECDSA},
    {CipherSpec::ECDHE_PSK, true, Agreement::curve, SignatureCode::none},
};

// Writes the length as two bytes, high byte first: 300 becomes 01 2C. Longer input than 65535
// bytes would not fit this prefix.
void appendWithLength(ZVTBuffer& out, ZVTASNCBuffer bytes) {
    out.append(static_cast<unsigned char>(bytes.getLength() >> 8));
    out.append(static_cast<unsigned char>(bytes.getLength()));
    out.append(bytes);
}

// The peer is given as a key, or as its public value.
template <class Peer>
ZVTBuffer computeSecret(SSLV3Protocol& protocol, const ZVTKRYKey& ownPrivate, const Peer& peer) {
    try {
        return ZVTKRYUtility::generatePublicKeySharedSecret(ownPrivate, peer, &getAlgorithmFactory(*protocol.shp)).getKeyBlob();
    } catch (const ZVTException& exception) {
        if (!protocol.shp->isServer && isSafeCurve(protocol.shp->selectedNamedGroup))
            traceMessage("unable create x25519 x448 keypair.", ZVTTraceMask::failure);
        // Only a bad key of the peer causes an alert here. Every ZVTException is passed on, so no
        // caller continues without a secret.
        if (exception.getError() == ZVTError::badPeerKey)
            protocol.SendAlert(Alert::fatal, Alert::illegalParameter);
        throw;
    }
}

}  // namespace

const KeyExchangeKind* findKeyExchangeKind(std::uint32_t kea) {
    const auto* found = std::ranges::find(kinds, kea, &KeyExchangeKind::kea);
    // Points into the constant table, so it stays valid and the caller must not free it.
    return found != std::end(kinds) ? found : nullptr;
}

ZVTKRYKeyPair generateEphemeralKey(SSLV3Protocol& protocol, std::unique_ptr<ZVTKRYPublicKeyGenAlgorithm> generator) {
    if (!generator)
        failWithAlert(protocol, Alert::handshakeFailure, Code::internal, "unable create alg.");
    return generator->generate();
}

AgreedKey answerServerKey(SSLV3Protocol& protocol, const ZVTKRYKey& serverKey) {
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(*protocol.shp);
    // The server's key names its group in its algorithm parameters. Generating the own key from
    // the same parameters is what makes the two keys combine.
    const ZVTASNAlgorithmID group = ZVTKRYUtility::convertPublicKey(serverKey).algorithm;
    std::unique_ptr<ZVTKRYPublicKeyGenAlgorithm> generator;
    if (group.algorithm == ZVTASNOID::VALUE_DiffieHellman) {
        ZVTASNDHParms parameters;
        ZVTASNUtility::setDEREncoding(parameters, group.parameters);
        generator = factory.make_DH_PublicKeyGenAlgorithm(parameters);
    } else {
        // Anything that is not Diffie-Hellman is treated as a curve, with its parameters decoded
        // accordingly.
        ZVTASNECParameters curve;
        ZVTASNUtility::setDEREncoding(curve, group.parameters);
        generator = factory.make_ECDHE_PublicKeyGenAlgorithm(curve);
    }
    const ZVTKRYKeyPair own = generateEphemeralKey(protocol, std::move(generator));
    // Only the public value and the secret leave this function; the key pair itself is a local
    // object that ends here.
    return {own.getPublicKey().getPublicValue(), computeSecret(protocol, own.getPrivateKey(), serverKey)};
}

ZVTBuffer agreeWithClient(SSLV3Protocol& protocol, const ZVTKRYKey& ownPrivate, ZVTASNCBuffer clientValue) {
    return computeSecret(protocol, ownPrivate, clientValue);
}

ZVTBuffer makePreSharedKeyPremaster(const SSLHandle& shp, Agreement agreement, ZVTASNCBuffer secret) {
    const ZVTBuffer& key = shp.connection->environment->algorithms->preSharedKey;
    if (key.empty()) {
        traceMessage("short PSK: 0");
        // No alert is sent at this point; the exception carries its description.
        throwError<ZVTSSLException>(Code::otherFatalAlert, "no pre-shared key", Alert::handshakeFailure);
    }
    // Declared outside the block because secret is still read after it, when the premaster is put
    // together.
    ZVTBuffer zeros;
    if (agreement == Agreement::none) {
        zeros.resize(key.getLength());
        secret = zeros;
    }
    ZVTBuffer premaster;
    // Marked before the first secret byte is appended.
    premaster.setSensitiveData();
    // For a plain PSK suite with a key of 4 bytes, the premaster is 00 04, four zeros, 00 04 and
    // the key, 12 bytes in total. With a key agreement, the agreed secret takes the place of the
    // zeros.
    appendWithLength(premaster, secret);
    appendWithLength(premaster, key);
    return premaster;
}

ZVTASNCBuffer getIdentity(const SSLHandle& shp) {
    return ZVTASNCBuffer(std::string_view(shp.connection->environment->algorithms->preSharedKeyLabel));
}

void compareIdentity(const SSLHandle& shp, ZVTASNCBuffer received) {
    const ZVTASNCBuffer own = getIdentity(shp);
    // Without a label of its own, this side has nothing to compare and accepts any identity
    // silently.
    if (own.empty() || own == received)
        return;
    traceMessage("  label did not match", ZVTTraceMask::failure);
    traceMessage([&](std::ostream& out) { out << "PSK missmatch: " << ZVTString(own) << " != " << ZVTString(received) << '\n'; });
}

void deriveMasterSecret(SSLV3Protocol& protocol, ZVTASNCBuffer premaster) {
    // Any result other than 0 is a failure. A positive one is replaced by Code::unknown, a
    // negative one is passed on as the code.
    if (const int result = protocol.MakeMasterSecret(premaster); result != 0)
        throwError<ZVTSSLException>(result > 0 ? Code::unknown : result, "master secret could not be made", Alert::handshakeFailure);
}

int continueAfterClientKey(SSLV3Protocol& protocol) {
    const SSLHandle& shp = *protocol.shp;
    // The client's proof is still to come, so this returns without a change of state.
    if (shp.certificateRequested && shp.certificateOwed)
        return 0;
    return enterChangeCipherSpec(protocol);
}

int enterChangeCipherSpec(SSLV3Protocol& protocol) {
    // The state is set before the call, so SendChangeCipherSpec already runs in the new one.
    protocol.ChangeState(state_ChangeCipherSpecPending);
    return protocol.SendChangeCipherSpec();
}
