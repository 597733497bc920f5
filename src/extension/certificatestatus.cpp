// The CertificateStatus message: OCSP answers that a server staples to its Certificate.

#include "certificate/list.h"
#include "certificate/peerchain.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/crypto/utility.h"
#include "cms/trust/ocsp.h"
#include "cms/trust/validation.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "extension/methods.h"
#include "state/connection.h"
#include "state/environment.h"

namespace {

constexpr const char* invalidStatus = "RcvCertificateStatus invalid";

// No alert goes out here: TLS 1.3 sends them in its own way.
[[noreturn]] void refuseStatus(Alert::Description description, const char* text) {
    throwError<ZVTSSLException>(Code::Engine::badMessage, text, description);
}

// Judges answers about the peer's certificates and leaves the good ones as marks for the validation that follows.
class StapleCheck {
public:
    StapleCheck(SSLHandle& handle, const ZVTBuffer& requestExtensions) : shp(handle), chain(handle.peerCertificateChain) {
        if (!shp.connection->d_valManagerPtr || validators().empty() || chain.empty())
            refuseStatus(Alert::badCertificateStatusResponse, invalidStatus);
        if (!requestExtensions.empty())
            sent = read<ZVTASNx509Extensions>(requestExtensions);
        for (ZVTValidator& validator : validators())
            validator.KnownOCSPRevocationResponses.assign(chain.count(), false);
    }

    unsigned count() const { return chain.count(); }

    void check(unsigned index, ZVTASNCBuffer answer, const char* revokedText) {
        const ZVTASNx509Certificate& certificate = chain.getCertificate(index);
        const int result = read<ZVTASNOcspResponse>(answer).validateNotRevoked(certificate, getIssuer(index), sent ? &*sent : nullptr);
        switch (result) {
            case 0:
                for (ZVTValidator& validator : validators())
                    validator.KnownOCSPRevocationResponses[count() - 1 - index] = true;
                return;
            case ZVTError::Chain::revocationUndetermined:
                traceMessage("ZVTVAL_ERR_REVOCATIONSTATUS_UNDETERMINED", ZVTTraceMask::failure);
                validators().front().unknownRevocationSubject += ZVTASNUtility::getRFC2253String(certificate.subject());
                return;
            case ZVTError::Chain::revoked:
                refuseStatus(Alert::badCertificate, revokedText);
            default:
                refuseStatus(Alert::badCertificateStatusResponse, "ocspResponse.validateNotRevoked failed");
        }
    }

private:
    SSLHandle& shp;
    SSLCertificateList chain;
    std::optional<ZVTASNx509Extensions> sent;

    std::vector<ZVTValidator>& validators() const { return shp.connection->d_valManagerPtr->getValidators(); }

    template <class Object>
    static Object read(ZVTASNCBuffer der) {
        try {
            Object object;
            ZVTASNUtility::setDEREncoding(object, der);
            return object;
        } catch (const ZVTException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        }
        refuseStatus(Alert::badCertificateStatusResponse, invalidStatus);
    }

    // Who has signed the certificate, as its path to a trust anchor tells. The next certificate of the chain does not: a peer can make a key under
    // which a signature verifies that is there already, and that key would answer for the peer. Only a chain that leads to no anchor is taken at
    // its word; the validation judges it anyway.
    ZVTASNx509Certificate getIssuer(unsigned index) const {
        ZVTASNCertificateContainer sent, path;  // the anchor first, the certificate itself last
        for (unsigned i = 1; i < count(); ++i)
            sent.push_back(chain.getCertificate(i));
        const ZVTASNx509Certificate& certificate = chain.getCertificate(index);
        if (shp.connection->d_valManagerPtr->buildChain(certificate, path, &sent) == 0 && !path.empty())
            return path.size() > 1 ? path[path.size() - 2] : path.front();
        const ZVTASNx509Certificate& next = chain.getCertificate(index + 1);
        return ZVTKRYUtility::isSignedBy(certificate, next) ? next : ZVTASNx509Certificate();
    }
};

// Until there is a client for OCSP responders, a server staples what the test setting holds.
ZVTBuffer getTestData(const SSLHandle& shp) {
    return ZVTBuffer(ZVTASNCBuffer(std::string_view(shp.connection->environment->testOcspResponseData)));
}

}  // namespace

