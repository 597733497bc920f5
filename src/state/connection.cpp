#include "state/connection.h"

#include "cms/base/presence.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/handle.h"

SecureSocHandle::SecureSocHandle(std::shared_ptr<EnvironmentHandle> owner, std::shared_ptr<ZVTContext> securityContext)
    : environment(std::move(owner)),
      context(std::move(securityContext)),
      settings(environment->connectionSettings),
      d_valManagerPtr(context->valManager ? context->valManager->create() : nullptr) {
    if (environment->useSocMutex || context->chainChecks.get().workers)  // an application cannot serialise its calls with the workers
        lock = std::make_unique<ZVTSSLSOCMutex>();
    else
        lock = std::make_unique<ZVTSSLSOCMutexInert>();
    liveLock = lock.get();
}

// The engine has to go first: it points to keys and settings of this object.
SecureSocHandle::~SecureSocHandle() {
    setEngine(nullptr);
}

void SecureSocHandle::setEngine(std::shared_ptr<SSLHandle> engine) {
    forReading.engine = forWriting.engine = nullptr;
    if (sslHandle)
        lastEnding = *sslHandle;
    sslHandle = std::move(engine);
}

Ending& SecureSocHandle::getEnding() {
    return sslHandle ? *sslHandle : lastEnding;
}

void SecureSocHandle::askToLeave() noexcept {
    d_isToBeLeft = true;
    // A forked child shares the sockets of its parent's requests, and must not shut them down. And at the end of the process, the requesting threads
    // may have left their calls by a jump: their stop callbacks no longer exist.
    if (d_forkCount == zvt_getForkCount() && !ZVTPresence::isProcessEnding())
        leaving.request_stop();
}

void SecureSocHandle::initForValidation(const SecureSocHandle& source) {
    settings = environment->connectionSettings;
    leaving = source.leaving;
    certExpiryCallback = source.certExpiryCallback;
    certPendingExpiryCallback = source.certPendingExpiryCallback;
    certPendingExpiryDays = source.certPendingExpiryDays;
    sslHandle = SSLHandle::Create(source.sslHandle->enabledProtocols, this, source.sslHandle->isServer);
}
