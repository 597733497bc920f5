#include "cms/base/process.h"

#include <unistd.h>

#include <atomic>
#include <cerrno>

namespace {

constinit std::atomic<std::uint32_t> forkCount{0};  // from the first ancestor down to this process

}  // namespace

[[gnu::noinline]] int& zvt_errno() {
    __asm__ __volatile__("");  // otherwise the compiler could merge two calls into one
    return errno;
}

constinit std::uint64_t zvtThread::s_process = 0, zvtThread::s_copied = 0;

void zvtThread::beginChild() {
    s_copied = current().d_number;
    s_process = (s_process + 1) & processMask;
}

const int zvtThread::s_registered = pthread_atfork(nullptr, nullptr, [] {
    forkCount.fetch_add(1, std::memory_order_relaxed);
    beginChild();
});

std::uint32_t zvt_getForkCount() {
    return forkCount.load(std::memory_order_relaxed);
}

// Neither part is enough alone. Process numbers are reused, and repeat across containers. The fork count misses copies that are made without fork().
std::uint64_t zvt_getProcessMark() {
    return std::uint64_t{zvt_getForkCount()} << 32 | static_cast<std::uint32_t>(getpid());
}
