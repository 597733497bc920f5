// The security context as a whole: the order in which it is built, and how it ends.

#include "state/context.h"

#include "cms/base/library.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "context/steps.h"
#include "state/environment/chains.h"
#include "state/environment/keys.h"
#include "state/environment/sessions.h"
#include "state/frame.h"
#include "state/validation.h"
#include "validation/pool.h"

namespace {

// Builds what validation in the background needs. The result stays empty if there is no verdict
// cache, if the application does not use validation events, or if the environment is closing.
// Otherwise there is a queue, and worker threads only if the service is enabled.
ZVTContext::ChainChecks makeChainChecks(const ZVTContext& context) {
    const EnvironmentHandle& environment = *context.environment;
    ZVTContext::ChainChecks checks;
    if (!context.valStatusCache || !environment.connectionSettings.useValidationEvents || environment.closing) {
        if (environment.chains->validationServiceEnable)
            traceMessage("No validation service: it needs the validation events and a cache for verdicts");
        return checks;
    }
    checks.queue = std::make_shared<ZVTValQueue>();
    if (environment.chains->validationServiceEnable)
        checks.workers = std::make_shared<zvtThreadPool>(checks.queue, environment.chains->validationServiceMaxThreads,
                                                         context.ocspClient != nullptr || context.listSource != nullptr);
    return checks;
}

}  // namespace

// The order of the steps matters. chainChecks only stores the function here; it runs at the end,
// because makeChainChecks looks at valStatusCache, ocspClient and listSource, which must be final
// by then. The key store and the token are walked before makeValidators, which takes over the
// collected material, and the keys are given valManager only after that.
ZVTContext::ZVTContext(EnvironmentHandle& owner) : environment(&owner), chainChecks([this] { return makeChainChecks(*this); }) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::ZVTContext(ctor)");
    attachAccelerators(*this);
    connectToken(*this);
    attachDefaultProvider(*this);
    makeSessionCaches(*this);
    makeListSource(*this);

    TrustMaterial material;
    // Null if the settings name neither key data nor a file but mscapiEnable or mscngEnable is
    // set; the material is then still empty when walkToken gets it. The store is destroyed right
    // after walkDB, so the material must not point into it.
    if (const std::unique_ptr<ZVTDataStore> store = openKeyStore(owner))
        material = walkDB(*this, *store);
    walkToken(*this, material);
    makeOcspClient(*this);
    makeValidators(*this, std::move(material));
    for (const std::unique_ptr<ZVTKeyRecord>& key : keyVector) {
        key->init_dataStore(valManager.get(), &algorithmFactory);
        if (!key->isTakenByProvider())
            traceMessage([&](std::ostream& out) { out << "The FIPS provider does not sign with the key \"" << key->label << '"'; },
                         ZVTTraceMask::failure);
    }
    // A size of 0 means no cache, and without one makeChainChecks creates neither queue nor
    // workers.
    if (owner.chains->validationStatusCacheSize != 0)
        valStatusCache = std::make_shared<ZVTValStatusCache>(static_cast<std::uint32_t>(owner.chains->validationStatusCacheSize), &algorithmFactory);
    chainChecks.get();  // if the workers cannot start, the environment must not be initialised
}

ZVTContext::~ZVTContext() = default;

// Running calls may still use everything here, so nothing is destroyed until the last of them releases the context.
void ZVTContext::close() {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::~ZVTContext(dtor)");
    // find is used instead of get, because checks that do not exist need not be built just to be
    // stopped.
    if (ChainChecks* const checks = chainChecks.find()) {
        // The queue is closed before the workers are stopped, so that no new work reaches them in
        // the meantime.
        if (checks->queue)
            checks->queue->close();
        if (!ZVTPresence::isProcessEnding())  // see SecureSocHandle::askToLeave
            checks->questions.request_stop();
        if (checks->workers)
            checks->workers->stopAll();
    }
    if (hasLibcryptoGone())  // the list below fetches each digest from libcrypto
        return;
    traceMessage(
        [&](std::ostream& out) {
            out << "getLastImplHandlerMap\n";
            for (const auto& [algorithm, provider] : algorithmFactory.getLastImplHandlerMap())
                out << algorithm << "   " << provider << '\n';
        },
        ZVTTraceMask::failure);
}

// A ZVTException from the test counts as a failure: it is traced, and then handled just like a
// result of false. The caller sees ZVTError::cryptoFailed in both cases.
void ZVTContext::selftestKRY() {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::selftestKRY");
    bool passed = false;
    try {
        passed = ZVTKRYUtility::selftestKRY(algorithmFactory);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    if (passed)
        return;
    reportUnexpected();
    traceMessage("selftestKRY failed", ZVTTraceMask::failure);
    throwError<ZVTKRYException>(ZVTError::cryptoFailed, "selftestKRY failed");
}

void makeSessionCaches(ZVTContext& context) {
    const SessionSettings& sessions = *context.environment->sessions;
    // A copy, so the environment's settings keep their null context when it is replaced below.
    SidCacheCallbackRecordEx callbacks = sessions.sidCacheCallbacksEx;
    if (callbacks.sidCacheContext == nullptr)
        callbacks.sidCacheContext = context.environment;
    // The settings must not be negative by now: the cast would turn -1 into 4294967295.
    const auto number = [](std::int32_t setting) { return static_cast<std::uint32_t>(setting); };
    context.sidCacheManager =
        std::make_unique<ZVTSIDCacheManager>(number(sessions.sslv2SessionTimeout), number(sessions.sslv3SessionTimeout),
                                             number(sessions.sslv2SidCacheSize), number(sessions.sslv3SidCacheSize), number(sessions.sidCacheBuckets),
                                             sessions.sidCacheCallbacks, callbacks, context.environment->keys->keyringPassword);
}
