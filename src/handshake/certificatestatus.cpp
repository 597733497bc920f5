// The CertificateStatus message: OCSP answers that a server staples to its Certificate.

#include "certificate/list.h"
#include "certificate/ownstaples.h"
#include "certificate/peerchain.h"
#include "certificate/staples.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "extension/methods.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/environment/revocation.h"

namespace {

// The data of the test setting is stapled instead of real answers.
ZVTBuffer getTestData(const SSLHandle& shp) {
    // Empty if the setting has no data, which both callers take as the sign to fetch real answers.
    // CSR sends the data as one answer, while MCSR reads it as a sequence of answers, each after
    // two length bytes.
    return ZVTBuffer(ZVTASNCBuffer(std::string_view(shp.connection->environment->revocation->testOcspResponseData)));
}

}  // namespace

namespace TLSExtnMethod {

// A single answer always concerns certificate 0, the server's own. MCSR handles answers for the
// rest of the chain.
void CSR::verifyOCSPResponse(TLSV10CertificateStatus& status) {
    StapleCheck(shp, shp.peerCertificateChain, shp.statusRequestExtensions).check(0, status.response.getValue());
}

void CSR::generateOCSPResponse(TLSV10CertificateStatus& status, const ZVTBuffer& requestExtensions) {
    // Test data wins over real answers. If there are neither, the response is not touched, so the
    // standby answer that SendCertificateStatus has put there is sent.
    if (const ZVTBuffer data = getTestData(shp); !data.empty())
        status.response.setValue(data);
    else if (const std::vector<ZVTBuffer> staples = fetchOwnStaples(shp, requestExtensions, 1); !staples.empty())
        status.response.setValue(staples.front());
}

// Checks the answers from the last to the first. An empty answer means that the server has none.
void MCSR::verifyOCSPResponse(TLSV10CertificateStatus& status) {
    const SSLCertificateList chain(shp.peerCertificateChain);
    StapleCheck staples(shp, chain, shp.multiStatusRequestExtensions);
    // The last certificate needs no answer, so three certificates allow at most two. Three answers
    // would be refused, while a single one is only traced as incomplete. The subtraction is
    // unsigned and relies on a chain with at least one certificate.
    const unsigned answers = status.responses.count(), expected = chain.count() - 1;
    if (answers > std::max(1u, expected))  // a lone certificate may have an answer too: its server has left out the root
        throwError<ZVTSSLException>(Code::Engine::badMessage, "RcvCertificateStatus too many entries", Alert::badCertificateStatusResponse);
    if (answers < expected)
        traceMessage("Warning: responselist is not complete", ZVTTraceMask::failure);
    // The decrement is part of the condition, so the unsigned index never goes below zero inside
    // the body: with two answers it takes the values 1 and 0. The index also tells `check` which
    // certificate the answer belongs to.
    for (unsigned i = answers; i-- != 0;) {
        if (const ZVTBuffer answer = status.responses.at(i).getValue(); !answer.empty())
            staples.check(i, answer, "ocspResponse.validateNotRevoked == revoked!");
    }
    traceMessage([&](std::ostream& out) {  // starting at the top of the chain
        out << "KnownOCSPRevocationResponses\n";
        // The printed number counts from the top: in a chain of three, 0 stands for certificate 2
        // and 2 for the server's own. This runs after all checks, so their results are included.
        for (unsigned i = 0; i < chain.count(); ++i)
            out << i << ": " << hasGoodStaple(shp, chain.getCertificate(chain.count() - 1 - i)) << '\n';
    });
}

void MCSR::generateOCSPResponse(TLSV10CertificateStatus& status) {
    constexpr unsigned most = 2;
    zvtsslData data(getTestData(shp));
    // Real answers are fetched only without test data. In that case the loop below has nothing to
    // read and ends at once.
    if (data.getRemaining() == 0) {
        for (const ZVTBuffer& staple : fetchOwnStaples(shp, shp.multiStatusRequestExtensions, SIZE_MAX))
            status.responses.addChild(zvtsslDissector_Length3ByteVector()).setValue(staple);
    }
    // Each decoding uses up one entry, and an empty entry counts towards the limit too. The bytes
    // 00 02 AA BB 00 00 therefore give one answer of two bytes. The entries have two length bytes
    // in the setting, but three in the message.
    for (unsigned i = 0; i < most && data.getRemaining() != 0; ++i) {
        zvtsslDissector_Length2ByteVector answer;
        answer.decode(data);
        if (answer.length != 0)
            status.responses.addChild(zvtsslDissector_Length3ByteVector()).setValue(answer.getValue());
    }
}

}  // namespace TLSExtnMethod

