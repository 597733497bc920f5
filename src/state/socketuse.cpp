/*
 * Records process, fork count, device and inode for a descriptor, and later compares them with a
 * fresh record to see whether the same process still uses the same socket.
 */
#include "state/socketuse.h"

#include <pthread.h>
#include <sys/stat.h>

#include <atomic>

#include "cms/base/process.h"

namespace {

constinit std::atomic<std::uint32_t> forksBegun{0};  // counted before the fork, so that both processes see it

[[maybe_unused]] const int forksAreCounted = pthread_atfork([] { ++forksBegun; }, nullptr, nullptr);

}  // namespace

SocketUse SocketUse::ofThisProcess(int fd) {
    SocketUse use;
    struct stat status = {};
    if (fstat(fd, &status) != 0)
        return use;
    use.device = status.st_dev;
    use.inode = status.st_ino;
    use.takeOver();
    return use;
}

void SocketUse::takeOver() {
    process = zvt_getProcessMark();
    forks = forksBegun;
}

bool SocketUse::isStill(int fd) const {
    // The inode is tested first because a failed fstat leaves a record of zeros, which would equal
    // a record that was never filled.
    return inode != 0 && *this == ofThisProcess(fd);
}
