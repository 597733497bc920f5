/*
 * Matches each stapled OCSP answer with a certificate on the path to the trust anchor and turns it
 * into a refusal or a note for the validators. StapleCheck builds the path at its first answer and
 * keeps it for the others. Results go into lists of the connection's validators, so the staples
 * must be checked before the validation that relies on them. hasGoodStaple reads the same lists
 * afterwards.
 */
#include "certificate/staples.h"

#include <algorithm>

#include "certificate/peerchain.h"
#include "certificate/testers.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/trace.h"
#include "cms/revocation/responders.h"
#include "cms/trust/ocsp.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/handle.h"

namespace {

constexpr const char* invalidStatus = "RcvCertificateStatus invalid";

[[noreturn]] void refuseStaple(Alert::Description description, const char* text) {
    throwError<ZVTSSLException>(Code::Engine::badMessage, text, description);
}

}  // namespace

// Returns only a decoded object. A decoding error is traced and swallowed, then control falls out
// of the handler to the refusal, so the caller sees the same exception for any malformed input.
template <class Object>
Object StapleCheck::read(ZVTASNCBuffer der, const ZVTASNx509Certificate& about) {
    try {
        Object object;
        ZVTASNUtility::setDEREncoding(object, der);
        return object;
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    noteChainRefusal(d_connection, ZVTError::Chain::badEncoding, about);
    refuseStaple(Alert::badCertificateStatusResponse, invalidStatus);
}

StapleCheck::StapleCheck(SSLHandle& engine, SSLCertificateList chain, const ZVTBuffer& requestExtensions)
    : d_engine(engine), d_connection(*engine.connection), d_chain(std::move(chain)), d_requestExtensions(requestExtensions) {}

void StapleCheck::check(unsigned index, ZVTASNCBuffer answer, const char* revokedText) {
    const ZVTASNx509Certificate& certificate = d_chain.getCertificate(index);
    if (!d_connection.d_valManagerPtr || !certificate.is_present())
        refuseStaple(Alert::badCertificateStatusResponse, invalidStatus);
    if (!d_path)
        d_path = findPeerPath(d_engine, d_chain);
    // The search is by equality, not by index, because the path may skip or reorder entries of the
    // chain. An empty path ends here too.
    const auto member = std::ranges::find(*d_path, certificate);
    if (member == d_path->end())
        return;
    // The next member of the path is the issuer. In a path of leaf, intermediate and root, the
    // leaf gets the intermediate, and the root, which has no successor, gets itself.
    const ZVTASNx509Certificate& issuer = member + 1 != d_path->end() ? member[1] : *member;
    const auto sent = d_requestExtensions.empty() ? ZVTASNx509Extensions() : read<ZVTASNx509Extensions>(d_requestExtensions, certificate);
    const ZVTRevocationAnswer found = read<ZVTASNOcspResponse>(answer, certificate).getAnswer(certificate, issuer, &sent, false);
    const int status = found.status;
    // An undetermined status is no refusal: it is traced below and stored in a list of its own.
    if (status != 0 && status != ZVTError::Chain::revocationUndetermined) {
        noteChainRefusal(d_connection, status, certificate);
        if (status == ZVTError::Chain::revoked)
            refuseStaple(Alert::badCertificate, revokedText);
        refuseStaple(Alert::badCertificateStatusResponse, "ocspResponse.validateNotRevoked failed");
    }
    if (status != 0)
        traceMessage("ZVTVAL_ERR_REVOCATIONSTATUS_UNDETERMINED", ZVTTraceMask::failure);
    const ZVTOcspClient* const responders = d_engine.context->ocspClient.get();
    // The certificate then enters neither list, so hasGoodStaple does not count this staple.
    if (status == 0 && responders != nullptr && responders->remembersRevocation(certificate, issuer, found.from))
        return;  // a revoked peer may still send its last good staple, so leave the decision to the responders
    for (ZVTValidator& validator : d_connection.d_valManagerPtr->getValidators())
        (status == 0 ? validator.KnownOCSPRevocationResponses : validator.undeterminedStaples).push_back(certificate);
}

bool hasGoodStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate) {
    ZVTVALManager* const manager = engine.connection->d_valManagerPtr.get();
    return manager != nullptr && std::ranges::any_of(manager->getValidators(), [&](const ZVTValidator& validator) {
               return std::ranges::count(validator.KnownOCSPRevocationResponses, certificate) != 0;
           });
}

// Does not look for a staple itself, so it is meant for a certificate without a good one. The
// certificate is tested last because decoding a malformed extension throws.
bool insistsOnStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate) {
    if (!engine.connection->environment->chains->tlsFeaturesExtnEnable || !engine.statusRequestSent || !hasTLSFeatureStatusRequest(certificate))
        return false;
    traceMessage("Error: ocsp must staple", ZVTTraceMask::failure);
    noteChainRefusal(*engine.connection, ZVTError::Chain::revocationUndetermined, certificate);
    return true;
}
