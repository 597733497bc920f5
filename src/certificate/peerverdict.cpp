// How a peer's chain is judged after its Certificate message has arrived. The first case that applies decides:
//
//   the application judges alone
//   a stapled OCSP answer is to come, before TLS 1.3    -> accepted for now, judged with the answer or at the Finished
//   the application has the last word, or the chain is truncated  -> judged here
//   all peers pass unchecked                            -> accepted
//   validation events                                   -> judged elsewhere, in several calls, see below
//   a verdict in the status cache
//   judged here

#include <utility>

#include "certificate/allowance.h"
#include "certificate/peerchain.h"
#include "certificate/verdicts.h"
#include "cms/base/trace.h"
#include "cms/trust/constraints.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/registry.h"
#include "state/states.h"
#include "state/validation.h"

namespace {

int judgeAsConfigured(SSLHandle& engine, const SSLCertificateList& chain) {
    if (engine.connection->environment->chains->truncatePeerCertChain)
        return cms_validateCertChain(engine, SSLCertificateTruncator(chain).get());
    return judgePeerChain(engine, chain);
}

bool isJudgedByApplication(const SSLHandle& engine) {
    const CertValidationCallbackRecord& callback = engine.connection->environment->chains->certValidationCallback;
    return callback.validateCertificate != nullptr && callback.validationMode == ZVT_VALIDATION_BY_APPLICATION;
}

ZVTASNCertificateContainer findJudgedPath(const SSLHandle& engine, const SSLCertificateList& chain) {
    return engine.clientAuthPassThrough || isJudgedByApplication(engine) ? ZVTASNCertificateContainer() : findPeerPath(engine, chain);
}

// ---- Validation events ----
//
//   first call:     the chain goes into the queue                     -> want-validate
//   wantValidate:   a verdict is there, or is reached on this thread  -> want-handshake
//                   another thread is checking it                     -> want-validate
//   wantHandshake:  go on
//
// A refused chain ends the handshake at once. A verdict applies only to the request for which it was reached.
class AwaitedVerdict {
public:
    AwaitedVerdict(SSLHandle& engine, const SSLCertificateList& chain, PeerChainRules rules)
        : d_engine(engine),
          d_connection(*engine.connection),
          d_queue(engine.context->chainChecks.get().queue.get()),
          d_chain(chain),
          d_rules(rules) {}

    int get() {
        const std::shared_ptr<AwaitedChain> request = d_connection.awaitedChain;
        if (!request || request->chain != d_chain.getChain())
            return begin();
        if (!request->verdict)
            return judgeHere(*request);
        if (request->verdict->code == 0 && !request->isAnnounced)
            announce<ZVTSSLIOWantHandshakeEventException>(*request);
        return end(*request->verdict);
    }

private:
    SSLHandle& d_engine;
    SecureSocHandle& d_connection;
    ZVTValQueue* d_queue;
    const SSLCertificateList& d_chain;
    PeerChainRules d_rules;

    // Even a chain that is known to be good is queued, because the application may be waiting for ZVT_VALIDATION_DONE_CALLBACK.
    int begin() {
        std::optional<ChainVerdict> known = findCachedVerdict(d_engine, d_chain.getChain());
        if (known && known->code != 0)
            return end(*known);
        withdraw();
        auto request = std::make_shared<AwaitedChain>();
        request->chain = d_chain.getChain();
        if (!known && d_queue != nullptr)  // another thread may judge the chain, with these copies
            request->validators = std::make_shared<const ZVTVALManager>(*d_connection.d_valManagerPtr);
        request->verdict = std::move(known);
        if (d_queue != nullptr)
            d_queue->push({HandleRegistry::instance().connection(&d_connection), request});
        d_connection.awaitedChain = std::move(request);
        wait();
    }

