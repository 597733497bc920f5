#pragma once

#include <optional>

#include "certificate/list.h"
#include "state/validation.h"

// Verdicts that are reached at one time or on one thread, and used at another. Only the library's own verdict on the chain itself is cached, never
// one that a staple, the application's callback or a pass-through has influenced.

std::optional<ChainVerdict> findCachedVerdict(const SSLHandle& engine, ZVTASNCBuffer chain);
struct FoundVerdict {
    ChainVerdict verdict;
    bool wasCached;
};
// Returns the cached verdict. If there is none, judges on this thread, and caches the result for as long as it is valid. Refuses an empty chain.
FoundVerdict findOrReachVerdict(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance);
// Puts the connection into the same state as if it had judged the chain itself. Returns the verdict's code.
[[nodiscard]] int adoptVerdict(SSLHandle& engine, const ChainVerdict& verdict, const SSLCertificateList& chain);

// Judges a chain for a thread that holds the connection's lock, or uses the cached verdict. Returns the verdict's code.
[[nodiscard]] int judgeThroughCache(SSLHandle& engine, const SSLCertificateList& chain);
