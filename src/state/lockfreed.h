#pragma once

#include "cms/base/presence.h"
#include "state/connection.h"

// Releases the connection lock while an I/O function of the application runs, or the thread waits for the socket or for other servers. Without
// session protection, the lock is kept. Then a forked child takes it over, and at the end of the process it is released, because the thread may never
// return.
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
        ZVTSSLSOCMutex* const lock;  // survives a close, which only retires it
        const zvtThread waiter;
    } d_free;
    ZVTPresence d_presence;  // destroyed first
};
