#include "validation/service.h"

#include "certificate/agents.h"
#include "certificate/allowance.h"
#include "certificate/verdicts.h"
#include "cms/base/errors.h"
#include "state/connection.h"
#include "state/environment/chains.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/registry.h"

namespace {

// One run over the queue: its settings and its counts.
struct Drain {
    unsigned traceComponent;
    unsigned places;  // number of requests to other servers that are allowed for each certificate
    int validated = 0, hits = 0;
};

// Call this under the connection's lock.
bool isAwaited(const ZVTValQueueEntry& entry) {
    const SecureSocHandle& connection = *entry.connection;
    return connection.awaitedChain == entry.request && !entry.request->isAnnounced && connection.sslHandle && !connection.environment->closing;
}

struct Judged {
    std::optional<ChainVerdict> verdict = {};  // empty if none is needed
    bool needsOthers = false;                  // the verdict is unusable, because other servers had to be asked
};

// Uses a scratch connection, so that the original one stays free during the check.
Judged judge(const ZVTValQueueEntry& entry, Drain& drain) {
    SecureSocHandle& requester = *entry.connection;
    std::optional<SecureSocHandle> scratch;
    {
        const ZVTSSLSOCLocker locker(&requester);
        if (!isAwaited(entry))
            return {};
        if (entry.request->verdict) {
            ++drain.hits;
            return {};
        }
        scratch.emplace(requester.environment, requester.context).initForValidation(requester);
    }
    *scratch->d_valManagerPtr = *entry.request->validators;
    ConnectionAllowance allowance(*scratch, drain.places);
    FoundVerdict found = findOrReachVerdict(*scratch->sslHandle, SSLCertificateList(entry.request->chain), allowance);
    if (drain.places == 0 && allowance.getRefusals() != 0)
        return {.needsOthers = true};
    ++(found.wasCached ? drain.hits : drain.validated);
    return {std::move(found.verdict)};
}

// Stores the verdict and runs the callback without releasing the lock, so that no other call on the connection can come between them.
void deliver(const ZVTValQueueEntry& entry, std::optional<ChainVerdict> verdict, const Drain& drain) {
    SecureSocHandle& connection = *entry.connection;
    const ZVTSSLSOCLocker locker(&connection);
    if (!isAwaited(entry))
        return;
    if (!entry.request->verdict)
        entry.request->verdict = std::move(verdict);
    connection.lastValidationError = entry.request->verdict->reason;
    if (const auto& agent = connection.environment->chains->validationDoneAgent) {
        traceUnder(drain.traceComponent, "Calling Validation done callback");
        const std::shared_ptr<ZVTBuffer> userData = connection.userData;
        agent->notify(&connection, userData ? userData->getValue() : nullptr);
    }
}

void serveEntry(const ZVTValQueueEntry& entry, Drain& drain, ZVTValQueue& queue) {
    if (!HandleRegistry::instance().connection(entry.connection.get())) {
        traceUnder(drain.traceComponent, "Bad socket handle");
        return;
    }
    Judged judged;
    const int failure = exceptionFrame("ZVTValService::judge", [&] {
        judged = judge(entry, drain);
        if (judged.needsOthers)
            queue.push(entry, ZVTValLane::patient);
        return 0;
    });
    if (failure != 0) {
        judged.verdict.emplace();
        judged.verdict->code = failure;
        judged.verdict->reason = ZVTError::Chain::unknownError;
    } else if (judged.needsOthers) {
        return;
    }
    deliver(entry, std::move(judged.verdict), drain);
}

}  // namespace

void ZVTValService::serve(ZVTValLane lane) const {
    serve(lane, lane == ZVTValLane::quick ? 0 : ZVTAllowance::mostPlaces);
}

void ZVTValService::operator()() const {
    for (const ZVTValLane lane : {ZVTValLane::quick, ZVTValLane::patient})
        serve(lane, ZVTAllowance::mostPlaces);
}

void ZVTValService::serve(ZVTValLane lane, unsigned places) const {
    Drain drain{d_traceComponent, places};
    for (ZVTValQueueEntry entry = d_queue->pop(lane); !entry.isEmpty(); entry = d_queue->pop(lane)) {
        exceptionFrame("ZVTValService::serve", [&] {  // an exception, for instance because the connection was closed, ends only this request
            serveEntry(entry, drain, *d_queue);
            return 0;
        });
    }
    traceUnder(drain.traceComponent, "Number of Queue entries validated : ", drain.validated, ", Number of Cache Hits : ", drain.hits);
}