    int judgeHere(AwaitedChain& request) {
        if (request.process != zvt_getProcessMark())
            return begin();
        if (d_queue != nullptr && (d_engine.context->chainChecks.get().workers || d_queue->pop(&d_connection).isEmpty()))
            wait();
        LockedAllowance allowance(d_connection);
        FoundVerdict found = findOrReachVerdict(d_engine, d_chain, allowance);
        request.verdict = std::move(found.verdict);
        if (request.verdict->code != 0)
            return end(*request.verdict);
        if (d_queue != nullptr && !found.wasCached && d_rules == PeerChainRules::beforeTLS13)
            announce<ZVTSSLIOWantValidateEventException>(request);  // applications of these versions get this event once more
        announce<ZVTSSLIOWantHandshakeEventException>(request);
    }

    [[noreturn]] void wait() {
        d_connection.state = ConnectionState::wantValidate;
        throw ZVTSSLIOWantValidateEventException();
    }

    template <class Event>
    [[noreturn]] void announce(AwaitedChain& request) {
        request.isAnnounced = true;
        d_connection.state = ConnectionState::wantHandshake;
        throw Event();
    }

    int end(const ChainVerdict& verdict) {
        if (verdict.code == 0 && d_engine.provenPeer)  // a read may continue a first handshake, but only a handshake call ends it
            d_connection.state = ConnectionState::running;
        withdraw();
        return adoptVerdict(d_engine, verdict, d_chain);
    }

    void withdraw() {
        if (std::exchange(d_connection.awaitedChain, nullptr) && d_queue != nullptr)
            d_queue->pop(&d_connection);
    }
};

}  // namespace

int settlePassThrough(SSLHandle& engine) {
    const ChainSettings& chains = *engine.connection->environment->chains;
    const bool asksForChain = !engine.isServer || engine.connection->settings.sessionType != ZVT_SERVER_SESSION;
    const bool isUnread = engine.isServer ? chains.clientAuthType == ZVT_CLIENT_AUTH_PASSTHRU : chains.serverAuthType == ZVT_SERVER_AUTH_PASSTHRU;
    engine.clientAuthPassThrough = asksForChain && isUnread;
    const bool wantsVerdict = chains.certValidationCallback.validateCertificate != nullptr && !isJudgedByApplication(engine);
    return engine.clientAuthPassThrough && wantsVerdict ? Code::conflictingValidation : 0;
}

int validatePeerChain(SSLHandle& engine, const SSLCertificateList& chain, PeerChainRules rules) {
    const EnvironmentHandle& environment = *engine.connection->environment;
    if (isJudgedByApplication(engine)) {
        return exceptionFrame("validatePeerChain", [&] { return askApplicationAboutChain(engine, chain.getChain(), ZVT_VALIDATION_BY_APPLICATION); });
    }
    if (rules == PeerChainRules::beforeTLS13 && (engine.statusRequestAcknowledged || engine.statusRequestV2Acknowledged))
        return 0;
    if (environment.chains->certValidationCallback.validateCertificate != nullptr || environment.chains->truncatePeerCertChain)
        return judgeAsConfigured(engine, chain);
    if (engine.clientAuthPassThrough)
        return 0;  // the chain has not been checked, so no result may be stored for it
    const bool canBeTakenUp = rules != PeerChainRules::SSLV2 && rules != PeerChainRules::afterHandshake;
    if (engine.connection->settings.useValidationEvents && canBeTakenUp)
        return AwaitedVerdict(engine, chain, rules).get();
    return judgeThroughCache(engine, chain);
}

int validateKeptPeerChain(SSLHandle& engine) {
    if (isJudgedByApplication(engine))
        return 0;  // the application judged the chain when it arrived
    return exceptionFrame("validateKeptPeerChain", [&] { return judgeAsConfigured(engine, SSLCertificateList(engine.peerCertificateChain)); });
}

SSLCertificateList completePeerChain(const SSLHandle& engine, const SSLCertificateList& chain) {
    ZVTASNCertificateContainer omitted = findJudgedPath(engine, chain);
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

ZVTBuffer findHostConstraints(const SSLHandle& engine, const SSLCertificateList& chain) {
    return getHostConstraints(findJudgedPath(engine, chain));
}
