/*
 * Opens a TCP socket on loopback for peers of the tests. The address is bound with port 0, so the
 * kernel picks a free port, and getsockname must follow bind to learn it. Without a peer, accept
 * returns -1.
 */
#include "peers/authority.h"

#include <arpa/inet.h>
#include <netinet/in.h>

Listener::Listener() : d_fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    EXPECT_EQ(bind(d_fd, reinterpret_cast<sockaddr*>(&address), length), 0);
    EXPECT_EQ(listen(d_fd, 64), 0);
    limitWaits(d_fd);  // a peer that never comes must fail the test, not hold it up
    getsockname(d_fd, reinterpret_cast<sockaddr*>(&address), &length);
    d_port = ntohs(address.sin_port);
}

int Listener::accept() const {
    const int fd = ::accept4(d_fd, nullptr, nullptr, SOCK_CLOEXEC);
    EXPECT_GE(fd, 0) << "nobody has connected";
    if (fd >= 0)
        limitWaits(fd);
    return fd;
}
