#include "cms/base/process.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>

namespace {

constinit std::atomic<std::uint32_t> forkCount{0};  // from the first ancestor down to this process

[[maybe_unused]] const int registered = pthread_atfork(nullptr, nullptr, [] { forkCount.fetch_add(1, std::memory_order_relaxed); });

}  // namespace

// The number of a process comes again, after its end or in another container. The count misses copies that are made without fork().
std::uint64_t zvt_getProcessMark() {
    return std::uint64_t{forkCount.load(std::memory_order_relaxed)} << 32 | static_cast<std::uint32_t>(getpid());
}
