/*
 * Keeps a time as seconds since the epoch and prints it; fromSeconds moves values outside the
 * range from first to last to the nearer limit.
 */
#include "cms/asn1/time.h"

#include <algorithm>

#include "cms/base/clock.h"

ZVTVariantTime ZVTVariantTime::now() {
    return fromSeconds(ZVTClock::getDate());
}

ZVTVariantTime ZVTVariantTime::fromSeconds(std::int64_t sinceEpoch) {
    ZVTVariantTime result;
    result.d_seconds = std::clamp(sinceEpoch, first, last);
    return result;
}

// Ends at first or last if the sum lies beyond them. Negative amounts go back in time.
void ZVTVariantTime::add_seconds(std::int64_t seconds) {
    // Limited to the whole range, so that the sum cannot overflow.
    *this = fromSeconds(d_seconds + std::clamp(seconds, first - last, last - first));
}

ZVTString ZVTVariantTime::get_value() const {
    return ZVTClock::print(d_seconds, "%04d-%02u-%02u %02u:%02u:%02u UTC");
}

ZVTString ZVTVariantTime::get_numvalue() const {
    return ZVTClock::print(d_seconds, "%04d%02u%02u%02u%02u%02u");
}
