#pragma once

#include "state/connection.h"

// Leaves the connection to other threads while the application's code runs or the socket is waited for.
class ConnectionLockFreed {
public:
    explicit ConnectionLockFreed(SecureSocHandle& connection) : d_lock(connection.settings.sessionProtectionIo ? connection.lock.get() : nullptr) {
        if (d_lock != nullptr)
            d_lock->unlockForIO();
    }
    ~ConnectionLockFreed() {
        if (d_lock != nullptr)
            d_lock->relockAfterIO();
    }
    ConnectionLockFreed(const ConnectionLockFreed&) = delete;
    ConnectionLockFreed& operator=(const ConnectionLockFreed&) = delete;

private:
    ZVTSSLSOCMutex* d_lock;  // outlives a close, which only retires it
};
