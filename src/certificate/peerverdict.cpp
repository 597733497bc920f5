// How a verdict on a peer's chain is reached when its Certificate message has come. The first that applies decides:
//
//   the application judges alone
//   a stapled OCSP answer is to come, before TLS 1.3    -> accepted for now, judged with the answer or at the Finished
//   the application has the last word, or the chain is truncated  -> judged here
//   validation events                                   -> judged elsewhere, in several calls, see below
//   a verdict in the status cache
//   judged here

#include <utility>

#include "certificate/peerchain.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "cms/trust/constraints.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/registry.h"
#include "state/states.h"
#include "state/validation.h"

namespace {

constexpr int unknown = -1;  // answer of the status cache

int judgeAsConfigured(SSLHandle& handle, const SSLCertificateList& chain) {
    if (handle.connection->environment->truncatePeerCertChain)
        return cms_validateCertChain(handle, SSLCertificateTruncator(chain).get());
    return judgePeerChain(handle, chain);
}

bool isJudgedByApplication(const SSLHandle& handle) {
    const CertValidationCallbackRecord& callback = handle.connection->environment->certValidationCallback;
    return callback.validateCertificate != nullptr && callback.validationMode == ZVT_VALIDATION_BY_APPLICATION;
}

ZVTASNCertificateContainer findJudgedPath(const SSLHandle& handle, const SSLCertificateList& chain) {
    return handle.clientAuthPassThrough || isJudgedByApplication(handle) ? ZVTASNCertificateContainer() : findPeerPath(handle, chain);
}

int judgeThroughCache(SSLHandle& handle, const SSLCertificateList& chain) {
    const std::shared_ptr<ZVTValStatusCache> cache = handle.context->valStatusCache;
    if (!cache)
        return judgePeerChain(handle, chain);
    int verdict = cache->getValidationStatus(chain.getChain());
    if (verdict == unknown) {
        verdict = judgePeerChain(handle, chain);
        cache->cacheValidationStatus(verdict, chain.getChain(), handle.connection->validationMaxAge);
    }
    return verdict;
}

// ---- Validation events ----
//
//   first call:  the chain goes into the queue                    -> want-validate,  state 5
//   state 5:     a verdict is there, or is reached on this thread  -> want-handshake, state 6
//                none yet                                         -> want-validate,  state 5
//   state 6:     go on
//
// Whatever refuses the chain ends the handshake at once. A verdict counts for the very chain it was reached on.
class AwaitedVerdict {
public:
    AwaitedVerdict(SSLHandle& handle, const SSLCertificateList& chain, PeerChainRules rules)
        : d_handle(handle),
          d_connection(*handle.connection),
          d_queue(handle.context->valQueue),
          d_cache(handle.context->valStatusCache),
          d_chain(chain),
          d_digest(ZVTKRYUtility::digestData_SHA256(chain.getChain())),
          d_rules(rules) {}

    int get() {
        if (d_connection.state == ConnectionState::wantHandshake && isOwnVerdict()) {
            d_connection.state = ConnectionState::running;
            forgetVerdict();
            return 0;
        }
        return d_connection.state == ConnectionState::wantValidate ? continueWaiting() : begin();
    }

private:
    SSLHandle& d_handle;
    SecureSocHandle& d_connection;
    std::shared_ptr<ZVTValQueue> d_queue;
    std::shared_ptr<ZVTValStatusCache> d_cache;
    const SSLCertificateList& d_chain;
    ZVTBuffer d_digest;
    PeerChainRules d_rules;

    bool canQueue() const { return d_queue && d_cache; }
    bool hasService() const { return d_connection.environment->validationServiceEnable && d_handle.context->threadPool; }
    bool isOwnVerdict() const { return ZVTASNCBuffer(d_connection.validationResultChain) == ZVTASNCBuffer(d_digest); }
    void forgetVerdict() {
        d_connection.validationResultReady = false;
        d_connection.validationResultChain.clear();
    }
    void enqueue() {
        if (std::shared_ptr<SecureSocHandle> self = HandleRegistry::instance().connection(&d_connection))
            d_queue->push({std::move(self), d_chain.getChain()});
    }

