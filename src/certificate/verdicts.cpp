/*
 * Judges a peer's certificate chain, or reuses a verdict from the context's cache. On a miss, the
 * chain is judged and the outcome is collected from the connection and engine into a ChainVerdict;
 * on a hit, adoptVerdict writes such a verdict back into them. Both directions must cover the same
 * state: validation log, last validation error, step-up flag and the validator's findings.
 */
#include "certificate/verdicts.h"

#include <algorithm>

#include "certificate/allowance.h"
#include "certificate/peerchain.h"
#include "cms/base/errors.h"
#include "codec/codes.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/handle.h"

namespace {

// Null without a cache, or if the coming check depends on more than the chain.
ZVTValStatusCache* getUsableCache(const SSLHandle& engine) {
    const SecureSocHandle& connection = *engine.connection;
    // The null test of d_valManagerPtr must stay ahead of hasStaples(), which dereferences it.
    const bool othersHaveAPart = engine.clientAuthPassThrough ||
                                 connection.environment->chains->certValidationCallback.validateCertificate != nullptr ||
                                 !connection.d_valManagerPtr || connection.d_valManagerPtr->hasStaples();
    return othersHaveAPart ? nullptr : engine.context->valStatusCache.get();
}

// A failure on this side says nothing about the chain, so it must not be cached.
bool isOwnFailure(const ChainVerdict& verdict) {
    using namespace ZVTError;
    // Reason 0 counts as a failure only together with a nonzero code, so a verdict with code 0 and
    // reason 0 can still be cached.
    return verdict.code == Code::noMemory || (verdict.code != 0 && verdict.reason == 0) || verdict.reason == Chain::unknownError ||
           verdict.reason == Chain::cryptoFailed || verdict.reason == Chain::failed;
}

// The number of seconds for which the verdict may be reused: until the first certificate, OCSP answer or list expires, but no longer than the setting
// allows.
std::int64_t cms_getCertAge(const SecureSocHandle& connection) {
    const ZVTVerdictLife& life = connection.d_valManagerPtr->getVerdictLife();
    if (!life.isAboutTheChain)
        return 0;
    // With a limit of 3600, an expiry 300 seconds ahead gives 300, and one 7200 seconds ahead
    // gives 3600. An expiry in the past gives a negative number.
    return std::min<std::int64_t>(life.until - ZVTVariantTime::now().getSeconds(),
                                  connection.environment->chains->validationStatusCacheEntryLifetime);
}

ChainVerdict reachVerdict(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance) {
    SecureSocHandle& connection = *engine.connection;
    ChainVerdict verdict;
    if (chain.empty()) {
        verdict.code = Code::noCertificate;
        verdict.reason = ZVTError::Chain::invalidChain;
        return verdict;
    }
    ZVTValStatusCache* const cache = getUsableCache(engine);
    const std::size_t logged = connection.validationLog.size();
    verdict.code = judgePeerChain(engine, chain, allowance);
    verdict.reason = connection.lastValidationError;
    verdict.stepUpApproved = engine.stepUpApproved;
    // If the log held two entries before and holds three now, the last one belongs to this chain.
    // Without growth, the verdict goes back without findings and is not cached.
    if (connection.validationLog.size() <= logged)  // no validator was involved, or another thread has emptied the log meanwhile
        return verdict;
    verdict.logEntry = connection.validationLog.back();
    verdict.findings = std::make_shared<const ZVTKeptValidation>(connection.d_valManagerPtr->keep());
    if (cache != nullptr && !isOwnFailure(verdict))
        cache->cacheValidationStatus(verdict, chain.getChain(), engine.isServer, cms_getCertAge(connection));
    return verdict;
}

}  // namespace

std::optional<ChainVerdict> findCachedVerdict(const SSLHandle& engine, ZVTASNCBuffer chain) {
    ZVTValStatusCache* const cache = getUsableCache(engine);
    return cache != nullptr ? cache->getValidationStatus(chain, engine.isServer) : std::nullopt;
}

FoundVerdict findOrReachVerdict(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance) {
    // A hit leaves the connection untouched, so the caller has to pass the verdict to
    // adoptVerdict. After a miss, judging has already updated the connection.
    if (std::optional<ChainVerdict> known = findCachedVerdict(engine, chain.getChain()))
        return {std::move(*known), true};
    return {reachVerdict(engine, chain, allowance), false};
}

int adoptVerdict(SSLHandle& engine, const ChainVerdict& verdict, const SSLCertificateList& chain) {
    SecureSocHandle& connection = *engine.connection;
    if (verdict.findings) {
        connection.d_valManagerPtr->adopt(*verdict.findings, chain.getCertificate(0), getHelpers(chain));
        // Adopting the same verdict twice in a row adds only one log entry.
        if (connection.validationLog.empty() || connection.validationLog.back() != verdict.logEntry)
            connection.validationLog.push_back(verdict.logEntry);
    }
    connection.lastValidationError = verdict.reason;
    engine.stepUpApproved = verdict.stepUpApproved;
    return verdict.code;
}

int judgeThroughCache(SSLHandle& engine, const SSLCertificateList& chain) {
    // An empty chain must go to judgePeerChain directly, because reachVerdict would refuse it
    // without recording the reason in the connection.
    if (getUsableCache(engine) == nullptr || chain.empty())
        return judgePeerChain(engine, chain);
    LockedAllowance allowance(*engine.connection);
    const FoundVerdict found = findOrReachVerdict(engine, chain, allowance);
    return found.wasCached ? adoptVerdict(engine, found.verdict, chain) : found.verdict.code;
}
