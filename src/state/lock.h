#pragma once

#include <chrono>
#include <condition_variable>
#include <optional>
#include <vector>

#include "cms/base/mutex.h"
#include "state/forward.h"

// The recursive lock of a connection. The thread that holds it may release it while it waits for the socket.
class ZVTSSLSOCMutex : public ZVTMutex {
public:
    bool try_lock_for(std::chrono::milliseconds limit);
    bool isHeldTwice() const { return getDepth() > 1; }  // for the holder: true if a callback has called the library again

    virtual zvtThread unlockForIO();  // returns the waiting thread for relockAfterIO, because a callback may come back on another thread
    virtual void relockAfterIO(zvtThread waiter);
    virtual bool isInIO() const;
    bool isThisThreadInIO() const;

    // For threads that wait for one another: for their turn to read or to send, or for the end of a handshake. Releases the lock until another thread
    // notes a change; without a limit, for one second at most. Returns false when the limit has passed, and at once if no other thread could enter,
    // because a callback of the application holds the lock too.
    virtual bool awaitChange(std::optional<std::chrono::milliseconds> limit);
    void noteChange();

    // For a close. Releases the lock until no thread is in I/O. Returns false when the time is up before that.
    bool awaitEndOfIO(std::optional<std::chrono::milliseconds> limit);

private:
    // All of these change only under the lock.
    std::vector<zvtThread> d_inIO;  // between unlockForIO and relockAfterIO
    struct Waits {
        std::condition_variable_any endOfIO, change;
        unsigned waiterCount = 0;   // in awaitChange
        bool isEndAwaited = false;  // a close has waited or is waiting
    };
    zvtPerProcess<Waits> d_waits{[] { return Waits(); }};  // few connections ever need them

    void noteEndOfIO(zvtThread waiter);
};

// Replaces the lock when the application serialises its calls itself.
class ZVTSSLSOCMutexInert : public ZVTSSLSOCMutex {
public:
    void lock() override {}
    void unlock_nothrow() noexcept override {}
    bool try_lock() override { return true; }
    zvtThread unlockForIO() override { return {}; }
    void relockAfterIO(zvtThread) override {}
    bool isInIO() const override { return false; }
    bool awaitChange(std::optional<std::chrono::milliseconds>) override { return false; }
};

// Holds the connection lock for one call of the interface. The caller must already hold a counted reference to the connection, because the lock is a
// part of that object.
class ZVTSSLSOCLocker {
public:
    explicit ZVTSSLSOCLocker(SecureSocHandle* connection) : ZVTSSLSOCLocker(connection, std::nullopt) {}
    // Throws ZVT_ERROR_TIMEOUT if another thread holds the lock for longer than the limit, which can happen during a callback.
    ZVTSSLSOCLocker(SecureSocHandle* connection, std::optional<std::chrono::milliseconds> limit);
    ZVTSSLSOCLocker(const ZVTSSLSOCLocker&) = delete;
    ZVTSSLSOCLocker& operator=(const ZVTSSLSOCLocker&) = delete;
    virtual ~ZVTSSLSOCLocker();
    // For a close. Waits until no thread is in I/O, and returns false if the time is up before that. 0 waits without limit, -1 not at all. Throws
    // ZVT_INVALID_STATE inside a callback of this connection if the wait could never end.
    bool wantCloseLock(int milliseconds);
    void invalidateHandle();  // after wantCloseLock: marks the connection as closed, so that threads waiting for the lock leave

protected:
    SecureSocHandle* d_connection;
    ZVTSSLSOCMutex* d_mutex;

private:
    bool d_closeLockWanted = false;
    bool d_handleInvalidated = false;
};

// Admits one reader and one writer at a time, even while the lock is free during socket calls.
class ZVTSSLSOCReadLocker : public ZVTSSLSOCLocker {
public:
    explicit ZVTSSLSOCReadLocker(SecureSocHandle* connection);
    ~ZVTSSLSOCReadLocker() override;
};
class ZVTSSLSOCWriteLocker : public ZVTSSLSOCLocker {
public:
    explicit ZVTSSLSOCWriteLocker(SecureSocHandle* connection);
    ~ZVTSSLSOCWriteLocker() override;
};
