#pragma once

#include <pthread.h>

#include <utility>

#include "cms/base/exception.h"
#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "state/forward.h"
#include "zvtssl.h"

// The code of an exception of any folder, for old2newerr: internal, or public already; never 0.
int cms_exceptionToError(const ZVTException& exception);

int old2newerr(int internalCode);  // the public code of an internal one

// For a catch (...) block: traces the exception and returns its internal code. The I/O events are not derived from ZVTException and count as unknown,
// so catch them first where they can occur.
int caughtToInternalCode() noexcept;

// Runs `work` and turns whatever it throws into an internal code.
template <class Work>
int exceptionFrame(const char* name, Work&& work) {
    try {
        TraceFunctionGuard guard(ZVTTraceMask::library, name);
        return std::forward<Work>(work)();
    } catch (...) {
        return caughtToInternalCode();
    }
}

// A failure report: it reaches the application's ZVT_YCAP_CALLBACK and the trace.
void reportUnexpected(const char* text = "Unexpected", const char* file = __builtin_FILE(), int line = __builtin_LINE()) noexcept;

// Trace records with a single value: its low 32 bits as 8 hexadecimal digits.
void traceHandle(const void* handle, const char* what = "Handle: ") noexcept;
void traceInvalidHandle(const void* handle) noexcept;
void traceCallbackAddress(const void* address) noexcept;
// "New error[ 5 ] trace entry - ZVT_INVALID_STATE"; writes nothing for 0.
void traceNewError(int publicCode, const char* prefix = nullptr) noexcept;

// Cancelling a thread unwinds its stack, which neither libcrypto nor a half-written record survives. So a cancellation waits until the exported
// function returns.
class CancellationDeferred {
public:
    CancellationDeferred() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &d_before); }
    ~CancellationDeferred() { pthread_setcancelstate(d_before, nullptr); }
    CancellationDeferred(const CancellationDeferred&) = delete;
    CancellationDeferred& operator=(const CancellationDeferred&) = delete;

private:
    int d_before = PTHREAD_CANCEL_ENABLE;
};

// Whether an exported function writes the "New error" record.
enum class Failures { silent, traced };

template <class Work>
[[gnu::noinline]] int callGuarded(const char* name, Failures failures, Work& work, jmp_buf& wayOut) {
    try {
        const ZVTPresence presence(wayOut);
        TraceFunctionGuard guard(ZVTTraceMask::library, name);
        const int code = work();
        if (code != 0 && failures == Failures::traced)
            traceNewError(code);
        return code;
    } catch (...) {
        return old2newerr(caughtToInternalCode());
    }
}

// The frame of an exported function. `work` returns a public code; exceptions are traced and converted to one. `work` must take its counted reference
// from the HandleRegistry first, and the locker after it: the lock is a part of the object, so it has to be released first.
template <class Work>
int guardedCall(const char* name, Failures failures, Work work) {
    const CancellationDeferred deferred;
    jmp_buf wayOut;
    return setjmp(wayOut) == 0 ? callGuarded(name, failures, work, wayOut) : ZVT_INVALID_HANDLE;  // the process is ending, and libcrypto is gone
}
