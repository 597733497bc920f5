/*
 * Keeps the verdicts of chain checks for a limited time, under a keyed digest instead of the chain
 * itself. Storing and looking up both go through getDigest, so they meet at the same entry only
 * for the same chain, the same role and the same cache object, whose random salt is part of the
 * key.
 */
#include <cstring>

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "state/validation.h"

namespace {
constexpr std::uint32_t hitsBeforeProtection = 2;
constexpr unsigned saltLength = 32;
constexpr unsigned longestPath = 48 * 1024;  // with it, a verdict and its texts stay below 64 KiB
}  // namespace

std::uint32_t ZVTValStatusCache::ZVTValStatusCacheEntry::Hash() const {
    std::uint32_t hash = 0;
    // The digest is an HMAC-SHA-256 value of 32 bytes, so its first four are spread evenly enough
    // to serve as the hash.
    std::memcpy(&hash, digest.getValue(), sizeof hash);
    return hash;
}

bool ZVTValStatusCache::ZVTValStatusCacheEntry::Valid() const {
    traceValidationService("Checking cache entry validity via max-age");
    return !keepingTime.isOver();
}

ZVTValStatusCache::ZVTValStatusCache(std::uint32_t capacity, const ZVTKRYAlgorithmFactory* factory)
    : d_store(capacity, hitsBeforeProtection), d_factory(factory), d_salt(ZVTKRYUtility::generateRandomData(saltLength, factory)) {}

ZVTBuffer ZVTValStatusCache::getDigest(ZVTASNCBuffer chain, bool peerIsClient) const {
    ZVTBuffer key = d_salt;
    key.append(static_cast<unsigned char>(peerIsClient));
    return ZVTKRYUtility::hmacData_SHA256(key, chain, d_factory);
}

std::optional<ChainVerdict> ZVTValStatusCache::getValidationStatus(ZVTASNCBuffer chain, bool peerIsClient) {
    // An entry with just a digest serves as the search key; on a hit, Find fills in the verdict.
    ZVTValStatusCacheEntry entry{getDigest(chain, peerIsClient)};
    const bool isKnown = d_store.Find(entry);
    traceValidationService(isKnown ? "Cache entry found for requested item" : "Entry not cached.");
    return isKnown ? std::optional(std::move(entry.verdict)) : std::nullopt;
}

void ZVTValStatusCache::cacheValidationStatus(const ChainVerdict& verdict, ZVTASNCBuffer chain, bool peerIsClient, std::int64_t maxAge) {
    if (maxAge <= 0 || chain.empty() || (verdict.findings && verdict.findings->path.getLength() > longestPath))
        return;
    // The time is absolute: stored at second 1000 with a maxAge of 300, the verdict lasts until
    // 1300.
    ZVTValStatusCacheEntry entry{getDigest(chain, peerIsClient), verdict, ZVTKeepingTime(ZVTClock::getDate() + maxAge)};
    // A verdict that is still valid stays as it is, so repeated handshakes cannot prolong its
    // time.
    if (d_store.Peek(entry))
        return;
    traceValidationService("Caching single entry with age ", maxAge);
    d_store.Insert(entry);
}
