#pragma once

#include <cstdint>

// Moves the clocks that the whole program reads, including its libraries, until it is destroyed. Waits are not affected.
class ClockStandIn {
public:
    ClockStandIn() = default;
    ~ClockStandIn();
    ClockStandIn(const ClockStandIn&) = delete;
    ClockStandIn& operator=(const ClockStandIn&) = delete;

    static void set(std::int64_t seconds);   // sets the time of day so many seconds ahead
    static void pass(std::int64_t seconds);  // lets so many seconds pass
};
