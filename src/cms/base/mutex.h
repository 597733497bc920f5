#pragma once

#include <mutex>

// A recursive lock; it fits std::scoped_lock. The connection lock derives from it.
class ZVTMutex {
public:
    ZVTMutex() = default;
    ZVTMutex(const ZVTMutex&) = delete;
    ZVTMutex& operator=(const ZVTMutex&) = delete;
    virtual ~ZVTMutex() = default;
    virtual void lock() { d_mutex.lock(); }
    virtual void unlock() { d_mutex.unlock(); }
    virtual void unlock_nothrow() noexcept { d_mutex.unlock(); }
    virtual bool try_lock() { return d_mutex.try_lock(); }

private:
    std::recursive_mutex d_mutex;
};
