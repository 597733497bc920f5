/*
 * Sets the date a century ahead through ClockStandIn and checks that the steady time does not jump
 * with it, while toDate and toSteadyTime convert between the two by exactly that distance.
 */
#include "support/clock.h"

#include <gtest/gtest.h>

#include <limits>

#include "cms/base/clock.h"

namespace {

TEST(Clock, SteadyTimeIsNotSet) {
    const ClockStandIn clock;
    const std::int64_t date = ZVTClock::getDate(), steady = ZVTClock::getSteadyTime();
    EXPECT_NEAR(static_cast<double>(date), static_cast<double>(steady), 2);
    constexpr std::int64_t century = 3'155'760'000;  // beyond what 32 bits count
    clock.set(century);
    EXPECT_GE(ZVTClock::getDate(), date + century);
    EXPECT_LE(ZVTClock::getSteadyTime(), steady + 60);
    EXPECT_EQ(ZVTClock::toDate(steady), steady + century);
    EXPECT_EQ(ZVTClock::toSteadyTime(steady + century), steady);
    // Even the ends of the 64-bit range must keep their sign, so the conversion may not wrap
    // around.
    for (const std::int64_t extreme : {std::numeric_limits<std::int64_t>::min(), std::numeric_limits<std::int64_t>::max()})
        EXPECT_EQ(ZVTClock::toSteadyTime(extreme) > 0, extreme > 0);
    clock.pass(1000);
    EXPECT_GE(ZVTClock::getSteadyTime(), steady + 1000);
}

}  // namespace
