#include "dtls/timer.h"

#include <algorithm>
#include <cstdint>

#include "cms/base/trace.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds firstTimeout = 1s, longestTimeout = 60s;

// Peers that lost their datagrams at the same time should not all repeat them at the same time. These numbers are not secret.
std::uint32_t drawJitter() {
    constexpr std::uint32_t multiplier = 1664525, increment = 1013904223;  // of a well-known linear congruential generator
    const auto after = [](std::uint32_t value) { return value * multiplier + increment; };
    static std::atomic<std::uint32_t> state{0};
    std::uint32_t before = state.load();
    while (!state.compare_exchange_weak(before, after(before))) {
    }
    return after(before);
}

// Returns a wait that is 1.25 to 2 times as long.
std::chrono::milliseconds newBackoffAmount(std::chrono::milliseconds current) {
    constexpr double leastFactor = 1.25, spread = 0.75, leastShare = 0.1;
    constexpr int mostShifts = 5, base = 10;
    double share = (drawJitter() / UINT16_MAX + 1) * 0x1p-32;
    for (int shifts = 0; shifts < mostShifts && share < leastShare; ++shifts)
        share *= base;
    return std::chrono::duration_cast<std::chrono::milliseconds>(current * (leastFactor + spread * share));
}

}  // namespace

void FlightTimer::restart() {
    d_timeout = firstTimeout;
    d_deadline = DTLSClock::now() + d_timeout;
}

bool FlightTimer::backOff() {
    if (d_timeout >= longestTimeout)
        return false;
    d_timeout = std::min(newBackoffAmount(d_timeout), longestTimeout);
    d_deadline = DTLSClock::now() + d_timeout;  // from now on: a late caller sends one repetition, not all that it has missed
    traceMessage([&](std::ostream& out) { out << "New timeout: " << d_timeout.count(); });
    return true;
}
