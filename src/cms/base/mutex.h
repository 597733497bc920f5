#pragma once

#include <atomic>
#include <mutex>

#include "cms/base/process.h"

// A recursive lock; it fits std::scoped_lock. The connection lock derives from it. A child may find it held by a thread that a fork has not copied,
// in a callback of the application: the first one that wants it gets it.
class ZVTMutex {
public:
    ZVTMutex() = default;
    ZVTMutex(const ZVTMutex&) = delete;
    ZVTMutex& operator=(const ZVTMutex&) = delete;
    virtual ~ZVTMutex() = default;

    virtual void lock() {
        if (!isOwn() && !inherit()) {
            d_mutex.lock();
            d_owner.store(zvtThread::current(), std::memory_order_relaxed);
        }
        ++d_depth;
    }
    virtual bool try_lock() {
        if (!isOwn() && !inherit()) {
            if (!d_mutex.try_lock())
                return false;
            d_owner.store(zvtThread::current(), std::memory_order_relaxed);
        }
        ++d_depth;
        return true;
    }
    virtual void unlock_nothrow() noexcept {
        if (--d_depth != 0)
            return;
        d_owner.store({}, std::memory_order_relaxed);
        d_mutex.unlock();
    }
    void unlock() { unlock_nothrow(); }

protected:
    unsigned getDepth() const { return d_depth; }  // for the holder

private:
    std::mutex d_mutex;
    std::atomic<zvtThread> d_owner{};
    unsigned d_depth = 0;

    bool isOwn() const { return d_owner.load(std::memory_order_relaxed) == zvtThread::current(); }
    bool inherit() {
        zvtThread owner = d_owner.load(std::memory_order_relaxed);
        if (!owner.isGone() || !d_owner.compare_exchange_strong(owner, zvtThread::current()))
            return false;
        d_depth = 0;
        return true;
    }
};
