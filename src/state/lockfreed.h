#pragma once

#include <optional>

#include "cms/base/presence.h"
#include "state/connection.h"

// Leaves the connection to other threads while the application's code runs or the socket is waited for. Without session protection the lock is kept:
// a forked child takes it over, and at the end of the process it is given back, since the thread may not come back itself.
class ConnectionLockFreed {
public:
    explicit ConnectionLockFreed(SecureSocHandle& connection, ZVTPresence::Kind kind = ZVTPresence::waiting)
        : d_lock(connection.lock.get()), d_isFree(d_lock != nullptr && connection.settings.sessionProtectionIo) {
        if (d_isFree)
            d_waiter = d_lock->unlockForIO();
        d_presence.emplace(kind, d_isFree ? nullptr : d_lock);
    }
    ~ConnectionLockFreed() {
        d_presence.reset();
        if (d_isFree)
            d_lock->relockAfterIO(d_waiter);
    }
    ConnectionLockFreed(const ConnectionLockFreed&) = delete;
    ConnectionLockFreed& operator=(const ConnectionLockFreed&) = delete;

private:
    ZVTSSLSOCMutex* const d_lock;  // outlives a close, which only retires it
    const bool d_isFree;
    zvtThread d_waiter;
    std::optional<ZVTPresence> d_presence;
};
