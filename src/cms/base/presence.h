#pragma once

#include <setjmp.h>

#include <atomic>
#include <utility>

// exit() has libcrypto free what other threads may still be using. So the library has an exit handler that runs before libcrypto's: from then on no
// thread but the one that ends the process works in the library. Who comes in, or back from a wait, stops there, and the handler gives the others a
// moment to get that far. Mostly the process is gone soon after. But a later exit handler may wait for such a thread, or for a lock of the
// application that it holds: so after a while it leaves the library, by its way out.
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
        Place* next = nullptr;
    };

private:
    static inline std::atomic<bool> s_isEnding{false};
    static constinit thread_local Place* t_place;
    static constinit thread_local WayOut* t_wayOut;
    Place& d_place;
    const Kind d_before;

    static Place& takePlace();
    static void stopOthers();
    static void beginChild();
    void stop();  // returns on the thread that ends the process alone

    void turnTo(Kind kind) {
        const Kind before = d_place.kind.load(std::memory_order_relaxed);
        d_place.kind.store(kind, std::memory_order_release);  // whoever sees a thread wait may free what it has used
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (kind == working && before == waiting && isProcessEnding()) [[unlikely]]
            stop();
    }
};
