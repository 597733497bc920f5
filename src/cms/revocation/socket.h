#pragma once

#include <chrono>
#include <optional>
#include <stop_token>

#include "cms/base/text.h"

struct addrinfo;

class ZVTDeadline {
public:
    explicit ZVTDeadline(int seconds);  // from now on; 0: never
    int getMillisecondsLeft() const;    // -1 if there is no deadline, as poll expects it

private:
    std::optional<std::chrono::steady_clock::time_point> d_end;
};

// Makes the system notice that the other machine is gone, even without a time-out. This takes a little longer than the minute after which another
// thread asks again (ZVTFetchCache). So if the machine is back by then, it answers that thread first, and does not count as silent.
void zvtNoticeLostMachine(int fd);

// A non-blocking TCP connection to a directory. Every wait ends at a deadline or on a stop. Failures throw noDirectory.
class ZVTDirectorySocket {
public:
    ZVTDirectorySocket(const ZVTString& host, int port, const ZVTDeadline& deadline, std::stop_token stop);
    ~ZVTDirectorySocket();
    ZVTDirectorySocket(const ZVTDirectorySocket&) = delete;
    ZVTDirectorySocket& operator=(const ZVTDirectorySocket&) = delete;

    int duplicate() const;  // a descriptor that the caller closes
    void waitForInput(const ZVTDeadline& deadline) const;
    bool hasBytes() const;  // false at the end of the stream too

private:
    int d_fd = -1;
    std::stop_token d_stop;
    bool d_hasFailedHere = false;  // for lack of descriptors or memory

    bool tryAddress(const addrinfo& address, const ZVTDeadline& deadline);
    bool waitFor(short events, const ZVTDeadline& deadline) const;
    int noteError(int result);
    [[noreturn]] void failToReach(const ZVTDeadline& deadline, const char* reason) const;
};
