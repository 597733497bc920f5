#include "validation/service.h"

#include "certificate/agents.h"
#include "certificate/verdicts.h"
#include "cms/base/errors.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/registry.h"

namespace {

// One run over the queue.
struct Drain {
    unsigned traceComponent;
    int validated = 0, hits = 0;
};

// Under the connection's lock.
bool isAwaited(const ZVTValQueueEntry& entry) {
    const SecureSocHandle& connection = *entry.connection;
    return connection.awaitedChain == entry.request && !entry.request->isAnnounced && connection.sslHandle && !connection.environment->closing;
}

// The check runs on a scratch connection, so that the one that asked is free meanwhile. Nothing when no verdict is needed.
std::optional<ChainVerdict> judge(const ZVTValQueueEntry& entry, Drain& drain) {
    SecureSocHandle& requester = *entry.connection;
    std::optional<SecureSocHandle> scratch;
    {
        const ZVTSSLSOCLocker locker(&requester);
        if (!isAwaited(entry))
            return std::nullopt;
        if (entry.request->verdict) {
            ++drain.hits;
            return std::nullopt;
        }
        scratch.emplace(requester.environment, requester.context).initForValidation(requester);
    }
    *scratch->d_valManagerPtr = *entry.request->validators;
    FoundVerdict found = findOrReachVerdict(*scratch->sslHandle, SSLCertificateList(entry.request->chain));
    ++(found.wasCached ? drain.hits : drain.validated);
    return std::move(found.verdict);
}

// Verdict and callback come under one hold of the lock, so no call on the connection can get between them.
void deliver(const ZVTValQueueEntry& entry, std::optional<ChainVerdict> verdict, const Drain& drain) {
    SecureSocHandle& connection = *entry.connection;
    const ZVTSSLSOCLocker locker(&connection);
    if (!isAwaited(entry))
        return;
    if (!entry.request->verdict)
        entry.request->verdict = std::move(verdict);
    connection.lastValidationError = entry.request->verdict->reason;
    if (const auto& agent = connection.environment->validationDoneAgent) {
        traceUnder(drain.traceComponent, "Calling Validation done callback");
        const std::shared_ptr<ZVTBuffer> userData = connection.userData;
        agent->notify(&connection, userData ? userData->getValue() : nullptr);
    }
}

void serve(const ZVTValQueueEntry& entry, Drain& drain) {
    if (!HandleRegistry::instance().connection(entry.connection.get())) {
        traceUnder(drain.traceComponent, "Bad socket handle");
        return;
    }
    std::optional<ChainVerdict> verdict;
    const int failure = exceptionFrame("ZVTValService::judge", [&] {
        verdict = judge(entry, drain);
        return 0;
    });
    if (failure != 0) {
        verdict.emplace();
        verdict->code = failure;
        verdict->reason = ZVTError::Chain::unknownError;
    }
    deliver(entry, std::move(verdict), drain);
}

}  // namespace

void ZVTValService::operator()() const {
    Drain drain{d_traceComponent};
    for (ZVTValQueueEntry entry = d_queue->pop(); !entry.isEmpty(); entry = d_queue->pop()) {
        exceptionFrame("ZVTValService::serve", [&] {  // a connection that was closed meanwhile ends its own request alone
            serve(entry, drain);
            return 0;
        });
    }
    traceUnder(drain.traceComponent, "Number of Queue entries validated : ", drain.validated, ", Number of Cache Hits : ", drain.hits);
}
