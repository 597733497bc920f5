#pragma once

#include <cstdint>
#include <string>

// Two kinds of time, both in seconds since 1970 and in 64 bits on every machine.
//
// Use the time of day for dates that are exchanged with others. It jumps whenever the clock is set.
//
// Use the steady time for ages inside the process. It starts as the time of day, never jumps, and goes on while the machine sleeps.
namespace ZVTClock {
std::int64_t getDate();
std::int64_t getDateInMilliseconds();
std::int64_t getSteadyTime();

// Converts between the two, by the current setting of the clock.
std::int64_t toSteadyTime(std::int64_t date);
std::int64_t toDate(std::int64_t steadyTime);

std::string print(std::int64_t date, const char* format);  // format for year (%d), month, day, hour, minute, second (%u)
}  // namespace ZVTClock

// How long dated data may be kept. Setting the clock ahead shortens the time; setting it back does not extend it.
class ZVTKeepingTime {
public:
    ZVTKeepingTime() = default;  // already over
    explicit ZVTKeepingTime(std::int64_t until) : d_date(until), d_steadyTime(ZVTClock::toSteadyTime(until)) {}
    bool isOver() const { return ZVTClock::getDate() >= d_date || ZVTClock::getSteadyTime() >= d_steadyTime; }

private:
    std::int64_t d_date = 0, d_steadyTime = 0;
};

void zvt_getMilliSecTime(std::uint32_t& seconds, std::uint32_t& milliseconds);  // the steady time; milliseconds 0 to 999
