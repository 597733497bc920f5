#pragma once

#include <cstdint>

// Moves the clocks that the whole program reads, libraries included, until it is destroyed. Waits are not touched.
class ClockStandIn {
public:
    ClockStandIn() = default;
    ~ClockStandIn();
    ClockStandIn(const ClockStandIn&) = delete;
    ClockStandIn& operator=(const ClockStandIn&) = delete;

    static void set(std::int64_t seconds);   // somebody sets the time of day so many seconds ahead
    static void pass(std::int64_t seconds);  // so much time goes by
};
