/*
 * Adds up and prints cache statistics, and derives the sizes of lists and sub-caches from a
 * requested capacity.
 */
#include "session/cache.h"

#include <algorithm>
#include <bit>
#include <functional>

ZVTCacheCounters& ZVTCacheCounters::operator+=(const ZVTCacheCounters& other) {
    std::transform(values.begin(), values.end(), other.values.begin(), values.begin(), std::plus<>());
    return *this;
}

ZVTString ZVTCacheCounters::text() const {
    // The 1 replaces an empty sum, so that an unused cache prints 0 instead of dividing by zero.
    const auto ratio = [](double part, double rest) { return 100 * part / (part + rest == 0 ? 1 : part + rest); };
    const std::uint32_t reads = values[read_hit], missed = values[read_miss], written = values[write_hit], added = values[write_miss];
    ZVTTextStream out;
    out << "read_hit: " << reads << ", read_miss: " << missed << ", write_hit: " << written << ", write_miss: " << added
        << ", new: " << (added > missed ? added - missed : 0) << ", lost: " << values[lost] << ", promoted_hit: " << values[promoted_hit]
        << ", promoted_event: " << values[promoted_event] << ", resume ratio: " << ratio(written, added) << ", hit ratio: " << ratio(written, missed)
        << ", cache hit ratio: " << ratio(reads, missed) << '\n';
    return ZVTString(out.str());
}

namespace {
constexpr std::uint32_t largestHalf = 327680;
}

std::uint32_t ZVTCacheSizes::listSize(std::uint32_t capacity) {
    return std::bit_floor(std::clamp(capacity / 2, 16u, largestHalf));
}

ZVTCacheSizes::Buckets ZVTCacheSizes::buckets(std::uint32_t capacity, std::uint32_t wishedCount) {
    const std::uint32_t total = 2 * std::bit_floor(std::clamp(capacity / 2, 32u, largestHalf));
    std::uint32_t count = std::clamp(wishedCount, 2u, 128u);
    // Happens only at the smallest total, 64: a wish above that becomes 2.
    if (count > total)
        count = total / 32;
    // A capacity of 10000 with 10 sub-caches wished gives a total of 8192, `each` 819 and a
    // divisor of 25. Since 8190 falls short, `each` doubles to 1638, from which listSize makes two
    // lists of 512; the 8 sub-caches then hold 8192.
    std::uint32_t each = total / count;
    const std::uint32_t divisor = std::max(each / 32, 1u);
    while (each * count < total)
        each *= 2;
    return {std::bit_floor(count), each, divisor};
}
