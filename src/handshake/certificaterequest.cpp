// CertificateRequest: the server names the kinds of certificates, the authorities and, from TLS 1.2 on, the signatures that it accepts.
//
//   { kinds, one length byte } [ { (hash, signature) pairs, two } ] { names, two }

#include <algorithm>

#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "handshake/messages.h"
#include "handshake/signatures.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"

namespace {

// These values go on the wire, one byte each. The unsigned char base lets isOwnTypeAsked compare
// them directly with the received bytes.
enum CertificateType : unsigned char { rsaSign = 1, dssSign = 2, ecdsaSign = 64 };

// The fields stand in wire order. Under a version below TLS 1.2, `pairs` is neither encoded nor
// decoded.
struct Request {
    zvtsslDissector_Length1ByteVector types;
    zvtsslDissector_Length2ByteVector pairs;  // TLS 1.2
    zvtsslDissector_Length2ByteVector names;
};

// Takes the request by value because it fills in the names itself; the callers supply only the
// kinds and, for TLS 1.2, the pairs.
int sendRequest(SSLV3Protocol& protocol, Request request) {
    SSLHandle& shp = *protocol.shp;
    // With the setting off, the names stay empty but are still encoded, because the field is not
    // optional in the message. The client traces an empty list and carries on.
    if (shp.connection->environment->hellos->certReqDnListEnable)
        request.names.setValue(shp.context->caNameList);
    traceMessage([&](std::ostream& out) { out << "SendCertificateRequest dnlist size = " << request.names.length; });
    zvtsslData body;
    request.types.encode(body);
    // An older client would read the length of the pairs as the length of the names, so this field
    // must not be sent below TLS 1.2.
    if (protocol.level() == ProtocolLevel::TLSV12)
        request.pairs.encode(body);
    request.names.encode(body);
    // Set as soon as the server asks. On the client, chooseCertificate sets the same flag
    // according to its own key.
    shp.certificateOwed = true;
    return sendMessage(protocol, HandshakeType::certificateRequest, body.takeBuffer());
}

// Decodes the fields in the order in which sendRequest encodes them, with the same test for the
// TLS 1.2 field. Fields that cannot be read and a body with a wrong length are reported with the
// same alert and text.
Request readRequest(SSLV3Protocol& protocol) {
    zvtsslData body = takeBody(protocol, "RcvCertificateRequest");
    constexpr const char* malformed = "Badly formated handshake message";
    Request request;
    readFields(
        protocol,
        [&] {
            request.types.decode(body);
            if (protocol.level() == ProtocolLevel::TLSV12)
                request.pairs.decode(body);
            request.names.decode(body);
        },
        Alert::decodeError, Code::Engine::badMessage, malformed);
    // Bytes left after the names mean that the lengths do not add up. Each pair takes two bytes,
    // so a length of 5 would end in half a pair.
    if (body.getRemaining() != 0 || request.pairs.length % 2 != 0)
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, malformed);
    return request;
}

// Needs a local key record, since it is used without a test; chooseCertificate tests for it first.
// A key that is neither DSA nor ECDSA counts as RSA.
CertificateType getOwnType(const SSLHandle& shp) {
    switch (getSignatureCode(shp.localKeyRecord->certificate.subjectPublicKeyInfo().algorithm)) {
        case SignatureCode::DSA:
            return dssSign;
        case SignatureCode::ECDSA:
            return ecdsaSign;
        default:
            return rsaSign;
    }
}

// Before TLS 1.2, this side signs only with RSA.
bool isOwnTypeAsked(const SSLV3Protocol& protocol, ZVTASNCBuffer types) {
    // An ECDSA key passes under TLS 1.2 if the kinds contain 64. Under TLS 1.0 the same key fails
    // at the first condition, even if the server lists 64.
    const CertificateType own = getOwnType(*protocol.shp);
    return (own == rsaSign || protocol.level() == ProtocolLevel::TLSV12) && std::find(types.begin(), types.end(), own) != types.end();
}

