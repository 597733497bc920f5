// Peer chains that wait for their check, when the application has it done on a thread of its own.

#include "api/connectioncalls.h"
#include "api/environmentcalls.h"
#include "certificate/peerchain.h"
#include "codec/codes.h"
#include "state/context.h"
#include "state/validation.h"

namespace {

// The check runs on a scratch connection, so that the one that asked is free meanwhile.
int validateFor(SecureSocHandle& requester, const ZVTBuffer& chain, int& maxAge) {
    SecureSocHandle scratch(requester.environment, requester.context);
    {
        ZVTSSLSOCLocker locker(&requester);
        if (!requester.sslHandle)
            throwError<ZVTSSLException>(Code::wrongState, "the connection is gone");
        scratch.initForValidation(requester);
    }
    const int status = cms_validateCertChain(*scratch.sslHandle, chain);
    maxAge = scratch.validationMaxAge;

    ZVTSSLSOCLocker locker(&requester);
    requester.lastValidationError = scratch.lastValidationError.load();  // the reason, where the status only names its kind
    requester.validationResultReady = scratch.validationResultReady;
    requester.validationResultChain = scratch.validationResultChain;
    requester.validationMaxAge = maxAge;
    return status;
}

void tellApplication(const EnvironmentHandle& environment, SecureSocHandle& connection) {
    if (!environment.validationDoneAgent)
        return;
    traceMessage("Calling Validation done callback");
    ZVTSSLSOCLocker locker(&connection);
    const std::shared_ptr<ZVTBuffer> userData = connection.userData;
    environment.validationDoneAgent->notify(&connection, userData ? userData->getValue() : nullptr);
}

}  // namespace

void validateQueued(const std::shared_ptr<EnvironmentHandle>& environment) {
    const std::shared_ptr<ZVTValQueue> queue = environment->securityContext->valQueue;
    const std::shared_ptr<ZVTValStatusCache> cache = environment->securityContext->valStatusCache;
    if (!environment->connectionSettings.useValidationEvents || !queue || !cache)
        return;

    int validated = 0, hits = 0;
    for (ZVTValQueueEntry entry = queue->pop(); !entry.isEmpty(); entry = queue->pop()) {
        // A failure, a connection closed meanwhile among them, ends this request alone.
        exceptionFrame("validateQueued", [&] {
            constexpr int unknown = -1;
            if (cache->getValidationStatus(entry.chain) != unknown) {
                ++hits;
            } else {
                int maxAge = 0;
                const int status = validateFor(*entry.connection, entry.chain, maxAge);
                cache->cacheValidationStatus(status, entry.chain, maxAge);
                ++validated;
            }
            tellApplication(*environment, *entry.connection);
            return 0;
        });
    }
    traceMessage([&](std::ostream& out) { out << "Number of Queue entries validated : " << validated << ", Number of Cache Hits : " << hits; });
}
