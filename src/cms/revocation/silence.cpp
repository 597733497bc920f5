/*
 * Records which addresses left requests unanswered, and decides who may ask them again. The
 * constructor of an Attempt refuses the request or registers it, and the destructor notes its
 * outcome. The mutex is held during these two steps but not during the request itself, so several
 * requests to one address can overlap.
 */
#include "cms/revocation/silence.h"

#include <algorithm>

#include "cms/crypto/utility.h"

namespace {

ZVTString keyOf(const ZVTString& address) {
    return ZVTString(ZVTKRYUtility::digestData_SHA256(ZVTASNCBuffer(std::string_view(address))));
}

}  // namespace

ZVTString zvtSpokesmanOf(const ZVTASNx509Certificate& issuer, const ZVTString& address) {
    // The digest has a fixed length, so the issuer and the address cannot run into each other.
    return ZVTString(ZVTKRYUtility::digestData_SHA256(issuer.getDER())) + address;
}

// Silence is forgotten after a while: perhaps only a single answer was lost.
bool ZVTSilentAddresses::isSilent(const Entry& entry) const {
    constexpr std::chrono::minutes memory{5};
    return entry.isSilent && d_now() < entry.end + memory;
}

void ZVTSilentAddresses::demandHope(const Entry& entry) const {
    if (isSilent(entry) && (entry.isTried || d_now() < entry.end))
        throwError(ZVTError::Chain::revocationUndetermined, "It was silent a short while ago");
}

void ZVTSilentAddresses::demandHope(const ZVTString& address) {
    const ZVTString key = keyOf(address);
    const std::lock_guard lock(d_mutex);
    if (const auto found = d_entries.find(key); found != d_entries.end())
        demandHope(found->second);
}

ZVTSilentAddresses::Attempt::Attempt(ZVTSilentAddresses& addresses, const ZVTString& address, std::chrono::seconds timeout)
    : d_addresses(addresses), d_longest(zvtGetLongestSilence(timeout)), d_start(addresses.d_now()) {
    const ZVTString key = keyOf(address);
    const std::lock_guard lock(d_addresses.d_mutex);
    d_entry = d_addresses.d_entries.try_emplace(key).first;
    Entry& entry = d_entry->second;
    // Must come before the entry is changed: if it throws, no destructor runs to undo that. A new
    // entry is not silent and passes, so a refusal leaves no empty entry behind.
    d_addresses.demandHope(entry);
    entry.isSilent = d_isTrial = d_addresses.isSilent(entry);
    entry.isTried |= d_isTrial;
    ++entry.questions;
}

ZVTSilentAddresses::Attempt::~Attempt() {
    const std::lock_guard lock(d_addresses.d_mutex);
    Entry& entry = d_entry->second;
    const Clock::time_point now = d_addresses.d_now();
    --entry.questions;
    if (outcome == Outcome::answered) {
        entry.isSilent = false;
        entry.answer = now;
    } else if (outcome == Outcome::silent && entry.answer <= d_start) {
        noteSilence(entry, now);
    }
    if (d_isTrial)
        entry.isTried = false;
    // An entry without requests and without silence holds nothing worth remembering.
    if (entry.questions == 0 && !entry.isSilent)
        d_addresses.d_entries.erase(d_entry);
    else
        d_addresses.forgetSomebody();
}

void ZVTSilentAddresses::Attempt::noteSilence(Entry& entry, Clock::time_point now) const {
    // The first silence ends at once, so the next caller may try immediately. If that trial takes
    // 10 s in vain, the address is skipped for 10 s more. Late failures of other requests do not
    // extend this.
    if (!entry.isSilent)
        entry.end = now;
    else if (d_isTrial)
        entry.end = now + std::min(now - d_start, d_longest);
    entry.isSilent = true;
}

// Peers can name any number of silent addresses, so their number is limited. An address that is forgotten is simply asked again.
void ZVTSilentAddresses::forgetSomebody() {
    constexpr std::size_t most = 256;
    auto first = d_entries.end();
    for (auto each = d_entries.begin(); d_entries.size() > most && each != d_entries.end(); ++each) {
        // Entries with requests under way must stay, because their Attempts hold iterators to
        // them. So the map can exceed the limit for a while.
        if (each->second.questions == 0 && (first == d_entries.end() || each->second.end < first->second.end))
            first = each;
    }
    if (first != d_entries.end())
        d_entries.erase(first);
}
