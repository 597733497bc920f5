#include "cms/base/clock.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>

namespace {

// Not std::chrono::system_clock: it is compiled into the C++ library, where 32-bit machines may count seconds in 32 bits.
std::int64_t readClock(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return std::int64_t{now.tv_sec} * 1000 + now.tv_nsec / 1000000;
}

std::int64_t getSteadyMilliseconds() {
    static const std::int64_t start = ZVTClock::getDateInMilliseconds() - readClock(CLOCK_BOOTTIME);
    return start + readClock(CLOCK_BOOTTIME);
}

// Seconds by which the clock has been set ahead since the steady time began.
std::int64_t getShift() {
    const std::int64_t shift = ZVTClock::getDateInMilliseconds() - getSteadyMilliseconds();
    return (shift + (shift < 0 ? -500 : 500)) / 1000;  // rounded, because the two clocks are not read at the same instant
}

}  // namespace

std::int64_t ZVTClock::getDateInMilliseconds() {
    return readClock(CLOCK_REALTIME);
}

std::int64_t ZVTClock::getDate() {
    return getDateInMilliseconds() / 1000;
}

std::int64_t ZVTClock::getSteadyTime() {
    return getSteadyMilliseconds() / 1000;
}

std::int64_t ZVTClock::toSteadyTime(std::int64_t date) {
    constexpr std::int64_t farAway = std::int64_t{1} << 62;  // so that "never", or the date in a damaged record, cannot overflow
    return std::clamp(date, -farAway, farAway) - getShift();
}

std::int64_t ZVTClock::toDate(std::int64_t steadyTime) {
    return steadyTime + getShift();
}

std::string ZVTClock::print(std::int64_t date, const char* format) {
    using namespace std::chrono;
    const std::int64_t day = (date - (date < 0 ? 86399 : 0)) / 86400;
    const unsigned second = static_cast<unsigned>(date - day * 86400);
    const year_month_day calendar(sys_days(days(static_cast<int>(day))));
    char text[64];
    std::snprintf(text, sizeof text, format, static_cast<int>(calendar.year()), static_cast<unsigned>(calendar.month()),
                  static_cast<unsigned>(calendar.day()), second / 3600, second / 60 % 60, second % 60);
    return text;
}

void zvt_getMilliSecTime(std::uint32_t& seconds, std::uint32_t& milliseconds) {
    const std::int64_t now = getSteadyMilliseconds();
    seconds = static_cast<std::uint32_t>(now / 1000);
    milliseconds = static_cast<std::uint32_t>(now % 1000);
}
