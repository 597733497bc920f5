#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

// Tells a process from its copies: what must not go on in one is kept with the mark of the process that began it. A fork gives the child a mark that
// no process before it had in its place; it is never 0. Cheap enough for every use.
std::uint64_t zvt_getProcessMark();
// The part of it that needs no system call: it misses copies that are made without fork().
std::uint32_t zvt_getForkCount();

// errno, for functions that call the application. To a compiler a function stays on one thread, and it asks only once where that thread's errno is.
// But a callback may come back on another thread, if the application switches between stacks.
int& zvt_errno();

// A thread, as others remember it. A fork copies only the thread that calls it, so in the child all the others are gone, whatever they were at, and
// no thread that begins there is taken for one of them.
class zvtThread {
public:
    constexpr zvtThread() = default;  // nobody
    static zvtThread current() {      // cheaper than a thread-local, which costs a look-up in a shared library
        pthread_t (*ask)() = pthread_self;
        __asm__ __volatile__("" : "+r"(ask));  // anew, as for zvt_errno
        const std::uint64_t self = static_cast<std::uint64_t>(ask()) << processBits;
        return zvtThread(self == (s_copied & ~processMask) ? s_copied : self | s_process);
    }

    explicit operator bool() const {
        return d_number != 0 && ((d_number & processMask) == s_process || d_number == s_copied);  // somebody who is there
    }
    bool isGone() const { return d_number != 0 && !*this; }
    bool operator==(const zvtThread&) const = default;

private:
    static constexpr unsigned processBits = 16;  // addresses have 48
    static constexpr std::uint64_t processMask = (1 << processBits) - 1;
    static std::uint64_t s_process, s_copied;  // change only while a child has one thread
    std::uint64_t d_number = 0;

    explicit zvtThread(std::uint64_t number) : d_number(number) {}
    static void beginChild();
    static const int s_registered;
};

// Holds what a fork does not copy: threads, and locks that one of them may hold. Each process makes a value of its own when it first needs one. The
// value of the process before is neither used nor freed.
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
