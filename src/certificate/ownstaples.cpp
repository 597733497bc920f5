/*
 * Collects OCSP staples for the connection's own chain by asking the context's OCSP client about
 * one certificate after the other, each together with its issuer. It needs an OCSP client, a
 * chosen key and a chain of at least two certificates; without them it traces a reason and returns
 * an empty result. One allowance, tied to the connection, accompanies all requests. Failures are
 * only traced, so a caller sees them as fewer staples.
 */
#include "certificate/ownstaples.h"

#include "certificate/allowance.h"
#include "certificate/list.h"
#include "cms/base/trace.h"
#include "cms/revocation/responders.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/handle.h"

namespace {

// A client can do without a staple. So if a responder does not answer, only one connection waits for it to the end, and the others give up soon.
class StapleAllowance final : public LockedAllowance {
public:
    using LockedAllowance::LockedAllowance;
    Clock::duration getPatience() const override { return std::chrono::seconds(1); }
};

std::vector<ZVTBuffer> noStaples(const char* reason) {
    traceMessage(reason, ZVTTraceMask::failure);
    return {};
}

}  // namespace

std::vector<ZVTBuffer> fetchOwnStaples(const SSLHandle& engine, ZVTASNCBuffer requestExtensions, std::size_t most) {
    ZVTOcspClient* const responders = engine.context->ocspClient.get();
    if (responders == nullptr || engine.localKeyRecord == nullptr)
        return noStaples("no validator?");
    const SSLCertificateList chain(*engine.localKeyRecord);
    if (chain.count() < 2)
        return noStaples("no issuer?");
    ZVTASNx509Extensions extensions;
    // Empty extensions are not an error: they are not read, and the request is made without any.
    if (!requestExtensions.empty() && extensions.read(requestExtensions) != 0)
        return noStaples("failed decode client extensions?");

    const bool isInLoop = engine.connection->environment->useIoEventsHandshake;
    StapleAllowance allowance(*engine.connection);
    std::vector<ZVTBuffer> staples;
    // The last certificate has no issuer in the list, so it is never asked about: three
    // certificates give at most two staples, for the pairs 0, 1 and 1, 2, even if `most` is 5.
    for (unsigned i = 0; i < most && i + 1 < chain.count(); ++i) {
        ZVTOcspClient::Response response;
        allowance.beginCertificate();
        allowance.run(
            [&] { response = responders->getStaple(chain.getCertificate(i), chain.getCertificate(i + 1), extensions, allowance, isInLoop); });
        // Ends the loop instead of skipping the certificate, so that staple i always belongs to
        // certificate i. The staples collected before it are still returned.
        if (response.status != ZVTError::Chain::good) {
            traceMessage(response.isKnown() ? "failed ocsp request" : "ZVTVAL_ERR_REVOCATIONSTATUS_UNDETERMINED", ZVTTraceMask::failure);
            break;
        }
        staples.push_back(std::move(response.der));
    }
    return staples;
}
