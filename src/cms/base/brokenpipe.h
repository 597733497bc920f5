#pragma once

#include <csignal>

// While this object lives, writing to a connection or pipe without a reader fails on this thread instead of ending the process.
class ZVTBrokenPipeGuard {
public:
    ZVTBrokenPipeGuard();
    ~ZVTBrokenPipeGuard();
    ZVTBrokenPipeGuard(const ZVTBrokenPipeGuard&) = delete;
    ZVTBrokenPipeGuard& operator=(const ZVTBrokenPipeGuard&) = delete;

private:
    sigset_t d_signal, d_before;
};
