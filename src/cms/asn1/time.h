#pragma once

#include <cstdint>

#include "cms/base/text.h"

// An instant in UTC, to the second, in the years 0 to 9999.
class ZVTVariantTime {
public:
    ZVTVariantTime() = default;  // the zero instant: earlier than all others
    static ZVTVariantTime now();
    static ZVTVariantTime fromSeconds(std::int64_t sinceEpoch);

    std::int64_t getSeconds() const { return d_seconds; }
    double getDays() const { return static_cast<double>(d_seconds) / 86400; }  // since the epoch, with fraction
    void add_seconds(std::int64_t seconds);
    void add_days(int days) { add_seconds(std::int64_t{days} * 86400); }
    static int compare(const ZVTVariantTime& a, const ZVTVariantTime& b) {  // > 0: a is later
        return (a.d_seconds > b.d_seconds) - (a.d_seconds < b.d_seconds);
    }
    ZVTString get_value() const;     // "2031-05-04 12:00:00 UTC"
    ZVTString get_numvalue() const;  // "20310504120000"

private:
    static constexpr std::int64_t first = -62167219200, last = 253402300799;
    std::int64_t d_seconds = first;
};
