#pragma once

#include "cms/base/mutex.h"
#include "state/forward.h"

// The recursive lock of a connection. A thread that holds it may give it back while it waits for the socket.
class ZVTSSLSOCMutex : public ZVTMutex {
public:
    virtual void unlockForIO();
    virtual void relockAfterIO();
    virtual bool isInIO() const { return d_inIO != 0; }

private:
    int d_inIO = 0;  // threads between the two calls above; changed under the lock alone
};

// Takes the place of the lock when the application serialises its calls itself.
class ZVTSSLSOCMutexInert : public ZVTSSLSOCMutex {
public:
    void lock() override {}
    void unlock() override {}
    void unlock_nothrow() noexcept override {}
    bool try_lock() override { return true; }
    void unlockForIO() override {}
    void relockAfterIO() override {}
    bool isInIO() const override { return false; }
};

// Holds the connection lock for one call of the interface. The caller holds a counted reference to the connection, taken before:
// the lock lives inside the object that the reference keeps.
class ZVTSSLSOCLocker {
public:
    explicit ZVTSSLSOCLocker(SecureSocHandle* connection);
    ZVTSSLSOCLocker(const ZVTSSLSOCLocker&) = delete;
    ZVTSSLSOCLocker& operator=(const ZVTSSLSOCLocker&) = delete;
    virtual ~ZVTSSLSOCLocker();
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