namespace TLSExtnMethod {

void CSR::verifyOCSPResponse(TLSV10CertificateStatus& status) {
    StapleCheck(shp, shp.statusRequestExtensions).check(0, status.response.getValue(), "ocspResponse.validateNotRevoked == revoked");
}

void CSR::generateOCSPResponse(TLSV10CertificateStatus& status) {
    if (const ZVTBuffer data = getTestData(shp); !data.empty())
        status.response.setValue(data);
}

// From the last answer to the first. An empty one says that the server has none.
void MCSR::verifyOCSPResponse(TLSV10CertificateStatus& status) {
    StapleCheck staples(shp, shp.multiStatusRequestExtensions);
    const unsigned answers = status.responses.count(), expected = staples.count() - 1;
    if (answers > std::max(1u, expected))  // a server with one certificate may leave its root out
        refuseStatus(Alert::badCertificateStatusResponse, "RcvCertificateStatus too many entries");
    if (answers < expected)
        traceMessage("Warning: responselist is not complete", ZVTTraceMask::failure);
    for (unsigned i = answers; i-- != 0;) {
        if (const ZVTBuffer answer = status.responses.at(i).getValue(); !answer.empty())
            staples.check(i, answer, "ocspResponse.validateNotRevoked == revoked!");
    }
}

void MCSR::generateOCSPResponse(TLSV10CertificateStatus& status) {
    constexpr unsigned most = 2;
    zvtsslData data(getTestData(shp));
    for (unsigned i = 0; i < most && data.getRemaining() != 0; ++i) {
        zvtsslDissector_Length2ByteVector answer;
        answer.decode(data);
        if (answer.length != 0)
            status.responses.addChild(zvtsslDissector_Length3ByteVector()).setValue(answer.getValue());
    }
}

}  // namespace TLSExtnMethod

int TLSV10Protocol::SendCertificateStatus() {
    if (!shp->statusRequestAccepted && !shp->statusRequestV2Accepted)
        return 0;
    // "Unauthorized" is what goes out when there is nothing better.
    constexpr std::uint8_t unauthorized[] = {0x30, 0x03, 0x0A, 0x01, 0x06};
    const ZVTBuffer standby(sizeof unauthorized, unauthorized);

    TLSV10CertificateStatus status;
    if (shp->statusRequestAccepted) {
        status.status_type.set(StatusType::ocsp);
        status.response.setValue(standby);
        TLSExtnMethod::CSR(shp, this).generateOCSPResponse(status);
    } else {
        status.status_type.set(StatusType::ocspMulti);
        TLSExtnMethod::MCSR(shp, this).generateOCSPResponse(status);
        if (status.responses.empty())
            status.responses.addChild(zvtsslDissector_Length3ByteVector()).setValue(standby);
    }
    SSLV3Handshake message(HandshakeType::certificateStatus, TLSExtnMethod::encodeExtension(status));
    return SendHandshake(message);
}

int TLSV10Protocol::RcvCertificateStatus() {
    const auto refuse = [this](const char* text) { failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, text); };
    if (!shp->statusRequestAcknowledged && !shp->statusRequestV2Acknowledged)
        refuse("RcvCertificateStatus message not expected");
    shp->certificateStatusReceived = true;
    SSLV3Handshake message;
    GetHandshakeFromSHP(message);
    auto status = TLSExtnMethod::tryDecode<TLSV10CertificateStatus>(message.hs_body.getValue());
    if (!status)
        refuse("mesg too small");

    if (status->status_type.get() == StatusType::ocsp) {
        if (!shp->statusRequestAcknowledged)
            refuse("CSR not expected");
        TLSExtnMethod::CSR(shp, this).verifyOCSPResponse(*status);
    } else {
        if (!shp->statusRequestV2Acknowledged)
            refuse("MSR not expected");
        TLSExtnMethod::MCSR(shp, this).verifyOCSPResponse(*status);
    }
    const int verdict = validateKeptPeerChain(*shp);
    return verdict > 0 ? Code::Engine::certificateRefused : verdict;
}
