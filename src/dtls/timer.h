#pragma once

#include <atomic>
#include <chrono>

// The clock of this folder. It never runs backwards.
struct DTLSClock {
    using Time = std::chrono::steady_clock::time_point;
    static inline std::atomic<Time (*)()> source{[] { return std::chrono::steady_clock::now(); }};  // tests can replace it
    static Time now() { return source.load()(); }
};

// Tells when the answer to a flight is overdue: after a second, then after increasingly longer waits. It has no thread: the handshake checks it
// between reads.
class FlightTimer {
public:
    FlightTimer() { restart(); }

    void restart();  // a new flight has been sent
    bool isDue() const { return DTLSClock::now() > d_deadline; }
    [[nodiscard]] bool backOff();  // starts the next, longer wait; false when the longest is over

private:
    std::chrono::milliseconds d_timeout{};
    DTLSClock::Time d_deadline;
};
