#pragma once

#include "cms/base/presence.h"
#include "state/connection.h"

// Leaves the connection to other threads while the application's code runs or the socket is waited for. Without session protection the lock is kept:
// a forked child takes it over, and at the end of the process it is given back, since the thread may not come back itself.
class ConnectionLockFreed {
public:
    explicit ConnectionLockFreed(SecureSocHandle& connection, ZVTPresence::Kind kind = ZVTPresence::waiting)
        : d_free(connection.settings.sessionProtectionIo ? connection.lock.get() : nullptr),
          d_presence(kind, d_free.lock != nullptr ? nullptr : connection.lock.get()) {}
    ConnectionLockFreed(const ConnectionLockFreed&) = delete;
    ConnectionLockFreed& operator=(const ConnectionLockFreed&) = delete;

private:
    struct Free {
        explicit Free(ZVTSSLSOCMutex* given) : lock(given), waiter(lock != nullptr ? lock->unlockForIO() : zvtThread()) {}
        ~Free() {
            if (lock != nullptr)
                lock->relockAfterIO(waiter);
        }
        ZVTSSLSOCMutex* const lock;  // outlives a close, which only retires it
        const zvtThread waiter;
    } d_free;
    ZVTPresence d_presence;  // ends first
};
