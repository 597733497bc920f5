/*
 * Defers the destruction of closed connections, extends a list of LDAP servers, and creates and
 * tears down an environment's settings. Closed connections enter a mutex-guarded queue; a later
 * sweep moves the expired ones out under the lock and releases them after it. The environment's
 * destructor empties the queue before dropping the security context, to which queued connections
 * hold references too.
 */
#include "state/environment.h"

#include <chrono>

#include "cms/base/trace.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/keys.h"
#include "state/environment/records.h"
#include "state/environment/revocation.h"
#include "state/environment/sessions.h"

double AgedHandleQueue::now() {
    using namespace std::chrono;
    return duration<double, std::milli>(steady_clock::now().time_since_epoch()).count();
}

void AgedHandleQueue::push(std::shared_ptr<SecureSocHandle> connection, double expiry) {
    // Allocating the node before locking leaves only a splice under the lock, which cannot fail.
    // After finish(), `fresh` keeps the entry until the guard is gone.
    std::list<Entry> fresh;
    try {
        fresh.push_back({std::move(connection), expiry});
    } catch (const std::bad_alloc&) {
        return;  // out of memory: the connection has been destroyed at once
    }
    const std::lock_guard guard(d_mutex);
    if (!d_finished)
        d_entries.splice(d_entries.end(), fresh);
}

void AgedHandleQueue::deleteAgedHandles() {
    std::list<Entry> aged;
    const double start = now();
    {
        const std::lock_guard guard(d_mutex);
        // Stops at the first entry not yet due: with expiries 50 and 10 and start 20, nothing is
        // removed.
        while (!d_entries.empty() && d_entries.front().expiry < start)
            aged.splice(aged.end(), d_entries, d_entries.begin());
    }
    for (Entry& entry : aged) {
        traceMessage("delete aged handle");
        entry.connection.reset();
    }
}

void AgedHandleQueue::finish() {
    // Declared before the guard, so the connections are released after unlocking.
    std::list<Entry> all;
    const std::lock_guard guard(d_mutex);
    all.swap(d_entries);
    d_finished = true;
}

int LDAPServerList::setIndex(int index) {
    constexpr int badIndex = ZVT_ERROR_BAD_INDEX;
    if (index == getIndex())
        return 0;
    // With getIndex() at 2, 3 can append an empty entry, while 1 or 4 gives badIndex.
    if (index != getIndex() + 1 || d_entries.front().server.empty())
        return badIndex;
    d_entries.emplace_back();
    return 0;
}

EnvironmentHandle::EnvironmentHandle()
    : keys(std::make_unique<KeySettings>()),
      algorithms(std::make_unique<AlgorithmSettings>()),
      hellos(std::make_unique<HelloSettings>()),
      chains(std::make_unique<ChainSettings>()),
      revocation(std::make_unique<RevocationSettings>()),
      sessions(std::make_unique<SessionSettings>()),
      records(std::make_unique<RecordSettings>()) {
    keys->keyringData.setSensitiveData();
    algorithms->preSharedKey.setSensitiveData();
    algorithms->sigAlgAllowedList.setSigAlgString(ZVTSigAlgList::getSecureDefault());
}

// The context was built from the settings, and may use them until it is destroyed.
EnvironmentHandle::~EnvironmentHandle() {
    agedHandles.finish();
    securityContext.reset();
}
