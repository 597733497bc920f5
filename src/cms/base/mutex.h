#pragma once

#include <atomic>
#include <mutex>

#include "cms/base/process.h"

// A recursive lock, usable with std::scoped_lock. The connection lock derives from it. If a thread holds the lock during a fork and is not copied
// into the child, the first thread of the child that wants the lock gets it.
class ZVTMutex {
public:
    ZVTMutex() = default;
    ZVTMutex(const ZVTMutex&) = delete;
    ZVTMutex& operator=(const ZVTMutex&) = delete;
    virtual ~ZVTMutex() = default;

    virtual void lock() {
        const zvtThread self = zvtThread::current();
        if (!isHeldBy(self) && !inherit(self)) {
            if (!d_mutex.try_lock()) [[unlikely]]
                awaitHolder();
            d_owner.store(self, std::memory_order_relaxed);
        }
        ++d_depth;
    }
    virtual bool try_lock() {
        const zvtThread self = zvtThread::current();
        if (!isHeldBy(self) && !inherit(self)) {
            if (!d_mutex.try_lock())
                return false;
            d_owner.store(self, std::memory_order_relaxed);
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
    // Only for the thread that holds the lock.
    unsigned getDepth() const { return d_depth; }
    zvtThread getHolder() const { return d_owner.load(std::memory_order_relaxed); }

private:
    std::timed_mutex d_mutex;
    std::atomic<zvtThread> d_owner{};
    unsigned d_depth = 0;

    void awaitHolder();
    bool isHeldBy(zvtThread thread) const { return d_owner.load(std::memory_order_relaxed) == thread; }
    bool inherit(zvtThread self) {
        zvtThread owner = d_owner.load(std::memory_order_relaxed);
        if (!owner.isGone() || !d_owner.compare_exchange_strong(owner, self))
            return false;
        d_depth = 0;
        return true;
    }
};
