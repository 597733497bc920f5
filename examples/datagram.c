#include "datagram.h"

#include <arpa/inet.h>
#include <errno.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>
#include <zvtssl.h>

static int is_passing(int error) {
    return error == EAGAIN || error == EINTR || error == ENOBUFS;
}

/* The route to the peer may be missing for a moment. The library repeats lost handshake messages, and the connection survives as long as its
 * application tolerates lost datagrams. */
static int is_lost(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH || error == ENETDOWN || error == EPERM;
}

static int read_datagram(void* soc, int fd, char* buffer, int length, void* userData) {
    ssize_t count = recv(fd, buffer, (size_t)length, 0);
    (void)soc, (void)userData;
    if (count > 0)
        return (int)count;
    /* Anyone can send an empty datagram, but a result of 0 would tell the library that the peer has closed. EMSGSIZE is a router's report on an
     * earlier write: that datagram is lost, and the next write of its size will be refused. */
    return count == 0 || errno == EMSGSIZE || is_lost(errno) || is_passing(errno) ? ZVT_IO_WOULD_BLOCK : -1;
}

static int write_datagram(void* soc, int fd, char* buffer, int length, void* userData) {
    ssize_t count = send(fd, buffer, (size_t)length, 0);
    (void)soc, (void)userData;
    if (count >= 0)
        return (int)count;
    if (is_lost(errno)) /* like a loss further on; after "would block", the write would be repeated without a pause until the route is back */
        return length;
    return errno == EMSGSIZE ? ZVT_IO_DATAGRAM_TOO_LARGE : is_passing(errno) ? ZVT_IO_WOULD_BLOCK : -1;
}

int use_datagrams(void* env) {
    enum { pathMtu = 1232 }; /* fits every IPv6 path, and nearly every other */
    DtlsIoCallbackRecord callbacks = {ZVT_DTLS_IO_VERSION, read_datagram, write_datagram};
    int code = zvt_attribute_set_callback(env, ZVT_DTLS_IO_CALLBACK, &callbacks);
    if (code == 0)
        code = zvt_attribute_set_numeric_value(env, ZVT_DTLS_PMTU, pathMtu);
    if (code == 0) /* the handshake returns whenever no datagram has arrived */
        code = zvt_attribute_set_enum(env, ZVT_USE_IO_EVENTS_HANDSHAKE, ZVT_TRUE);
    return code;
}

int open_datagram_listener(int port) {
    struct sockaddr_in address = {0};
    const struct timeval limit = {0, datagramWaitMilliseconds * 1000};
    int fd = socket(AF_INET, SOCK_DGRAM, 0), on = 1;
    address.sin_family = AF_INET;
    address.sin_port = htons((unsigned short)port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (port != 0) /* the sockets of all clients share a given port, but a port chosen by the system must not be in use */
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    if (fd >= 0 && bind(fd, (struct sockaddr*)&address, sizeof address) != 0) {
        close(fd);
        return -1;
    }
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return fd;
}

/* The listener itself becomes the client's socket, together with its unread datagrams, and a new listener takes its place. Hellos of other clients
 * among these datagrams get no proper answer, and are sent again. */
int accept_datagram_client(int* listener) {
    enum { handshakeRecord = 22, messageTypeAt = 13, clientHello = 1 };
    unsigned char start[messageTypeAt + 1];
    struct sockaddr_in own, client;
    socklen_t ownSize = sizeof own, clientSize = sizeof client;
    int fd = *listener, next;

    ssize_t count = recvfrom(fd, start, sizeof start, MSG_PEEK, (struct sockaddr*)&client, &clientSize);
    if (count < 0)
        return -1;
    if (count < (ssize_t)sizeof start || start[0] != handshakeRecord || start[messageTypeAt] != clientHello) {
        recv(fd, start, sizeof start, 0); /* for example a late datagram of a closed connection */
        errno = EAGAIN;
        return -1;
    }
    if (getsockname(fd, (struct sockaddr*)&own, &ownSize) != 0 || (next = open_datagram_listener(ntohs(own.sin_port))) < 0)
        return -1;
    *listener = next;
    if (connect(fd, (struct sockaddr*)&client, clientSize) == 0)
        return fd;
    close(fd);
    return -1;
}