    [[noreturn]] void wantValidation() {
        d_connection.state = ConnectionState::wantValidate;
        throw ZVTSSLIOWantValidateEventException();
    }
    void finish() {
        d_connection.state = ConnectionState::wantHandshake;
        d_connection.validationResultReady = false;
        d_connection.validationResultChain = d_digest;
    }
    int settle(int verdict) {
        if (d_queue)
            d_queue->pop(&d_connection);  // a request that is left would keep the connection alive
        if (verdict != 0)
            return verdict;
        finish();
        throw ZVTSSLIOWantHandshakeEventException();
    }

    int begin() {
        forgetVerdict();
        if (canQueue()) {
            const int known = d_cache->getValidationStatus(d_chain.getChain());
            if (known != unknown && known != 0)
                return known;
            if (known == unknown)
                enqueue();
        }
        wantValidation();
    }

    int continueWaiting() {
        if (!canQueue())
            return settle(judgePeerChain(d_handle, d_chain));
        if (d_connection.validationResultReady && isOwnVerdict()) {
            const int verdict = toCode(d_connection.lastValidationError);
            d_cache->cacheValidationStatus(verdict, d_chain.getChain(), d_connection.validationMaxAge);
            return settle(verdict);
        }
        if (const int known = d_cache->getValidationStatus(d_chain.getChain()); known != unknown)
            return settle(known);
        if (hasService())
            wantValidation();
        if (d_queue->pop(&d_connection).isEmpty()) {
            // Another thread has taken the request. Should its verdict be lost, the next call finds this one.
            enqueue();
            wantValidation();
        }
        return judgeRequest();
    }

    int judgeRequest() {
        const int verdict = judgePeerChain(d_handle, d_chain);
        d_cache->cacheValidationStatus(verdict, d_chain.getChain(), d_connection.validationMaxAge);
        if (verdict != 0 || d_rules == PeerChainRules::TLS13)
            return settle(verdict);
        finish();
        throw ZVTSSLIOWantValidateEventException();  // before TLS 1.3, applications are told so once more
    }

    // The validator's own number, as the application sees it, becomes the code that a check on this thread answers.
    static int toCode(int status) {
        constexpr int firstNumber = 575000;
        return status < firstNumber ? status : cms_exceptionToError(ZVTVALException(__FILE__, __LINE__, status, {}));
    }
};

}  // namespace

int validatePeerChain(SSLHandle& handle, const SSLCertificateList& chain, PeerChainRules rules) {
    const EnvironmentHandle& environment = *handle.connection->environment;
    if (isJudgedByApplication(handle)) {
        return exceptionFrame("validatePeerChain", [&] { return askApplicationAboutChain(handle, chain.getChain(), ZVT_VALIDATION_BY_APPLICATION); });
    }
    if (rules == PeerChainRules::beforeTLS13 && (handle.statusRequestAcknowledged || handle.statusRequestV2Acknowledged))
        return 0;
    if (environment.certValidationCallback.validateCertificate != nullptr || environment.truncatePeerCertChain)
        return judgeAsConfigured(handle, chain);
    if (handle.clientAuthPassThrough)
        return 0;  // nobody has looked at the chain, so nothing may be remembered of it
    if (handle.connection->settings.useValidationEvents)
        return AwaitedVerdict(handle, chain, rules).get();
    return judgeThroughCache(handle, chain);
}

int validateKeptPeerChain(SSLHandle& handle) {
    if (isJudgedByApplication(handle))
        return 0;  // it has done so when the Certificate message came
    return exceptionFrame("validateKeptPeerChain", [&] { return judgeAsConfigured(handle, SSLCertificateList(handle.peerCertificateChain)); });
}

SSLCertificateList completePeerChain(const SSLHandle& handle, const SSLCertificateList& chain) {
    ZVTASNCertificateContainer omitted = findJudgedPath(handle, chain);
    if (!omitted.empty())
        omitted.pop_back();
    for (unsigned i = 0; i < chain.count(); ++i)
        std::erase(omitted, chain.getCertificate(i));
    if (omitted.empty())
        return chain;
    ZVTBuffer all = chain.getChain();
    all.append(encodeBuiltPath(omitted));
    return all;
}

ZVTBuffer findHostConstraints(const SSLHandle& handle, const SSLCertificateList& chain) {
    return getHostConstraints(findJudgedPath(handle, chain));
}
