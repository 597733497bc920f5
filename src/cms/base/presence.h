#pragma once

#include <setjmp.h>

#include "cms/base/mutex.h"

// exit() has libcrypto free what other threads may still be using. So the library has an exit handler that runs before libcrypto's: from then on no
// thread but the one that ends the process works in the library. Who comes in, or back from a wait, stops there, and the handler gives the others a
// moment to get that far. Mostly the process is gone soon after. But a later exit handler may wait for such a thread, or for a lock of the
// application that it holds: so after a while it leaves the library, by its way out.
//
// Stopping is safe only where a thread holds no lock. So a callback that is called under a lock counts as work, and so do calls out of it.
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

    static void registerExitHandler();  // after that of libcrypto
    static bool isProcessEnding();

private:
    ZVTMutex* const d_kept;
    struct {
        Kind kind;
        jmp_buf* wayOut;
    } d_before;
};
