#pragma once

#include <bitset>
#include <cstdint>

// Distinguishes new record numbers from repeated and outdated ones.
class zvtsslSlidingWindow {
public:
    static constexpr unsigned size = 64;

    bool update(std::uint64_t number);  // true: new, and marked from now on

private:
    std::uint64_t d_top = 0;    // the highest number accepted
    std::bitset<size> d_marks;  // bit k: the number d_top - k has been accepted
};
