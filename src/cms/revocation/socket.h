#pragma once

#include <chrono>
#include <optional>
#include <stop_token>

#include "cms/base/text.h"

struct addrinfo;

class ZVTDeadline {
public:
    explicit ZVTDeadline(int seconds);  // from now; 0: never
    int getMillisecondsLeft() const;    // as poll takes them

private:
    std::optional<std::chrono::steady_clock::time_point> d_end;
};

// Has the system find out that the other machine has gone, be there a time-out or not. That takes a little longer than the minute after which others
// ask anew (ZVTFetchCache), so that they are not refused for a lost answer when the machine is back.
void zvtNoticeLostMachine(int fd);

// A TCP connection to a directory that does not block, and whose waits end with a deadline or a stop. Failures throw noDirectory.
class ZVTDirectorySocket {
public:
    ZVTDirectorySocket(const ZVTString& host, int port, const ZVTDeadline& deadline, std::stop_token stop);
    ~ZVTDirectorySocket();
    ZVTDirectorySocket(const ZVTDirectorySocket&) = delete;
    ZVTDirectorySocket& operator=(const ZVTDirectorySocket&) = delete;

    int duplicate() const;  // a descriptor that the caller closes
    void waitForInput(const ZVTDeadline& deadline) const;
    bool hasBytes() const;  // and not merely an end

private:
    int d_fd = -1;
    std::stop_token d_stop;
    bool d_hasFailedHere = false;  // for want of descriptors or memory

    bool tryAddress(const addrinfo& address, const ZVTDeadline& deadline);
    bool waitFor(short events, const ZVTDeadline& deadline) const;
    int noteError(int result);
    [[noreturn]] void failToReach(const ZVTDeadline& deadline, const char* reason) const;
};
