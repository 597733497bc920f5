#pragma once

#include <csignal>

// Signals belong to the application. A new thread inherits the signal mask of its creator, so threads created while this object lives receive none.
class BlockedSignals {
public:
    BlockedSignals() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &d_before);
    }
    BlockedSignals(const BlockedSignals&) = delete;
    BlockedSignals& operator=(const BlockedSignals&) = delete;
    ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &d_before, nullptr); }

private:
    sigset_t d_before;
};
