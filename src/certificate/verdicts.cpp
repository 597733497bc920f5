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

// Null when the check ahead is not a matter of the chain alone.
ZVTValStatusCache* getUsableCache(const SSLHandle& handle) {
    const SecureSocHandle& connection = *handle.connection;
    const bool othersHaveAPart = handle.clientAuthPassThrough ||
                                 connection.environment->chains->certValidationCallback.validateCertificate != nullptr ||
                                 !connection.d_valManagerPtr || connection.d_valManagerPtr->hasStaples();
    return othersHaveAPart ? nullptr : handle.context->valStatusCache.get();
}

// What went wrong on this side may go right the next time.
bool isOwnFailure(const ChainVerdict& verdict) {
    using namespace ZVTError;
    return verdict.code == Code::noMemory || (verdict.code != 0 && verdict.reason == 0) || verdict.reason == Chain::unknownError ||
           verdict.reason == Chain::cryptoFailed || verdict.reason == Chain::failed;
}

// For how many seconds the verdict may be used again: not beyond the first certificate, OCSP answer or list that ends.
std::int64_t cms_getCertAge(const SecureSocHandle& connection) {
    const ZVTVerdictLife& life = connection.d_valManagerPtr->getVerdictLife();
    if (!life.isAboutTheChain)
        return 0;
    return std::min<std::int64_t>(life.until - ZVTVariantTime::now().getSeconds(),
                                  connection.environment->chains->validationStatusCacheEntryLifetime);
}

ChainVerdict reachVerdict(SSLHandle& handle, const SSLCertificateList& chain, ZVTAllowance& allowance) {
    SecureSocHandle& connection = *handle.connection;
    ChainVerdict verdict;
    if (chain.empty()) {
        verdict.code = Code::noCertificate;
        verdict.reason = ZVTError::Chain::invalidChain;
        return verdict;
    }
    ZVTValStatusCache* const cache = getUsableCache(handle);
    const std::size_t logged = connection.validationLog.size();
    verdict.code = judgePeerChain(handle, chain, allowance);
    verdict.reason = connection.lastValidationError;
    verdict.stepUpApproved = handle.stepUpApproved;
    if (connection.validationLog.size() <= logged)  // another thread may have emptied it meanwhile
        return verdict;                             // no validator has spoken
    verdict.logEntry = connection.validationLog.back();
    verdict.findings = std::make_shared<const ZVTKeptValidation>(connection.d_valManagerPtr->keep());
    if (cache != nullptr && !isOwnFailure(verdict))
        cache->cacheValidationStatus(verdict, chain.getChain(), handle.isServer, cms_getCertAge(connection));
    return verdict;
}

}  // namespace

std::optional<ChainVerdict> findCachedVerdict(const SSLHandle& handle, ZVTASNCBuffer chain) {
    ZVTValStatusCache* const cache = getUsableCache(handle);
    return cache != nullptr ? cache->getValidationStatus(chain, handle.isServer) : std::nullopt;
}

FoundVerdict findOrReachVerdict(SSLHandle& handle, const SSLCertificateList& chain, ZVTAllowance& allowance) {
    if (std::optional<ChainVerdict> known = findCachedVerdict(handle, chain.getChain()))
        return {std::move(*known), true};
    return {reachVerdict(handle, chain, allowance), false};
}

int adoptVerdict(SSLHandle& handle, const ChainVerdict& verdict, const SSLCertificateList& chain) {
    SecureSocHandle& connection = *handle.connection;
    if (verdict.findings) {
        connection.d_valManagerPtr->adopt(*verdict.findings, chain.getCertificate(0), getHelpers(chain));
        if (connection.validationLog.empty() || connection.validationLog.back() != verdict.logEntry)
            connection.validationLog.push_back(verdict.logEntry);
    }
    connection.lastValidationError = verdict.reason;
    handle.stepUpApproved = verdict.stepUpApproved;
    return verdict.code;
}

int judgeThroughCache(SSLHandle& handle, const SSLCertificateList& chain) {
    if (getUsableCache(handle) == nullptr || chain.empty())
        return judgePeerChain(handle, chain);
    LockedAllowance allowance(*handle.connection);
    const FoundVerdict found = findOrReachVerdict(handle, chain, allowance);
    return found.wasCached ? adoptVerdict(handle, found.verdict, chain) : found.verdict.code;
}
