#define _FILE_OFFSET_BITS 64  // a trace without a limit outgrows 2 GB, on 32-bit machines too

#include "cms/base/tracefile.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <optional>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "cms/base/brokenpipe.h"

bool ZVTTraceFile::open(const char* name, unsigned sizeLimit, unsigned count) {
    close();
    d_name = name;
    d_sizeLimit = sizeLimit;
    d_count = std::max(count, 1U);
    return openFile(0);
}

void ZVTTraceFile::close() {
    if (d_file >= 0)
        ::close(d_file);
    d_file = -1;
}

void ZVTTraceFile::write(std::string_view record) {
    if (d_sizeLimit != 0 && d_size >= d_sizeLimit)
        startNext();
    if (d_file < 0)
        return;
    d_size += record.size();
    std::optional<ZVTBrokenPipeGuard> guard;
    if (d_isPipe)
        guard.emplace();
    while (!record.empty()) {
        const ssize_t written = ::write(d_file, record.data(), record.size());
        if (written > 0)
            record.remove_prefix(static_cast<std::size_t>(written));
        else if (written == 0 || errno != EINTR)
            return;  // neither a full disk nor a reader that has gone may stop the program
    }
}

bool ZVTTraceFile::openFile(int flags) {
    // A pipe that nobody reads is refused: waiting for a reader could take for ever.
    d_file = ::open(d_name.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK | flags, 0640);
    if (d_file < 0)
        return false;
    ::fcntl(d_file, F_SETFL, O_APPEND);
    struct stat status {};
    ::fstat(d_file, &status);
    d_size = static_cast<std::uint64_t>(status.st_size);
    d_isPipe = S_ISFIFO(status.st_mode);
    return true;
}

void ZVTTraceFile::startNext() {
    struct stat status;
    if (::lstat(d_name.c_str(), &status) == 0 && !S_ISREG(status.st_mode)) {
        d_sizeLimit = 0;  // a device, a pipe or a link is not ours to rename or to empty
        return;
    }
    close();
    const auto older = [this](unsigned number) { return number == 0 ? d_name : d_name + '.' + std::to_string(number); };
    unsigned last = 0;
    while (last + 1 < d_count && ::access(older(last).c_str(), F_OK) == 0)
        ++last;
    for (; last > 0; --last)
        std::rename(older(last - 1).c_str(), older(last).c_str());
    openFile(O_TRUNC);
}
