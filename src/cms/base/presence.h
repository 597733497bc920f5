#pragma once

#include <setjmp.h>

#include <atomic>
#include <utility>

// At two moments no other thread may be at work in the library: when the process ends, since exit() has libcrypto free what others may still be
// using, and when it forks, since the child would find their locks held for ever, and their data half changed. Who comes in then, or back from a
// wait, stops there, and the others get a moment to come that far.
//
// The end of a process: the library has an exit handler that runs before libcrypto's. Mostly the process is gone soon after. But a later exit handler
// may wait for such a thread, or for a lock of the application that it holds: so after a while it leaves the library, by its way out.
//
// Stopping is safe only where a thread holds no lock. So a callback that is called under a lock counts as work, and so do calls out of it.
class ZVTPresence {
public:
    // Where a call ends once libcrypto has gone. It is reached by a jump, which passes over all destructors: they would need libcrypto to free what
    // it has made. What they leave behind goes with the process.
    class WayOut {
    public:
        WayOut() : d_before(std::exchange(t_wayOut, this)) {}
        ~WayOut() { t_wayOut = d_before; }
        WayOut(const WayOut&) = delete;
        WayOut& operator=(const WayOut&) = delete;
        jmp_buf place;  // for setjmp, in the frame that this object stands in

    private:
        WayOut* const d_before;
    };

    enum Kind : bool { waiting, working };
    explicit ZVTPresence(Kind kind) : d_place(t_place != nullptr ? *t_place : takePlace()), d_before(d_place.kind.load(std::memory_order_relaxed)) {
        turnTo(kind);
    }
    ~ZVTPresence() { turnTo(d_before); }
    ZVTPresence(const ZVTPresence&) = delete;
    ZVTPresence& operator=(const ZVTPresence&) = delete;

    static void registerExitHandler();  // after that of libcrypto
    static bool isProcessEnding() { return s_isEnding.load(std::memory_order_relaxed); }

    // Where a thread tells what it is about. Only its own thread writes there, so that a call costs no more than a store.
    struct Place {
        std::atomic<Kind> kind{waiting};
        std::atomic<bool> isTaken{true};
        std::atomic<bool> wasTooSlow{false};  // for a fork, which waits for nobody twice
        Place* next = nullptr;
    };

private:
    static inline std::atomic<bool> s_isEnding{false};
    static inline std::atomic<int> s_halts{0};  // as many as want the others to stop
    static constinit thread_local Place* t_place;
    static constinit thread_local WayOut* t_wayOut;
    Place& d_place;
    const Kind d_before;

    static Place& takePlace();
    static void beforeExit();
    static void beforeFork();
    static void afterFork();
    static void beginChild();
    static const int s_registered;
    void stop();  // returns at once on a thread that wants the others to stop

    void turnTo(Kind kind) {
        const Kind before = d_place.kind.load(std::memory_order_relaxed);
        d_place.kind.store(kind, std::memory_order_relaxed);
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (kind == working && before == waiting && s_halts.load(std::memory_order_relaxed) != 0) [[unlikely]]
            stop();
    }
};
