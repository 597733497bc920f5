/*
 * Hands out validation requests in order of arrival. The mutex covers search and removal together,
 * so two threads never get the same element.
 */
#include <algorithm>

#include "state/connection.h"
#include "state/validation.h"

void ZVTValQueue::push(ZVTValQueueEntry entry) {
    const std::scoped_lock lock(d_mutex);
    d_entries.push_back(std::move(entry));
}

ZVTValQueueEntry ZVTValQueue::pop() {
    const std::scoped_lock lock(d_mutex);
    // The caller recognizes the end by an empty entry.
    if (d_entries.empty())
        return {};
    ZVTValQueueEntry entry = std::move(d_entries.front());
    d_entries.pop_front();
    return entry;
}

ZVTValQueueEntry ZVTValQueue::pop(const SecureSocHandle* connection) {
    const std::scoped_lock lock(d_mutex);
    // Finds the oldest entry of this connection; later ones stay queued.
    const auto at = std::find_if(d_entries.begin(), d_entries.end(), [&](const auto& entry) { return entry.connection.get() == connection; });
    if (at == d_entries.end())
        return {};
    ZVTValQueueEntry entry = std::move(*at);
    d_entries.erase(at);
    return entry;
}
