#include "state/connection.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <span>

#include "api/connectioncalls.h"
#include "api/environmentcalls.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/protocolmanager.h"
#include "engine/resumable.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "state/frame.h"
#include "state/registry.h"
#include "state/states.h"
#include "state/validation.h"

namespace {

void traceSocHandleCount(int count) {
    traceMessage([&](std::ostream& out) { out << "Soc Handle Count: " << count; });
}

// How long to wait for the lock itself; no value: without limit. Even a close that does not wait for other threads waits for short calls such as
// getters.
std::optional<std::chrono::milliseconds> lockLimit(int closeLockTimeout) {
    constexpr int shortest = 100;
    if (closeLockTimeout == 0 || closeLockTimeout < -1)
        return std::nullopt;
    return std::chrono::milliseconds(std::max(closeLockTimeout, shortest));
}

int sendAtOnce(int fd, char* buffer, int length, void*) {
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_DONTWAIT | MSG_NOSIGNAL));
}

// Many servers send tickets after the handshake. If the application closes its socket with unread data, the system resets the connection, and the
// server may lose what was sent last. Only whole records are removed, because the application may go on using the socket.
void dropUnreadTickets(const SSLHandle& engine) {
    constexpr std::size_t headerLength = 5;
    constexpr std::uint8_t recordStart[] = {ContentType::applicationData, 3, 3};  // the type and the version of every encrypted record
    const int fd = engine.connection->fd;
    if (engine.recordHeaderPresent || engine.readBufOffset != 0)  // the socket continues in the middle of a record
        return;
    std::array<std::uint8_t, 16384> unread;
    const ssize_t count = recv(fd, unread.data(), unread.size(), MSG_PEEK | MSG_DONTWAIT);
    std::span<const std::uint8_t> rest(unread.data(), static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
    while (rest.size() >= headerLength && std::ranges::equal(rest.first(3), recordStart)) {
        const std::size_t length = headerLength + (std::size_t{rest[3]} << 8 | rest[4]);
        if (length > rest.size())
            break;
        rest = rest.subspan(length);
    }
    const auto whole = static_cast<std::size_t>(rest.data() - unread.data());
    if (whole != 0 && engine.knownSocket.isStill(fd))
        recv(fd, unread.data(), whole, MSG_DONTWAIT);
}

// Completes what the application has left undone in TLS 1.3. Calls none of its functions: their data may be gone.
void leavePeer(SecureSocHandle& connection) {
    SSLHandle* const engine = connection.sslHandle.get();
    const bool isInsideCall = connection.activeWriter.load() || connection.lock->isHeldTwice();
    if (engine == nullptr || isInsideCall || !isWritingItself(connection))
        return;
    if (isGoodbyeOwed(*engine)) {  // many programs read until the peer's closing alert, and then close without sending their own
        connection.settings.ioCallbacks.ioWrite = sendAtOnce;
        runEngine([&] { return engine->protocolManager->Close(); });
    } else if (engine->knownSocket.inode != 0 && !engine->isClosedByPeer()) {
        dropUnreadTickets(*engine);
    }
}

// Makes the connection unreachable for other calls. Returns a public code; unless it is 0, the connection stays as it is.
int shutOut(const std::shared_ptr<SecureSocHandle>& connection) {
    try {
        const int timeout = connection->environment->closeLockTimeout;
        ZVTSSLSOCLocker locker(connection.get(), lockLimit(timeout));
        if (!locker.wantCloseLock(timeout))
            throwError<ZVTSSLException>(ZVT_ERROR_TIMEOUT, "timeout on wantCloseLock");
        // A forked child that only closes what it has inherited must start no workers.
        if (const auto* const checks = connection->awaitedChain ? connection->context->chainChecks.find() : nullptr;
            checks != nullptr && checks->queue)
            checks->queue->pop(connection.get());
        HandleRegistry::instance().remove(connection.get());
        locker.invalidateHandle();
        if (connection->sslHandle)
            noteEndOfOffer(*connection->sslHandle);
        leavePeer(*connection);
        return ZVT_OK;
    } catch (const ZVTSSLException&) {
        return old2newerr(caughtToInternalCode());
    }
}

// Removes an unreachable connection from the environment's count. The last one closes the environment, if its close has been delayed.
void leaveEnvironment(std::shared_ptr<SecureSocHandle> connection) {
    const std::shared_ptr<EnvironmentHandle> environment = connection->environment;
    const int before = environment->openConnections.fetch_sub(1);
    traceSocHandleCount(before);
    if (environment->closeOption != CloseOption::delayed || before > 1) {
        environment->agedHandles.deleteAgedHandles();
        environment->agedHandles.push(std::move(connection));
        return;
    }
    connection.reset();  // it uses the environment's keys
    // Another connection may have been opened meanwhile. Read the state first: once it is closePending, no new connection can appear.
    if (environment->state == EnvironmentState::closePending && environment->openConnections == 0)
        closeEnvironmentNow(environment);
}

}  // namespace

int zvt_secure_soc_open(void* env, void** soc) {
    if (soc == nullptr)
        return ZVT_INVALID_HANDLE;
    return guardedCall("zvt_secure_soc_open", Failures::silent, [&]() -> int {
        *soc = nullptr;
        const auto environment = HandleRegistry::instance().environment(env);
        if (!environment)
            return ZVT_INVALID_HANDLE;
        if (environment->state != EnvironmentState::initialised)
            return ZVT_INVALID_STATE;

        auto connection = std::make_shared<SecureSocHandle>(environment, environment->securityContext);
        HandleRegistry::instance().add(connection);
        traceSocHandleCount(environment->openConnections.fetch_add(1));
        if (environment->state != EnvironmentState::initialised) {  // too late: the close has already checked for open connections
            HandleRegistry::instance().remove(connection.get());
            leaveEnvironment(std::move(connection));
            return ZVT_INVALID_STATE;
        }
        environment->agedHandles.deleteAgedHandles();
        environment->sessions->ticketKeys.dropExpired();
        connection->context->sidCacheManager->dropExpired();

        *soc = connection.get();
        traceHandle(*soc);
        traceHandle(env);
        return ZVT_OK;
    });
}

int zvt_secure_soc_close(void** soc) {
    return guardedCall("zvt_secure_soc_close", Failures::silent, [&]() -> int {
        std::shared_ptr<SecureSocHandle> connection = soc != nullptr ? HandleRegistry::instance().connection(*soc) : nullptr;
        if (!connection) {
            traceInvalidHandle(soc != nullptr ? *soc : nullptr);
            return ZVT_INVALID_HANDLE;
        }
        traceHandle(*soc);
        if (const int code = shutOut(connection); code != 0) {
            traceNewError(code, "main free error");
            return code;
        }
        *soc = nullptr;
        leaveEnvironment(std::move(connection));
        return ZVT_OK;
    });
}
