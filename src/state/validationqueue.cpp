#include <algorithm>

#include "cms/base/trace.h"
#include "state/connection.h"
#include "state/validation.h"

void ZVTValQueue::push(ZVTValQueueEntry entry) {
    {
        const std::scoped_lock lock(d_mutex);
        if (d_isClosed)
            return;
        d_entries.push_back(std::move(entry));
    }
    d_changed.notify_one();
    traceValidationService("Entry pushed into queue");
}

ZVTValQueueEntry ZVTValQueue::pop() {
    ZVTValQueueEntry entry;
    if (const std::scoped_lock lock(d_mutex); !d_entries.empty()) {
        entry = std::move(d_entries.front());
        d_entries.pop_front();
    }
    traceValidationService(entry.isEmpty() ? "Queue is empty" : "Entry popped from queue");
    return entry;
}

ZVTValQueueEntry ZVTValQueue::pop(const SecureSocHandle* connection) {
    ZVTValQueueEntry entry;
    {
        const std::scoped_lock lock(d_mutex);
        const auto at = std::ranges::find(d_entries, connection, [](const ZVTValQueueEntry& each) { return each.connection.get(); });
        if (at != d_entries.end()) {
            entry = std::move(*at);
            d_entries.erase(at);
        }
    }
    traceValidationService(entry.isEmpty() ? "No entry found for this socket in the Queue" : "Entry for this socket popped from queue");
    return entry;
}

bool ZVTValQueue::waitForEntry() {
    std::unique_lock lock(d_mutex);
    d_changed.wait(lock, [this] { return d_isClosed || !d_entries.empty(); });
    return !d_isClosed;
}

void ZVTValQueue::close() {
    std::list<ZVTValQueueEntry> dropped;  // they end outside the lock
    {
        const std::scoped_lock lock(d_mutex);
        d_isClosed = true;
        dropped.swap(d_entries);
    }
    d_changed.notify_all();
}
