#include "cms/revocation/silence.h"

#include <algorithm>

#include "cms/crypto/utility.h"

namespace {

ZVTString keyOf(const ZVTString& address) {
    return ZVTString(ZVTKRYUtility::digestData_SHA256(ZVTASNCBuffer(std::string_view(address))));
}

}  // namespace

ZVTSilentAddresses::Entry* ZVTSilentAddresses::findHope(const ZVTString& key) {
    const auto found = d_entries.find(key);
    if (found == d_entries.end())
        return nullptr;
    if (found->second.isTried || d_now() < found->second.end)
        throwError(ZVTError::Chain::revocationUndetermined, "It was silent a short while ago");
    return &found->second;
}

void ZVTSilentAddresses::demandHope(const ZVTString& address) {
    const ZVTString key = keyOf(address);
    const std::lock_guard lock(d_mutex);
    findHope(key);
}

ZVTSilentAddresses::Attempt::Attempt(ZVTSilentAddresses& addresses, const ZVTString& address)
    : d_addresses(addresses), d_key(keyOf(address)), d_start(addresses.d_now()) {
    const std::lock_guard lock(d_addresses.d_mutex);
    if (Entry* const entry = d_addresses.findHope(d_key))
        entry->isTried = true;
}

ZVTSilentAddresses::Attempt::~Attempt() {
    const std::lock_guard lock(d_addresses.d_mutex);
    if (outcome == Outcome::silent) {
        d_addresses.noteSilence(d_key, d_addresses.d_now() - d_start);
        return;
    }
    const auto found = d_addresses.d_entries.find(d_key);
    if (found == d_addresses.d_entries.end())
        return;
    if (outcome == Outcome::answered)
        d_addresses.d_entries.erase(found);
    else
        found->second.isTried = false;
}

// Without memory the address is merely asked again.
void ZVTSilentAddresses::noteSilence(const ZVTString& key, Clock::duration length) {
    constexpr std::size_t most = 256;
    if (d_entries.size() >= most && !d_entries.contains(key))
        d_entries.erase(std::ranges::min_element(d_entries, {}, [](const auto& each) { return each.second.end; }));
    try {
        d_entries.insert_or_assign(key, Entry{d_now() + length});
    } catch (const std::bad_alloc&) {
    }
}
