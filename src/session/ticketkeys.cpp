/*
 * Creates, rotates and retires the keys that seal session tickets, and counts the nonces of TLS
 * 1.3 tickets. Nothing runs in the background: sealing, opening and installing compare the stored
 * times with the steady clock and do the work that is due. The current key seals until `keyExpiry`
 * and opens tickets for two lifetimes more; a rotation keeps it as the previous key. dropExpired
 * takes `keyLock` again while forOpening or install holds it, so the mutex has to be recursive.
 */
#include "session/ticketkeys.h"

#include "cms/base/clock.h"
#include "cms/base/memory.h"
#include "cms/base/process.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"

namespace {

ZVTBuffer ofRightLength(const ZVTBuffer& key) {
    return key.getLength() == TicketKeys::keySize ? key : ZVTBuffer();
}

// A `keyExpiry` of 0 means that no key has been created or set yet. With a lifetime of 300 and an
// expiry at 1300, this becomes true after 1900.
bool isLongExpired(const TicketKeys& keys) {
    return keys.keyExpiry != 0 && keys.keyExpiry + 2 * std::int64_t{keys.keyLifetime} < ZVTClock::getSteadyTime();
}

// An application that sets the same key again renews its time. That must not prolong the life of the previous key, so the previous one ends when the
// new one would have ended without renewal.
bool isPreviousLongExpired(const TicketKeys& keys) {
    // After a rotation at 1000 with a lifetime of 300, the previous key ends after 1900, even if a
    // renewal at 1200 has moved `keyExpiry` to 1500.
    return keys.replacedAt + 3 * std::int64_t{keys.keyLifetime} < ZVTClock::getSteadyTime();
}

// The previous key opens tickets for some time after a rotation. So a key whose tickets are already refused must not become the previous one.
void rotate(TicketKeys& keys, const ZVTBuffer& next) {
    // Must come first: isLongExpired needs the old key's `keyExpiry`, which is overwritten below.
    keys.previousKey = isLongExpired(keys) ? ZVTBuffer() : keys.key;
    keys.previousKey.setSensitiveData();
    keys.key = next;
    keys.key.setSensitiveData();
    keys.replacedAt = ZVTClock::getSteadyTime();
    keys.keyExpiry = keys.replacedAt + keys.keyLifetime;
}

}  // namespace

ZVTBuffer ssl_GenerateTicketKeyName(const ZVTKRYAlgorithmFactory* factory) {
    return ZVTKRYUtility::generateRandomData(16, factory);
}

ZVTBuffer ssl_GenerateTicketKey(const ZVTKRYAlgorithmFactory* factory) {
    ZVTBuffer key = ZVTKRYUtility::generateRandomData(TicketKeys::keySize, factory);
    key.setSensitiveData();
    return key;
}

ZVTKRYKey TicketKeys::Keys::cipherKey(const ZVTBuffer& key) {
    return {ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, ZVTASNCBuffer(key).sub(0, 32)};
}

void TicketKeys::Keys::tracePreviousKey() {
    traceMessage("previoussessionticketKey");
}

TicketKeys::TicketKeys() {
    key.setSensitiveData();
    previousKey.setSensitiveData();
}

std::optional<TicketKeys::Keys> TicketKeys::forSealing(unsigned nameLength, const ZVTKRYAlgorithmFactory* factory) {
    std::scoped_lock guard(keyLock);
    const std::int64_t now = ZVTClock::getSteadyTime();
    if (keyName.empty())
        keyName = ZVTKRYUtility::generateRandomData(nameLength, factory);
    if (keyExpiry != 0 && keyExpiry < now) {
        rotate(*this, ssl_GenerateTicketKey(factory));
        if (keySetByApplication)
            return std::nullopt;
    } else if (key.getLength() != keySize) {
        // Reached when there is no key yet, and also when the application has set one of another
        // length: such a key never seals a ticket.
        key = ssl_GenerateTicketKey(factory);
        keyExpiry = now + keyLifetime;
    }
    return Keys{keyName, key, {}, keyLifetime, false};
}

TicketKeys::Keys TicketKeys::forOpening() {
    std::scoped_lock guard(keyLock);
    dropExpired();
    return {keyName, ofRightLength(key), ofRightLength(previousKey), keyLifetime, isLongExpired(*this)};
}

void TicketKeys::dropExpired() {
    std::scoped_lock guard(keyLock);
    if (isLongExpired(*this))
        discard(key, previousKey);
    else if (isPreviousLongExpired(*this))
        discard(previousKey);
}

std::int32_t TicketKeys::getLifetime() {
    std::scoped_lock guard(keyLock);
    return keyLifetime;
}

void TicketKeys::install(const ZVTBuffer& newKey) {
    std::scoped_lock guard(keyLock);
    dropExpired();
    if (!newKey.empty() && equalInConstantTime(newKey, key))
        keyExpiry = ZVTClock::getSteadyTime() + keyLifetime;  // without a rotation, so that the previous key still opens its tickets
    else
        rotate(*this, newKey);
    keySetByApplication = true;
}

zvtsslDissector_96Bits TicketKeys::nextNonce(const ZVTKRYAlgorithmFactory* factory) {
    std::scoped_lock guard(keyLock);
    if (const std::uint64_t process = zvt_getProcessMark(); nonceProcess != process) {
        zvtsslData random(ZVTKRYUtility::generateRandomData(12, factory));
        nonceCounter.decode(random);
        nonceProcess = process;
    } else {
        std::uint32_t high, middle, low;
        nonceCounter.get(high, middle, low);
        // Carries from word to word: if `low` is ffffffff, it becomes 0 and `middle` goes up by
        // one; `high` changes only when `middle` wraps to 0 as well.
        if (++low == 0 && ++middle == 0)
            ++high;
        nonceCounter.set(high, middle, low);
    }
    return nonceCounter;
}
