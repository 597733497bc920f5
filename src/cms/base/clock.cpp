#include "cms/base/clock.h"

#include <chrono>

namespace {

std::int64_t sinceEpoch() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

}  // namespace

void zvt_getMilliSecTime(std::uint32_t& seconds, std::uint32_t& milliseconds) {
    const std::int64_t now = sinceEpoch();
    seconds = static_cast<std::uint32_t>(now / 1000);
    milliseconds = static_cast<std::uint32_t>(now % 1000);
}
