/*
 * Counts, for each session ID, the handshakes that broke off since the last complete one. add
 * raises the count and forget erases it, which is why a count of two means two failures in a row.
 * Until the first add, the other methods return without touching the table or its lock.
 */
#include "session/unanswered.h"

#include <string_view>

namespace {

std::string_view viewOf(const ZVTBuffer& sessionId) {
    return {reinterpret_cast<const char*>(sessionId.getValue()), sessionId.getLength()};
}

}  // namespace

void ZVTUnansweredOffers::add(const ZVTBuffer& sessionId) {
    constexpr std::size_t most = 1024;  // a limit, because sessions that are never offered again stay here
    d_isUsed = true;
    Table& table = d_table.get();
    const std::scoped_lock guard(table.mutex);
    // Tested before the lookup, so with 1024 entries even a known session loses its count and
    // starts again at 1.
    if (table.counts.size() == most)
        table.counts.clear();
    ++table.counts[std::string(viewOf(sessionId))];
}

void ZVTUnansweredOffers::forget(const ZVTBuffer& sessionId) {
    Table* const table = d_isUsed ? d_table.find() : nullptr;
    if (table == nullptr)
        return;
    const std::scoped_lock guard(table->mutex);
    if (const auto found = table->counts.find(viewOf(sessionId)); found != table->counts.end())
        table->counts.erase(found);
}

bool ZVTUnansweredOffers::wereInARow(const ZVTBuffer& sessionId) const {
    constexpr unsigned enough = 2;
    Table* const table = d_isUsed ? d_table.find() : nullptr;
    if (table == nullptr)
        return false;
    const std::scoped_lock guard(table->mutex);
    const auto found = table->counts.find(viewOf(sessionId));
    return found != table->counts.end() && found->second >= enough;
}
