#pragma once

#include <setjmp.h>

#include <cxxabi.h>

#include <exception>
#include <type_traits>

#include "cms/base/mutex.h"

// Keeps threads out of the library while the process ends: exit() makes libcrypto free objects that other threads may still be using. The library's
// exit handler runs before libcrypto's. From then on, only the thread that ends the process works in the library. Any other thread stops as soon as
// it enters the library or returns from a wait, and the handler gives the threads a moment to get that far. Usually the process is gone soon after.
// But a later exit handler may wait for a stopped thread, or for a lock of the application that such a thread holds. So after a while, a stopped
// thread jumps out of the library.
//
// A thread may stop only where it holds no lock. So a callback that is called under a lock counts as work, and so do calls of the library from inside
// it.
//
// The driver of a token has its own static objects. They are often created after the first use of libcrypto, and therefore destroyed before it. So
// the handler is registered again whenever a driver may have created some. The first run of the handler stops the threads. Each later run only keeps
// them stopped for longer, because libcrypto has not been torn down yet.
class ZVTPresence {
public:
    enum Kind : bool { waiting, working };

    // For a whole call of the interface. Once libcrypto is gone, a stopped call ends with a jump to `wayOut`. The jump skips all destructors, because
    // they would need libcrypto to free their objects. The memory goes with the process.
    explicit ZVTPresence(jmp_buf& wayOut);
    // For a part of a call, or for a thread of the library. If the thread has to stop after a wait, it first releases `kept`, a lock that it has held
    // meanwhile.
    explicit ZVTPresence(Kind kind, ZVTMutex* kept = nullptr);
    ~ZVTPresence();
    ZVTPresence(const ZVTPresence&) = delete;
    ZVTPresence& operator=(const ZVTPresence&) = delete;

    // Calls a function of the application. Only I/O functions are called like this directly, because the connection's lock is usually free for them.
    // When another thread ends the process, the function may no longer exist, or the interpreter behind it may be gone. So this thread stops instead
    // of calling it, and releases `kept`.
    template <class Call>
    static auto callOut(Call&& call, ZVTMutex* kept = nullptr) {
        stopWhenEnding(kept);
        return callHook(call);
    }
    // Calls a hook of the application. Hooks may be called anywhere, even under locks, so the thread does not stop before the call. If the hook ends
    // its thread (pthread_exit, or Python when it shuts down), the stack is unwound. Neither libcrypto nor a half-written record survives that, and
    // catching the unwinding without rethrowing ends the process. So the thread stays here forever. The exception has no object, which the null
    // sanitizer would report.
    template <class Call>
    __attribute__((no_sanitize("null"))) static auto callHook(Call&& call) {
        if (std::current_exception()) [[unlikely]]
            return callInsideHandler(call);
        try {
            return call();
        } catch (const abi::__forced_unwind&) {
            stay();
        }
    }
    // Calls a function of the application that may be called under a lock, as most are. The thread counts as working meanwhile. Otherwise it could
    // stop, with the lock held, as soon as the function calls the library again. Such a nested call may still stop in a wait, and later jump out of
    // the library. Then this thread stops when the function returns, and releases `kept`.
    template <class Call>
    static auto callApplication(Call&& call, ZVTMutex* kept = nullptr) {
        const ZVTPresence presence(working, kept);
        return callOut(call, kept);
    }

    // To be called now and then while waiting for another thread: when the process ends, that thread may have been stopped, so this one has to stop
    // too. Returns if the process is not ending, and on the thread that ends it.
    static void stopWhenEnding(ZVTMutex* kept = nullptr);

    static void registerExitHandler();  // after libcrypto's, and again after those of token drivers
    static bool isProcessEnding();
    static bool isEndedHere();  // true on the thread that ends the process

private:
    // Does the work of callHook inside an exception handler, where the unwinding of an ended thread cannot be caught. Here it is recognised by
    // elimination: the call neither returned nor threw.
    template <class Call>
    static auto callInsideHandler(Call&& call) {
        struct Guard {
            const int thrown = std::uncaught_exceptions();
            bool isOver = false;
            ~Guard() {
                if (!isOver && std::uncaught_exceptions() == thrown)
                    stay();
            }
        } guard;
        if constexpr (std::is_void_v<decltype(call())>) {
            call();
            guard.isOver = true;
        } else {
            const auto result = call();
            guard.isOver = true;
            return result;
        }
    }

    [[noreturn]] static void stay();

    ZVTMutex* const d_kept;
    struct {
        Kind kind;
        jmp_buf* wayOut;
    } d_before;
};
