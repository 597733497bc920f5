#pragma once

#include <optional>

#include "certificate/list.h"
#include "state/validation.h"

// Verdicts that are reached at one time or on one thread, and used at another. Only the library's own opinion of a chain as such is cached: not
// what a staple, the application's callback or a pass-through had a part in.

std::optional<ChainVerdict> findCachedVerdict(const SSLHandle& engine, ZVTASNCBuffer chain);
struct FoundVerdict {
    ChainVerdict verdict;
    bool wasCached;
};
// Unless the cache has a verdict, judges on this thread and caches that one for as long as it holds. An empty chain is refused.
FoundVerdict findOrReachVerdict(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance);
// The connection now looks as if it had judged the chain itself. Answers the verdict's code.
[[nodiscard]] int adoptVerdict(SSLHandle& engine, const ChainVerdict& verdict, const SSLCertificateList& chain);

[[nodiscard]] int judgeThroughCache(SSLHandle& engine, const SSLCertificateList& chain);
