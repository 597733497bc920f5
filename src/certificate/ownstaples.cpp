#include "certificate/ownstaples.h"

#include "certificate/list.h"
#include "cms/base/trace.h"
#include "cms/revocation/responders.h"
#include "state/context.h"
#include "state/handle.h"

namespace {

std::vector<ZVTBuffer> noStaples(const char* reason) {
    traceMessage(reason, ZVTTraceMask::failure);
    return {};
}

}  // namespace

std::vector<ZVTBuffer> fetchOwnStaples(const SSLHandle& handle, ZVTASNCBuffer requestExtensions, std::size_t most) {
    ZVTOcspClient* const responders = handle.context->ocspClient.get();
    if (responders == nullptr || handle.localKeyRecord == nullptr)
        return noStaples("no validator?");
    const SSLCertificateList chain(*handle.localKeyRecord);
    if (chain.count() < 2)
        return noStaples("no issuer?");
    ZVTASNx509Extensions extensions;
    if (!requestExtensions.empty() && extensions.read(requestExtensions) != 0)
        return noStaples("failed decode client extensions?");

    std::vector<ZVTBuffer> staples;
    for (unsigned i = 0; i < most && i + 1 < chain.count(); ++i) {
        ZVTOcspClient::Response response = responders->getResponse(chain.getCertificate(i), chain.getCertificate(i + 1), extensions);
        if (response.status != ZVTError::Chain::good) {
            traceMessage(response.isKnown() ? "failed ocsp request" : "ZVTVAL_ERR_REVOCATIONSTATUS_UNDETERMINED", ZVTTraceMask::failure);
            break;
        }
        staples.push_back(std::move(response.der));
    }
    return staples;
}