// Lets the application choose the own certificate for the given authorities. If its kind differs from those that the server accepts, it is not sent,
// and the server decides whether it needs one.
int chooseCertificate(SSLV3Protocol& protocol, const Request& request, const char* otherKind) {
    SSLHandle& shp = *protocol.shp;
    if (request.names.value.empty())
        traceMessage("Empty DN List");
    // This must come before the reads of localKeyRecord below, since the application may choose
    // the certificate during the call.
    const int result = cms_processServerIssuersList(shp, request.names.value);
    // This one result counts as a refusal by the application and gets its own text. Any other
    // nonzero result is thrown with its own code, so the caller can still see the reason.
    if (result == Code::badCertificate)
        failWithAlert(protocol, Alert::handshakeFailure, Code::badCertificate, "Application abort handshake.");
    if (result != 0)
        throwError<ZVTSSLException>(result, "no certificate could be chosen", Alert::handshakeFailure);
    // Kept apart from certificateOwed: the server may have asked although this side has nothing
    // fitting to send.
    shp.certificateRequested = true;
    // The null test must stand first, as getOwnType uses the record. Without a record nothing is
    // owed, and the trace about another kind is skipped too.
    shp.certificateOwed = shp.localKeyRecord != nullptr && isOwnTypeAsked(protocol, request.types.value);
    if (shp.localKeyRecord != nullptr && !shp.certificateOwed)
        traceMessage(otherKind);
    return 0;
}

// The pairs that the server accepts and this side may use. If there are none in common, all that this side may use.
SignaturePairs selectPairs(const ZVTSigAlgList& allowedList, ZVTASNCBuffer received) {
    // If this side allows SHA256 and SHA1 with RSA and the server names SHA256 with RSA and with
    // ECDSA, the result is SHA256 with RSA alone. If the server names only ECDSA, both RSA pairs
    // are returned.
    SignaturePairs allowed;
    allowedList.getSigAlgListValues(allowed);
    const SignaturePairs selected = decodeAllowedSignaturePairs(received, allowed);
    return selected.empty() ? allowed : selected;
}

// The length comes from std::size, which counts elements and not bytes, so this fits only
// sequences with elements of one byte.
template <class Bytes>
ZVTBuffer toBuffer(const Bytes& bytes) {
    return ZVTBuffer(static_cast<unsigned>(std::size(bytes)), std::data(bytes));
}

}  // namespace

int SSLV3Protocol::SendCertificateRequest() {
    // RSA alone is asked for, which matches the client side: below TLS 1.2, isOwnTypeAsked accepts
    // no other key.
    constexpr unsigned char types[] = {rsaSign};
    Request request;
    request.types.setValue(toBuffer(types));
    return sendRequest(*this, std::move(request));
}

int TLSV12Protocol::SendCertificateRequest() {
    SignaturePairs pairs;
    shp->connection->environment->algorithms->sigAlgList.getSigAlgListValues(pairs);
    // A setting without pairs means the defaults. Otherwise the request would tell the client that
    // no signature at all is accepted.
    if (pairs.empty())
        ZVTSigAlgList::getDefaultSigAlgListValues(pairs);
    constexpr unsigned char types[] = {rsaSign, dssSign, ecdsaSign};
    Request request;
    request.types.setValue(toBuffer(types));
    request.pairs.setValue(encodeSignaturePairs(pairs));
    return sendRequest(*this, std::move(request));
}

int SSLV3Protocol::RcvCertificateRequest() {
    const Request request = readRequest(*this);
    return chooseCertificate(*this, request, "Unsupported certificate.");
}

int TLSV12Protocol::RcvCertificateRequest() {
    const Request request = readRequest(*this);
    // Kept for the later CertificateVerify, where findOwnPairs picks from this list the pairs that
    // suit the own key. It is stored before the application chooses its certificate, so the list
    // is already there during that call.
    shp->certificateRequestAlgorithms = selectPairs(shp->connection->environment->algorithms->sigAlgAllowedList, request.pairs.value);
    return chooseCertificate(*this, request, "Unsupported certificate type requested.");
}
