#pragma once

#include <optional>

#include "cms/base/presence.h"
#include "state/connection.h"

// Leaves the connection to other threads while the application's code runs or the socket is waited for. Without session protection the lock is kept:
// a forked child takes it over, and at the end of the process it is given back, since the thread may not come back itself.
class ConnectionLockFreed {
public:
    explicit ConnectionLockFreed(SecureSocHandle& connection)
        : d_lock(connection.lock.get()), d_isFree(d_lock != nullptr && connection.settings.sessionProtectionIo) {
        if (d_isFree)
            d_lock->unlockForIO();
        d_presence.emplace(ZVTPresence::waiting);
    }
    ~ConnectionLockFreed() {
        const bool isKeptTooLong = !d_isFree && d_lock != nullptr && ZVTPresence::isProcessEnding();
        if (isKeptTooLong)
            d_lock->unlock();
        d_presence.reset();
        if (isKeptTooLong)
            d_lock->lock();
        if (d_isFree)
            d_lock->relockAfterIO();
    }
    ConnectionLockFreed(const ConnectionLockFreed&) = delete;
    ConnectionLockFreed& operator=(const ConnectionLockFreed&) = delete;

private:
    std::optional<ZVTPresence> d_presence;
    ZVTSSLSOCMutex* const d_lock;  // outlives a close, which only retires it
    const bool d_isFree;
};
