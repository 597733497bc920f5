#include "cms/asn1/time.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace {

ZVTString print(std::int64_t sinceEpoch, const char* format) {
    using namespace std::chrono;
    const std::int64_t day = (sinceEpoch - (sinceEpoch < 0 ? 86399 : 0)) / 86400;
    const int second = static_cast<int>(sinceEpoch - day * 86400);
    const year_month_day date(sys_days(days(static_cast<int>(day))));
    char text[64];
    std::snprintf(text, sizeof text, format, static_cast<int>(date.year()), static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                  second / 3600, second / 60 % 60, second % 60);
    return text;
}

}  // namespace

ZVTVariantTime ZVTVariantTime::now() {
    using namespace std::chrono;
    return fromSeconds(duration_cast<seconds>(system_clock::now().time_since_epoch()).count());
}

ZVTVariantTime ZVTVariantTime::fromSeconds(std::int64_t sinceEpoch) {
    ZVTVariantTime result;
    result.d_seconds = std::clamp(sinceEpoch, first, last);
    return result;
}

void ZVTVariantTime::add_seconds(std::int64_t seconds) {
    // Nothing is further away than the whole range, so the sum cannot overflow.
    *this = fromSeconds(d_seconds + std::clamp(seconds, first - last, last - first));
}

ZVTString ZVTVariantTime::get_value() const {
    return print(d_seconds, "%04d-%02u-%02u %02d:%02d:%02d UTC");
}

ZVTString ZVTVariantTime::get_numvalue() const {
    return print(d_seconds, "%04d%02u%02u%02d%02d%02d");
}
