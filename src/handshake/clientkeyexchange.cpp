// ClientKeyExchange for suites with an ephemeral or a pre-shared key:
//
//   [ identity ] [ public value, after one length byte for a curve, two for a finite field ]

#include "codec/codes.h"
#include "codec/tls/keyexchange.h"
#include "handshake/keyexchange.h"
#include "handshake/messages.h"
#include "state/handle.h"

namespace {

// The type of Field determines the length prefix: ECPoint writes one byte, the other two types
// used here write two. Reading must use the same type as writing.
template <class Field>
void writeField(zvtsslData& out, ZVTASNCBuffer value) {
    Field field;
    field.setValue(value);
    field.encode(out);
}
template <class Field>
ZVTBuffer readField(SSLV3Protocol& protocol, zvtsslData& in) {
    Field field;
    readFields(
        protocol, [&] { field.decode(in); }, Alert::decodeError);
    // The move is needed because a member of a local object is not moved implicitly on return;
    // without it the buffer would be copied.
    return std::move(field.value);
}

// Without a pre-shared key, the agreed secret itself is the premaster. For a plain PSK suite the
// secret arrives empty, and makePreSharedKeyPremaster puts zeros in its place.
ZVTBuffer makePremaster(const SSLHandle& shp, const KeyExchangeKind& kind, const ZVTBuffer& secret) {
    return kind.preSharedKey ? makePreSharedKeyPremaster(shp, kind.agreement, secret) : secret;
}

int sendClientKey(SSLV3Protocol& protocol, const KeyExchangeKind& kind) {
    const SSLHandle& shp = *protocol.shp;
    zvtsslData body;
    // The identity must be written before the public value, as receiveClientKey reads them in this
    // order.
    if (kind.preSharedKey)
        writeField<zvtsslDissector_Length2ByteVector>(body, getIdentity(shp));
    AgreedKey agreed;
    if (kind.agreement != Agreement::none) {
        if (!shp.keyHolder || shp.keyHolder->empty())  // the server has omitted its ServerKeyExchange
            failWithAlert(protocol, Alert::handshakeFailure, Code::internal, "partner key is null");
        agreed = answerServerKey(protocol, *shp.keyHolder);
        if (kind.agreement == Agreement::curve)
            writeField<ECPoint>(body, agreed.publicValue);
        else
            writeField<DHParamDissector>(body, agreed.publicValue);
    }
    // Made before the message is sent, so that a missing pre-shared key throws while nothing has
    // gone out yet.
    const ZVTBuffer premaster = makePremaster(shp, kind, agreed.secret);
    traceBytes("SendClientKeyExchange: ", body.getBuffer());
    if (const int result = sendMessage(protocol, HandshakeType::clientKeyExchange, body.takeBuffer()); result < 0)
        return result;
    // Must stay after sendMessage: an extended master secret depends on a hash of the transcript
    // up to and including this message.
    deriveMasterSecret(protocol, premaster);
    return 0;
}

int receiveClientKey(SSLV3Protocol& protocol, const KeyExchangeKind& kind) {
    const SSLHandle& shp = *protocol.shp;
    zvtsslData body = takeBody(protocol, "RcvClientKeyExchange");
    if (kind.preSharedKey)
        compareIdentity(shp, readField<zvtsslDissector_Length2ByteVector>(protocol, body));
    // Stays empty for a plain PSK suite, whose message ends after the identity.
    ZVTBuffer secret;
    if (kind.agreement != Agreement::none) {
        const ZVTBuffer value = kind.agreement == Agreement::curve ? readField<ECPoint>(protocol, body) : readField<DHParamDissector>(protocol, body);
        // Both checks come before the key agreement, which needs a value from the client and the
        // ephemeral key that this side has kept in keyHolder.
        if (value.empty())
            failWithAlert(protocol, Alert::decodeError, Code::Engine::badPeer, "public value is empty");
        if (!shp.keyHolder)
            failWithAlert(protocol, Alert::handshakeFailure, Code::internal, "no ephemeral key");
        secret = agreeWithClient(protocol, *shp.keyHolder, value);
    }
    deriveMasterSecret(protocol, makePremaster(shp, kind, secret));
    return continueAfterClientKey(protocol);
}

}  // namespace

int TLSV12Protocol::SendClientKeyExchange() {
    // Must be tested first: the table of kinds has no entry for RSA or RSA_PSK, so the lookup
    // below would return null and the suite would be refused.
    if (isRsaKeyTransport(*shp))
        return SSLV3Protocol::SendClientKeyExchange();
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    // Curve suites are handled here. The finite field suites and plain PSK go to the DHEPSK
    // method, and so does an unknown Kea, which is refused there.
    return kind != nullptr && kind->agreement == Agreement::curve ? sendClientKey(*this, *kind) : SendClientKeyExchangeDHEPSK();
}

int TLSV12Protocol::SendClientKeyExchangeDHEPSK() {
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    // Looks the kind up again because the method can also be called directly. The null test must
    // come first, as the second condition dereferences the pointer.
    if (kind == nullptr || kind->agreement == Agreement::curve)
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badPeer, "unable to process this message.");
    return sendClientKey(*this, *kind);
}

int TLSV12Protocol::RcvClientKeyExchange() {
    if (isRsaKeyTransport(*shp))
        return SSLV3Protocol::RcvClientKeyExchange();
    // The same division as in SendClientKeyExchange, so both sides handle a given suite with
    // matching code.
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    return kind != nullptr && kind->agreement == Agreement::curve ? receiveClientKey(*this, *kind) : RcvClientKeyExchangeDHEPSK();
}

int TLSV12Protocol::RcvClientKeyExchangeDHEPSK() {
    const KeyExchangeKind* kind = findKeyExchangeKind(shp->pendingCipherSpec.Kea);
    // An unknown or a curve Kea counts as an internal error here, whereas the sending side reports
    // it as a bad peer.
    if (kind == nullptr || kind->agreement == Agreement::curve)
        failWithAlert(*this, Alert::handshakeFailure, Code::internal, "bad kea alg.");
    return receiveClientKey(*this, *kind);
}
