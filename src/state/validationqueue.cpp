/*
 * Passes chains from handshakes to the threads that check them, through two lists under one mutex.
 * A worker calls waitForEntry and then pop for its lane; the lock is free between the two calls,
 * so another thread may take the entry first, and pop then returns an empty one. close empties
 * both lanes and wakes all waiters, which then get false.
 */
#include <algorithm>

#include "cms/base/trace.h"
#include "state/connection.h"
#include "state/validation.h"

void ZVTValQueue::push(ZVTValQueueEntry entry, ZVTValLane lane) {
    {
        const std::scoped_lock lock(d_mutex);
        if (d_isClosed)
            return;
        get(lane).entries.push_back(std::move(entry));
    }
    get(lane).changed.notify_one();
    traceValidationService("Entry pushed into queue");
}

ZVTValQueueEntry ZVTValQueue::pop(ZVTValLane lane) {
    ZVTValQueueEntry entry;
    if (const std::scoped_lock lock(d_mutex); !get(lane).entries.empty()) {
        entry = std::move(get(lane).entries.front());
        get(lane).entries.pop_front();
    }
    traceValidationService(entry.isEmpty() ? "Queue is empty" : "Entry popped from queue");
    return entry;
}

ZVTValQueueEntry ZVTValQueue::pop(const SecureSocHandle* connection) {
    ZVTValQueueEntry entry;
    {
        const std::scoped_lock lock(d_mutex);
        // Looks in the quick lane first and takes out one entry at most.
        for (Lane& lane : d_lanes) {
            const auto at = std::ranges::find(lane.entries, connection, [](const ZVTValQueueEntry& each) { return each.connection.get(); });
            if (at == lane.entries.end())
                continue;
            entry = std::move(*at);
            lane.entries.erase(at);
            break;
        }
    }
    traceValidationService(entry.isEmpty() ? "No entry found for this socket in the Queue" : "Entry for this socket popped from queue");
    return entry;
}

bool ZVTValQueue::waitForEntry(ZVTValLane lane) {
    std::unique_lock lock(d_mutex);
    get(lane).changed.wait(lock, [&] { return d_isClosed || !get(lane).entries.empty(); });
    return !d_isClosed;
}

void ZVTValQueue::close() {
    // It also outlives the notifications below: dropping the last reference to a connection may
    // free the context that owns this queue, with the conditions that are still in use here.
    std::list<ZVTValQueueEntry> dropped;  // destroyed after the lock is released
    {
        const std::scoped_lock lock(d_mutex);
        d_isClosed = true;
        for (Lane& lane : d_lanes)
            dropped.splice(dropped.end(), lane.entries);
    }
    for (Lane& lane : d_lanes)
        lane.changed.notify_all();
}