int TLSV10Protocol::SendCertificateStatus() {
    // Not an error: without an accepted request, the handshake goes on without this message.
    if (!shp->statusRequestAccepted && !shp->statusRequestV2Accepted)
        return 0;
    // The OCSP answer "unauthorized" is sent if there is no real one.
    constexpr std::uint8_t unauthorized[] = {0x30, 0x03, 0x0A, 0x01, 0x06};
    const ZVTBuffer standby(sizeof unauthorized, unauthorized);

    TLSV10CertificateStatus status;
    // If both kinds of request were accepted, the single answer takes precedence and the list is
    // not built.
    if (shp->statusRequestAccepted) {
        status.status_type.set(StatusType::ocsp);
        // The standby must be set first, because generateOCSPResponse overwrites it when it finds
        // an answer. For the list the order is reversed: its answers are appended, so a standby
        // set earlier would stay among them.
        status.response.setValue(standby);
        TLSExtnMethod::CSR(shp, this).generateOCSPResponse(status, shp->statusRequestExtensions);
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
    // The code after each call relies on this not returning. `status`, for instance, is used right
    // after the test that refuses an empty one.
    const auto refuse = [this](const char* text) { failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, text); };
    if (!shp->statusRequestAcknowledged && !shp->statusRequestV2Acknowledged)
        refuse("RcvCertificateStatus message not expected");
    SSLV3Handshake message;
    GetHandshakeFromSHP(message);
    auto status = TLSExtnMethod::tryDecode<TLSV10CertificateStatus>(message.hs_body.getValue());
    if (!status)
        refuse("mesg too small");

    // Being acknowledged in general is not enough: each kind needs its own acknowledgement. Every
    // type other than `ocsp` is handled as a list.
    if (status->status_type.get() == StatusType::ocsp) {
        if (!shp->statusRequestAcknowledged)
            refuse("CSR not expected");
        TLSExtnMethod::CSR(shp, this).verifyOCSPResponse(*status);
    } else {
        if (!shp->statusRequestV2Acknowledged)
            refuse("MSR not expected");
        TLSExtnMethod::MCSR(shp, this).verifyOCSPResponse(*status);
    }
    // The chain has waited for this message. It is judged only now, when the checks above have
    // dealt with the answers.
    return judgeKeptChain();
}

int SSLV3Protocol::judgeKeptChain() {
    const ZVTASNx509Certificate certificate = SSLCertificateList(shp->peerCertificateChain).getCertificate(0);
    const bool isStapled = hasGoodStaple(*shp, certificate);  // check this first: the application's callback may start the check of another chain
    // Only noDirectory keeps its own code, so that the caller can tell it from a refused
    // certificate; any other verdict is reported as certificateRefused.
    if (const int verdict = validateKeptPeerChain(*shp); verdict != 0)  // refused like a chain that did not have to wait for an answer
        failWithAlert(*this, Alert::badCertificate, verdict == Code::noDirectory ? verdict : Code::Engine::certificateRefused,
                      "Expected certificate but rc was negative");
    // Reached only with a chain that has passed. A missing staple matters only if insistsOnStaple
    // demands one for this certificate.
    if (!isStapled && insistsOnStaple(*shp, certificate))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badPeer, "ocsp must staple");
    // Cleared last, so the status stays due if one of the checks above fails.
    shp->certificateStatusDue = false;
    return 0;
}
