#include "cms/base/tracefile.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <optional>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "cms/base/brokenpipe.h"

namespace {

std::pair<std::uint64_t, std::uint64_t> identityOf(const struct stat& file) {
    return {file.st_dev, file.st_ino};
}

}  // namespace

bool ZVTTraceFile::open(const char* name, unsigned sizeLimit, unsigned count) {
    close();
    std::error_code unknown;
    d_name = std::filesystem::absolute(name, unknown).string();  // a daemon may change its working folder before the file is opened again
    if (unknown)
        d_name = name;
    d_sizeLimit = sizeLimit;
    d_count = std::max(count, 1U);
    return openFile(0);
}

void ZVTTraceFile::close() {
    if (isStillOpen())
        ::close(d_file);
    d_file = -1;
}

// Daemons close all descriptors that they find. The number may then belong to the connection of a client, which must not receive the trace.
bool ZVTTraceFile::isStillOpen() const {
    struct stat now {};
    return d_file >= 0 && ::fstat(d_file, &now) == 0 && identityOf(now) == d_identity;
}

void ZVTTraceFile::write(std::string_view record) {
    if (d_file < 0 || (!isStillOpen() && !openFile(0)))
        return;
    if (d_sizeLimit != 0 && d_size >= d_sizeLimit)
        startNext();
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

// Closes the old file only when the new one is open, so that a failure does not end the trace.
bool ZVTTraceFile::openFile(int flags) {
    // O_NONBLOCK refuses a pipe without a reader: waiting for one could take forever.
    const int file = ::open(d_name.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK | flags, 0640);
    if (file < 0)
        return false;
    close();
    d_file = file;
    ::fcntl(d_file, F_SETFL, O_APPEND);
    struct stat status {};
    ::fstat(d_file, &status);
    d_identity = identityOf(status);
    d_size = static_cast<std::uint64_t>(status.st_size);
    d_isPipe = S_ISFIFO(status.st_mode);
    return true;
}

// If a step fails, the current file stays in use, and the next record tries again.
void ZVTTraceFile::startNext() {
    struct stat named;
    const bool exists = ::lstat(d_name.c_str(), &named) == 0;
    if (exists && !S_ISREG(named.st_mode)) {
        d_sizeLimit = 0;  // do not rename or truncate a device, a pipe or a link
        return;
    }
    // If the name no longer belongs to the open file, that file has been moved already, by us or by another process that writes to it.
    const bool isOwn = exists && identityOf(named) == d_identity;
    if (isOwn && d_count > 1 && !moveAway())
        return;
    openFile(isOwn && d_count == 1 ? O_TRUNC : 0);
}

bool ZVTTraceFile::moveAway() const {
    const auto older = [this](unsigned number) { return number == 0 ? d_name : d_name + '.' + std::to_string(number); };
    unsigned last = 1;
    while (last + 1 < d_count && ::access(older(last).c_str(), F_OK) == 0)
        ++last;
    while (last > 0 && std::rename(older(last - 1).c_str(), older(last).c_str()) == 0)
        --last;
    return last == 0;
}
