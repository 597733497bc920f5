#pragma once

#include <csignal>

// Signals are the application's. A new thread has the mask of its maker, so none can reach one that was made while this object lives.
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
