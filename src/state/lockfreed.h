#pragma once

#include <optional>

#include "cms/base/presence.h"
#include "state/connection.h"

// Leaves the connection to other threads while the application's code runs or the socket is waited for.
class ConnectionLockFreed {
public:
    explicit ConnectionLockFreed(SecureSocHandle& connection) : d_lock(connection.settings.sessionProtectionIo ? connection.lock.get() : nullptr) {
        if (d_lock == nullptr)
            return;
        d_lock->unlockForIO();
        d_presence.emplace(ZVTPresence::waiting);
    }
    ~ConnectionLockFreed() {
        if (d_lock == nullptr)
            return;
        d_presence.reset();
        d_lock->relockAfterIO();
    }
    ConnectionLockFreed(const ConnectionLockFreed&) = delete;
    ConnectionLockFreed& operator=(const ConnectionLockFreed&) = delete;

private:
    std::optional<ZVTPresence> d_presence;
    ZVTSSLSOCMutex* d_lock;  // outlives a close, which only retires it
};
