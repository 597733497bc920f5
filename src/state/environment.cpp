#include "state/environment.h"

#include <chrono>

#include "cms/base/trace.h"
#include "state/connection.h"
#include "state/context.h"

double AgedHandleQueue::now() {
    using namespace std::chrono;
    return duration<double, std::milli>(steady_clock::now().time_since_epoch()).count();
}

void AgedHandleQueue::push(std::shared_ptr<SecureSocHandle> connection, double expiry) {
    const std::lock_guard guard(d_mutex);
    if (!d_finished)
        d_entries.push_back({std::move(connection), expiry});
}

void AgedHandleQueue::deleteAgedHandles() {
    std::deque<Entry> aged;
    const double start = now();
    {
        const std::lock_guard guard(d_mutex);
        while (!d_entries.empty() && d_entries.front().expiry < start) {
            aged.push_back(std::move(d_entries.front()));
            d_entries.pop_front();
        }
    }
    for (Entry& entry : aged) {
        traceMessage("delete aged handle");
        entry.connection.reset();
    }
}

void AgedHandleQueue::finish() {
    std::deque<Entry> all;
    const std::lock_guard guard(d_mutex);
    all.swap(d_entries);
    d_finished = true;
}

int AgedHandleQueue::size() const {
    const std::lock_guard guard(d_mutex);
    return static_cast<int>(d_entries.size());
}

int LDAPServerList::setIndex(int index) {
    constexpr int badIndex = ZVT_ERROR_BAD_INDEX;
    if (index == getIndex())
        return 0;
    if (index != getIndex() + 1 || d_entries.front().server.empty())
        return badIndex;
    d_entries.emplace_back();
    return 0;
}

// The context was built from the settings and may look at them until its own end.
EnvironmentHandle::~EnvironmentHandle() {
    agedHandles.finish();
    securityContext.reset();
}
