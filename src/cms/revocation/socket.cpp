/*
 * Connects to a directory server without blocking longer than a deadline or a stop request allows.
 * The constructor tries the addresses of the host in turn, and they all share one deadline.
 * Connecting and waiting for input both go through waitFor. When they fail, the type of the
 * exception tells whether the server was silent, the cause was on our side, or neither.
 */
#include "cms/revocation/socket.h"

#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <memory>
#include <utility>

#include "cms/revocation/names.h"
#include "cms/revocation/silence.h"

ZVTDeadline::ZVTDeadline(int seconds) {
    // With 0 or less there is no end, and waits are unlimited.
    if (seconds > 0)
        d_end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
}

int ZVTDeadline::getMillisecondsLeft() const {
    // For poll, -1 means to wait without limit.
    if (!d_end)
        return -1;
    // Rounded up, so that 0 means that the time is really over: 0.4 ms left give 1, and waitFor
    // does not give up early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(*d_end - std::chrono::steady_clock::now());
    return static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, std::numeric_limits<int>::max()));
}

// Linux sends no keep-alives while sent bytes are unacknowledged. TCP_USER_TIMEOUT covers that case.
void zvtNoticeLostMachine(int fd) {
    // The first probe goes out after 65 s without traffic. At 70 s the connection is given up,
    // which agrees with zvtGetLongestSilence. Errors are ignored, since the connection also works
    // without these options.
    constexpr struct {
        int level, name, value;
    } options[] = {
        {SOL_SOCKET, SO_KEEPALIVE, 1}, {IPPROTO_TCP, TCP_KEEPIDLE, 65}, {IPPROTO_TCP, TCP_KEEPINTVL, 5}, {IPPROTO_TCP, TCP_USER_TIMEOUT, 70 * 1000}};
    for (const auto& option : options)
        setsockopt(fd, option.level, option.name, &option.value, sizeof option.value);
}

ZVTDirectorySocket::ZVTDirectorySocket(const ZVTString& host, int port, const ZVTDeadline& deadline, std::stop_token stop) : d_stop(std::move(stop)) {
    const std::shared_ptr<const addrinfo> addresses = zvtLookUp(host, port, deadline, d_stop);
    for (const addrinfo* address = addresses.get(); address != nullptr && !d_stop.stop_requested(); address = address->ai_next) {
        if (tryAddress(*address, deadline))
            return;
    }
    // No destructor runs after this exception, but tryAddress has already closed the descriptor of
    // each failed attempt.
    failToReach(deadline, "No connection");
}

ZVTDirectorySocket::~ZVTDirectorySocket() {
    close(d_fd);
}

bool ZVTDirectorySocket::tryAddress(const addrinfo& address, const ZVTDeadline& deadline) {
    d_fd = noteError(socket(address.ai_family, address.ai_socktype | SOCK_NONBLOCK | SOCK_CLOEXEC, address.ai_protocol));
    if (d_fd < 0)
        return false;
    zvtNoticeLostMachine(d_fd);
    int error = 0;
    socklen_t size = sizeof error;
    // The socket does not block, so EINPROGRESS is the normal case. This test needs noteError to
    // leave `errno` alone.
    const bool begun = noteError(connect(d_fd, address.ai_addr, address.ai_addrlen)) == 0 || errno == EINPROGRESS;
    // A failed connection also makes the socket ready, so SO_ERROR must tell the result.
    if (begun && waitFor(POLLOUT, deadline) && getsockopt(d_fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0) {
        d_hasFailedHere = false;  // a lack of descriptors or memory at an earlier address no longer matters
        return true;
    }
    close(std::exchange(d_fd, -1));
    return false;
}

int ZVTDirectorySocket::noteError(int result) {
    constexpr int own[] = {EMFILE, ENFILE, ENOMEM, ENOBUFS};
    if (result < 0 && std::ranges::find(own, errno) != std::end(own))
        d_hasFailedHere = true;
    return result;
}

void ZVTDirectorySocket::failToReach(const ZVTDeadline& deadline, const char* reason) const {
    // Comes first, because a shortage of our own says nothing about the server, even if the time
    // is over as well.
    if (d_hasFailedHere)
        throwError<ZVTAboutNobody<ZVTDIRException>>(ZVTError::noDirectory, reason);
    if (deadline.getMillisecondsLeft() == 0 && !d_stop.stop_requested())
        throwError<ZVTSilent<ZVTDIRException>>(ZVTError::noDirectory, reason);
    throwError<ZVTDIRException>(ZVTError::noDirectory, reason);
}

// The caller must close the result. Both descriptors share one connection, so a shutdown after a
// stop request ends it for both.
int ZVTDirectorySocket::duplicate() const {
    const int fd = fcntl(d_fd, F_DUPFD_CLOEXEC, 0);
    if (fd < 0)
        throwError<ZVTAboutNobody<ZVTDIRException>>(ZVTError::noDirectory, "No descriptor left");
    return fd;
}

void ZVTDirectorySocket::waitForInput(const ZVTDeadline& deadline) const {
    if (!waitFor(POLLIN, deadline))
        failToReach(deadline, "No answer in time");
}

bool ZVTDirectorySocket::hasBytes() const {
    char first = 0;
    // Peeking leaves the byte for the real reader. A closed connection gives 0 and an error -1, so
    // both count as no bytes.
    return recv(d_fd, &first, 1, MSG_PEEK | MSG_DONTWAIT) > 0;
}

// Checks the deadline before each wait, so that a server that keeps sending bytes cannot hold up the thread.
bool ZVTDirectorySocket::waitFor(short events, const ZVTDeadline& deadline) const {
    // A stop request shuts the socket down from another thread, which wakes poll. The socket then
    // looks ready, hence the second check of the stop token below.
    const std::stop_callback wake(d_stop, [this] { shutdown(d_fd, SHUT_RDWR); });
    pollfd wanted{d_fd, events, 0};
    for (int left = deadline.getMillisecondsLeft(); left != 0; left = deadline.getMillisecondsLeft()) {
        const int ready = poll(&wanted, 1, left);
        if (ready > 0 || (ready < 0 && errno != EINTR))
            return ready > 0 && !d_stop.stop_requested();
    }
    return false;
}
