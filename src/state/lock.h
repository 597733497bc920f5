#pragma once

#include <chrono>
#include <condition_variable>
#include <optional>
#include <thread>
#include <vector>

#include "cms/base/mutex.h"
#include "state/forward.h"

// The recursive lock of a connection. A thread that holds it may give it back while it waits for the socket.
class ZVTSSLSOCMutex : public ZVTMutex {
public:
    void lock() override;
    bool try_lock() override;
    bool try_lock_for(std::chrono::milliseconds limit);
    void unlock() override { unlock_nothrow(); }
    void unlock_nothrow() noexcept override;
    bool isHeldTwice() const { return d_depth > 1; }  // for its holder: a callback has called the library again

    virtual void unlockForIO();
    virtual void relockAfterIO();
    virtual bool isInIO() const { return !d_inIO.empty(); }
    bool isThisThreadInIO() const;

    // For threads that wait for one another: for a turn to read or to send, or for the end of a handshake. Gives the lock back until another one
    // notes a change. False when the time is up, and at once when nobody could come, since a callback of the application holds the lock too.
    virtual bool awaitChange(std::optional<std::chrono::milliseconds> limit);
    void noteChange() {
        if (d_waiterCount != 0)
            d_change.notify_all();
    }

    // For a close. Gives the lock back until nobody is in I/O; false when the time is up before.
    bool awaitEndOfIO(std::optional<std::chrono::milliseconds> limit);

private:
    // All changed under the lock alone.
    unsigned d_depth = 0;
    std::vector<std::thread::id> d_inIO;  // threads between unlockForIO and relockAfterIO
    std::condition_variable_any d_endOfIO, d_change;
    unsigned d_waiterCount = 0;   // in awaitChange
    bool d_isEndAwaited = false;  // a close has waited, or still does

    void noteEndOfIO();  // of this thread
};

// Takes the place of the lock when the application serialises its calls itself.
class ZVTSSLSOCMutexInert : public ZVTSSLSOCMutex {
public:
    void lock() override {}
    void unlock_nothrow() noexcept override {}
    bool try_lock() override { return true; }
    void unlockForIO() override {}
    void relockAfterIO() override {}
    bool isInIO() const override { return false; }
    bool awaitChange(std::optional<std::chrono::milliseconds>) override { return false; }
};

// Holds the connection lock for one call of the interface. The caller holds a counted reference to the connection, taken before:
// the lock lives inside the object that the reference keeps.
class ZVTSSLSOCLocker {
public:
    explicit ZVTSSLSOCLocker(SecureSocHandle* connection) : ZVTSSLSOCLocker(connection, std::nullopt) {}
    // Throws ZVT_ERROR_TIMEOUT when somebody holds the lock for longer than that: a callback can.
    ZVTSSLSOCLocker(SecureSocHandle* connection, std::optional<std::chrono::milliseconds> limit);
    ZVTSSLSOCLocker(const ZVTSSLSOCLocker&) = delete;
    ZVTSSLSOCLocker& operator=(const ZVTSSLSOCLocker&) = delete;
    virtual ~ZVTSSLSOCLocker();
    // 0 waits without limit, -1 not at all. Throws ZVT_INVALID_STATE in an I/O callback of this connection, which would wait for itself.
    virtual bool wantCloseLock(int milliseconds);
    virtual void invalidateHandle();

protected:
    SecureSocHandle* d_connection;
    ZVTSSLSOCMutex* d_mutex;

private:
    bool d_closeLockWanted = false;
    bool d_handleInvalidated = false;
};

// One reader and one writer at a time, also while the lock is free during socket calls.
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
