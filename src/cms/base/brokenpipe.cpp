/*
 * Blocks SIGPIPE on this thread and later restores the earlier state; a thread that had it blocked
 * already is left alone.
 */
#include "cms/base/brokenpipe.h"

#include <ctime>

ZVTBrokenPipeGuard::ZVTBrokenPipeGuard() {
    sigemptyset(&d_signal);
    sigaddset(&d_signal, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &d_signal, &d_before);
}

ZVTBrokenPipeGuard::~ZVTBrokenPipeGuard() {
    if (sigismember(&d_before, SIGPIPE) == 1)
        return;
    const timespec atOnce{};
    // Takes a pending signal without waiting, since unblocking would deliver it.
    sigtimedwait(&d_signal, nullptr, &atOnce);
    pthread_sigmask(SIG_UNBLOCK, &d_signal, nullptr);
}
