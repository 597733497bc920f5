// CertificateRequest: the server names the kinds of certificates, from TLS 1.2 on the signatures, and the authorities that it accepts.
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
#include "state/environment.h"

namespace {

enum CertificateType : unsigned char { rsaSign = 1, dssSign = 2, ecdsaSign = 64 };

struct Request {
    zvtsslDissector_Length1ByteVector types;
    zvtsslDissector_Length2ByteVector pairs;  // TLS 1.2
    zvtsslDissector_Length2ByteVector names;
};

int sendRequest(SSLV3Protocol& protocol, Request request) {
    SSLHandle& shp = *protocol.shp;
    if (shp.connection->environment->certReqDnListEnable)
        request.names.setValue(shp.context->caNameList);
    traceMessage([&](std::ostream& out) { out << "SendCertificateRequest dnlist size = " << request.names.length; });
    zvtsslData body;
    request.types.encode(body);
    if (protocol.level() == ProtocolLevel::TLSV12)
        request.pairs.encode(body);
    request.names.encode(body);
    shp.certificateOwed = true;
    return sendMessage(protocol, HandshakeType::certificateRequest, body.takeBuffer());
}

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
    if (body.getRemaining() != 0 || request.pairs.length % 2 != 0)
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, malformed);
    return request;
}

void requireType(SSLV3Protocol& protocol, const Request& request, CertificateType type, const char* refusal) {
    const ZVTASNCBuffer types = request.types.value;
    protocol.shp->certificateOwed = std::find(types.begin(), types.end(), type) != types.end();
    if (!protocol.shp->certificateOwed)
        failWithAlert(protocol, Alert::unsupportedCertificate, Code::Engine::unsupportedCertificate, refusal);
}

// Lets the application choose the own certificate for the authorities named.
int chooseCertificate(SSLV3Protocol& protocol, ZVTASNCBuffer names) {
    if (names.empty())
        traceMessage("Empty DN List");
    const int result = cms_processServerIssuersList(*protocol.shp, names);
    if (result == Code::badCertificate)
        failWithAlert(protocol, Alert::handshakeFailure, Code::badCertificate, "Application abort handshake.");
    if (result != 0)
        throwError<ZVTSSLException>(result, "no certificate could be chosen", Alert::handshakeFailure);
    protocol.shp->certificateRequested = true;
    return 0;
}

CertificateType getOwnType(const SSLHandle& shp) {
    if (shp.localKeyRecord == nullptr || shp.localKeyRecord->certChain.empty())
        return rsaSign;
    switch (getSignatureCode(shp.localKeyRecord->certificate.subjectPublicKeyInfo().algorithm)) {
        case SignatureCode::DSA:
            return dssSign;
        case SignatureCode::ECDSA:
            return ecdsaSign;
        default:
            return rsaSign;
    }
}

// What the server accepts and this side may use; without anything in common, all that this side may use.
SignaturePairs selectPairs(const ZVTSigAlgList& allowedList, ZVTASNCBuffer received) {
    SignaturePairs allowed;
    allowedList.getSigAlgListValues(allowed);
    const SignaturePairs selected = decodeAllowedSignaturePairs(received, allowed);
    return selected.empty() ? allowed : selected;
}

template <class Bytes>
ZVTBuffer toBuffer(const Bytes& bytes) {
    return ZVTBuffer(static_cast<unsigned>(std::size(bytes)), std::data(bytes));
}

}  // namespace

int SSLV3Protocol::SendCertificateRequest() {
    constexpr unsigned char types[] = {rsaSign};
    Request request;
    request.types.setValue(toBuffer(types));
    return sendRequest(*this, std::move(request));
}

int TLSV12Protocol::SendCertificateRequest() {
    SignaturePairs pairs;
    shp->connection->environment->sigAlgList.getSigAlgListValues(pairs);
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
    requireType(*this, request, rsaSign, "Unsupported certificate.");
    return chooseCertificate(*this, request.names.value);
}

int TLSV12Protocol::RcvCertificateRequest() {
    const Request request = readRequest(*this);
    requireType(*this, request, getOwnType(*shp), "Unsupported certificate type requested.");
    shp->certificateRequestAlgorithms = selectPairs(shp->connection->environment->sigAlgAllowedList, request.pairs.value);
    return chooseCertificate(*this, request.names.value);
}
