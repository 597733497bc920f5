#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

// Identifies this process. Store the mark with any state that must not be continued by a forked copy. After a fork, the child's mark differs from
// those of all its ancestors; it is never 0. Cheap enough to call on every use.
std::uint64_t zvt_getProcessMark();
// The part of the mark that needs no system call. It misses copies that are made without fork().
std::uint32_t zvt_getForkCount();

// errno, for functions that call the application. Compilers assume that a function stays on one thread, and compute the address of errno only once.
// But a callback may return on another thread, if the application switches stacks.
int& zvt_errno();

// Identifies a thread. A fork copies only the calling thread, so in the child all other threads are gone, whatever they were doing. Threads that
// start in the child are never mistaken for them.
class zvtThread {
public:
    constexpr zvtThread() = default;  // no thread
    static zvtThread current() {      // cheaper than a thread-local, which needs a lookup in a shared library
        pthread_t (*ask)() = pthread_self;
        __asm__ __volatile__("" : "+r"(ask));  // ask again on every call, see zvt_errno
        const std::uint64_t self = static_cast<std::uint64_t>(ask()) << processBits;
        return zvtThread(self == (s_copied & ~processMask) ? s_copied : self | s_process);
    }

    explicit operator bool() const {
        return d_number != 0 && ((d_number & processMask) == s_process || d_number == s_copied);  // of this process, or copied into it by a fork
    }
    bool isGone() const { return d_number != 0 && !*this; }
    bool operator==(const zvtThread&) const = default;

private:
    static constexpr unsigned processBits = 16;  // pthread_self returns an address, which has 48 bits
    static constexpr std::uint64_t processMask = (1 << processBits) - 1;
    static std::uint64_t s_process, s_copied;  // change only while a forked child has a single thread
    std::uint64_t d_number = 0;

    explicit zvtThread(std::uint64_t number) : d_number(number) {}
    static void beginChild();
    static const int s_registered;
};

// Holds what does not survive a fork: threads, and locks that other threads may hold. Each process creates its own value on first use. The value of
// the parent process is neither used nor freed.
template <class Value>
class zvtPerProcess {
public:
    explicit zvtPerProcess(std::function<Value()> make) : d_make(std::move(make)) {}
    zvtPerProcess(const zvtPerProcess&) = delete;
    zvtPerProcess& operator=(const zvtPerProcess&) = delete;
    ~zvtPerProcess() {
        if (Owned* const latest = d_latest.load(); isOwn(latest))
            delete latest;
    }

    Value& get() {
        Owned* latest = d_latest.load();
        while (!isOwn(latest)) {
            std::unique_ptr<Owned> fresh(new Owned{zvt_getProcessMark(), d_make()});
            if (d_latest.compare_exchange_strong(latest, fresh.get()))
                latest = fresh.release();
        }
        return latest->value;
    }
    Value* find() const {  // null: this process has none yet
        Owned* const latest = d_latest.load();
        return isOwn(latest) ? &latest->value : nullptr;
    }

private:
    struct Owned {
        std::uint64_t process;
        Value value;
    };
    const std::function<Value()> d_make;
    std::atomic<Owned*> d_latest{nullptr};

    static bool isOwn(const Owned* value) { return value != nullptr && value->process == zvt_getProcessMark(); }
};
