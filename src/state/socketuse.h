#pragma once

#include <cstdint>

// Which process uses which socket. Before the library sends or reads anything on its own account, it checks that this is still true: the number of
// a closed descriptor is soon reused, and after a fork, it is unknown which of the two processes will continue the connection, until one of them
// writes.
struct SocketUse {
    std::uint64_t process = 0, device = 0, inode = 0;  // all 0 without a descriptor
    std::uint32_t forks = 0;

    static SocketUse ofThisProcess(int fd);
    void takeOver();             // by this process, whichever used it before
    bool isStill(int fd) const;  // false without a descriptor
    bool operator==(const SocketUse&) const = default;
};
