#pragma once

#include <setjmp.h>

#include <cxxabi.h>

#include <exception>
#include <type_traits>

#include "cms/base/mutex.h"

// exit() has libcrypto free what other threads may still be using. So the library has an exit handler that runs before libcrypto's: from then on no
// thread but the one that ends the process works in the library. Who comes in, or back from a wait, stops there, and the handler gives the others a
// moment to get that far. Mostly the process is gone soon after. But a later exit handler may wait for such a thread, or for a lock of the
// application that it holds: so after a while it leaves the library, by its way out.
//
// Stopping is safe only where a thread holds no lock. So a callback that is called under a lock counts as work, and so do calls out of it.
//
// A token's driver has its own objects, which are often younger than the first use of libcrypto, and so go before it. Therefore the handler is
// registered anew behind each driver, and the first one to run does all the work.
class ZVTPresence {
public:
    enum Kind : bool { waiting, working };

    // Of a call. Once libcrypto has gone, it ends with a jump to `wayOut`. That passes over all destructors: they would need libcrypto to free what
    // it has made. What they leave behind goes with the process.
    explicit ZVTPresence(jmp_buf& wayOut);
    // Of a part of a call, or of a thread of the library's own. Who stops behind a wait gives back the lock that it has `kept` meanwhile.
    explicit ZVTPresence(Kind kind, ZVTMutex* kept = nullptr);
    ~ZVTPresence();
    ZVTPresence(const ZVTPresence&) = delete;
    ZVTPresence& operator=(const ZVTPresence&) = delete;

    // Each function of the application is called through this. When another thread ends the process, the function may be gone, or a whole interpreter
    // behind it: this one stops here, and gives `kept` back.
    template <class Call>
    static auto callOut(Call&& call, ZVTMutex* kept = nullptr) {
        stopWhenEnding(kept);
        return callHook(call);
    }
    // The same for hooks, which are called at any place, under locks too. What ends a thread there (pthread_exit, or Python at its own end) unwinds
    // the stack, which neither libcrypto nor a half-written record survives, and whoever catches that ends the process. So the thread stays for good.
    // Its exception has no object, which the check for null references would mind.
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
    // callOut for a function that is called under a lock, as most are. The thread counts as working meanwhile, so it never stops inside with the
    // lock; and what the function calls may have ended by its way out.
    template <class Call>
    static auto callApplication(Call&& call, ZVTMutex* kept = nullptr) {
        const ZVTPresence presence(working, kept);
        return callOut(call, kept);
    }

    // For whoever waits for another thread, and looks up now and then: that one may be stopped, and this one stops here too. Returns when the process
    // goes on, and on the thread that ends it.
    static void stopWhenEnding(ZVTMutex* kept = nullptr);

    static void registerExitHandler();  // after that of libcrypto, and after each driver of tokens
    static bool isProcessEnding();
    static bool isEndedHere();  // by this thread, the only one that still works in the library

private:
    // Who handles an exception may catch no such unwinding. There it is known by what it is not.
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
