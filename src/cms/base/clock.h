#pragma once

#include <cstdint>
#include <string>

// Two kinds of time, both in seconds since 1970 and in 64 bits on every machine.
//
// The time of day is for dates that somebody else has written or will read. It jumps whenever somebody sets the clock.
//
// Ages inside the process go by the steady time. It begins as the time of day, never jumps, and goes on while the machine sleeps.
namespace ZVTClock {
std::int64_t getDate();
std::int64_t getDateInMilliseconds();
std::int64_t getSteadyTime();

// The same moment in the other kind of time, as the clock is set now.
std::int64_t toSteadyTime(std::int64_t date);
std::int64_t toDate(std::int64_t steadyTime);

std::string print(std::int64_t date, const char* format);  // six numbers for printf, from the year (%d, the others %u) to the second
}  // namespace ZVTClock

// How long something dated may be kept. Whoever sets the clock ahead brings its end nearer, and nobody puts it off by setting the clock back.
class ZVTKeepingTime {
public:
    ZVTKeepingTime() = default;  // over
    explicit ZVTKeepingTime(std::int64_t until) : d_date(until), d_steadyTime(ZVTClock::toSteadyTime(until)) {}
    bool isOver() const { return ZVTClock::getDate() >= d_date || ZVTClock::getSteadyTime() >= d_steadyTime; }

private:
    std::int64_t d_date = 0, d_steadyTime = 0;
};

void zvt_getMilliSecTime(std::uint32_t& seconds, std::uint32_t& milliseconds);  // the steady time; milliseconds 0 to 999
