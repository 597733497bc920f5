#include "support/clock.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <ctime>

namespace {

std::atomic<std::int64_t> dateAhead{0}, ageAhead{0};

// Returns the system's own answer, changed by the values above for the clocks that show dates and ages.
template <class Time>
int readClock(long call, clockid_t clock, Time* now) {
    const int result = static_cast<int>(syscall(call, clock, now));
    if (result == 0)
        now->tv_sec += static_cast<decltype(now->tv_sec)>(clock == CLOCK_REALTIME ? dateAhead.load() : clock == CLOCK_BOOTTIME ? ageAhead.load() : 0);
    return result;
}

}  // namespace

// These functions replace those of the C library, in the program and in the libraries that it loads.
extern "C" {
int clock_gettime(clockid_t clock, timespec* now) noexcept {
    return readClock(SYS_clock_gettime, clock, now);
}

std::time_t time(std::time_t* result) noexcept {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    if (result != nullptr)
        *result = now.tv_sec;
    return now.tv_sec;
}

#ifdef __i386__
struct LargeTime {
    std::int64_t tv_sec;
    std::int32_t tv_nsec, unused;
};
int __clock_gettime64(clockid_t clock, LargeTime* now) {
    return readClock(SYS_clock_gettime64, clock, now);
}
#endif
}

ClockStandIn::~ClockStandIn() {
    dateAhead = ageAhead = 0;
}

void ClockStandIn::set(std::int64_t seconds) {
    dateAhead += seconds;
}

void ClockStandIn::pass(std::int64_t seconds) {
    dateAhead += seconds;
    ageAhead += seconds;
}
