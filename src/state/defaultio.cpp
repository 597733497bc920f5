// The default I/O functions, used until the application sets its own: plain calls on the socket descriptor.

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "cms/base/trace.h"
#include "state/settings.h"

namespace {

constexpr int readable = 1, writable = 0;
constexpr int longestWait = 90;  // seconds

bool isTemporary(int error) {
    return error == EINTR || error == EAGAIN || error == EINPROGRESS;
}

// A negative time-out waits without limit. After a time-out, errno is ETIMEDOUT.
bool isSocketReady(int fd, int direction, int milliseconds) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "isSocketReady");
    const short wanted = direction == readable ? POLLIN : POLLOUT;
    for (;;) {
        pollfd entry{fd, wanted, 0};
        const int result = poll(&entry, 1, milliseconds);
        if (result > 0)
            return (entry.revents & (wanted | POLLHUP | POLLERR)) != 0;
        if (result == 0) {
            errno = ETIMEDOUT;
            return false;
        }
        const int error = errno;
        traceMessage([&](std::ostream& out) { out << "poll errCode " << error; }, ZVTTraceMask::failure);
        errno = error;
        if (!isTemporary(error))
            return false;
    }
}

// Waits for the descriptor before each try, and retries after temporary errors.
template <class Transfer>
int transferWhenReady(const char* name, int fd, int direction, const char* failure, Transfer transfer) {
    TraceFunctionGuard guard(ZVTTraceMask::library, name);
    while (isSocketReady(fd, direction, longestWait * 1000)) {
        const auto moved = transfer();
        if (moved >= 0)
            return static_cast<int>(moved);
        const int error = errno;
        traceMessage([&](std::ostream& out) { out << failure << error; }, ZVTTraceMask::failure);
        errno = error;
        if (!isTemporary(error))
            break;
    }
    return -1;
}

}  // namespace

int defREAD(int fd, char* buffer, int length, void*) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defREAD");
    return static_cast<int>(recv(fd, buffer, static_cast<std::size_t>(length), 0));
}

// Without MSG_NOSIGNAL, a write to a closed connection would raise SIGPIPE, and end an application that does not handle it.
int defWRITE(int fd, char* buffer, int length, void*) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defWRITE");
    return static_cast<int>(send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL));
}

int defREAD_KALDO(int fd, char* buffer, int length, void*) {
    return transferWhenReady("defREAD_KALDO", fd, readable, "recv errCode ", [&] { return recv(fd, buffer, static_cast<std::size_t>(length), 0); });
}

int defWRITE_KALDO(int fd, char* buffer, int length, void*) {
    return transferWhenReady("defWRITE_KALDO", fd, writable, "send errCode ",
                             [&] { return send(fd, buffer, static_cast<std::size_t>(length), MSG_NOSIGNAL); });
}

// The peer's IPv4 address as it is stored in memory. Other addresses do not fit into an int.
int defgetpeerid(int fd) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defgetpeerid");
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (getpeername(fd, reinterpret_cast<sockaddr*>(&address), &length) != 0 || address.ss_family != AF_INET)
        return ZVT_PEERID_NOT_SET_ERROR;
    sockaddr_in peer;
    std::memcpy(&peer, &address, sizeof peer);
    int id;
    static_assert(sizeof id == sizeof peer.sin_addr);
    std::memcpy(&id, &peer.sin_addr, sizeof id);
    return id;
}

int defSetSocketOptions() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defSetSocketOptions");
    return 0;
}

void defChangeSessionType(int*, const char*) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defChangeSessionType");
}
void defaultCipherHighwaterCallback(void*, int, void*) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "defaultCipherHighwaterCallback");
}
