#pragma once

#include <csignal>

// While it lives, a write of this thread to a connection or pipe that nobody reads any more fails and does not end the process.
class ZVTBrokenPipeGuard {
public:
    ZVTBrokenPipeGuard();
    ~ZVTBrokenPipeGuard();
    ZVTBrokenPipeGuard(const ZVTBrokenPipeGuard&) = delete;
    ZVTBrokenPipeGuard& operator=(const ZVTBrokenPipeGuard&) = delete;

private:
    sigset_t d_signal, d_before;
};
