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

/* The way to the peer may be gone for a moment. The library sends again what a handshake has lost, and a connection outlives all that its
 * application can bear. */
static int is_lost(int error) {
    return error == ENETUNREACH || error == EHOSTUNREACH || error == ENETDOWN || error == EPERM;
}

static int read_datagram(void* soc, int fd, char* buffer, int length, void* userData) {
    ssize_t count = recv(fd, buffer, (size_t)length, 0);
    (void)soc, (void)userData;
    if (count > 0)
        return (int)count;
    /* Anybody can send an empty datagram, and 0 would tell the library that the peer has closed. EMSGSIZE is a router's report on an
     * earlier write: that datagram is lost, and the next one of its size is refused when it is written. */
    return count == 0 || errno == EMSGSIZE || is_lost(errno) || is_passing(errno) ? ZVT_IO_WOULD_BLOCK : -1;
}

static int write_datagram(void* soc, int fd, char* buffer, int length, void* userData) {
    ssize_t count = send(fd, buffer, (size_t)length, 0);
    (void)soc, (void)userData;
    if (count >= 0)
        return (int)count;
    if (is_lost(errno)) /* as if further on; a blocked write would be tried without a pause until the way is back */
        return length;
    return errno == EMSGSIZE ? ZVT_IO_DATAGRAM_TOO_LARGE : is_passing(errno) ? ZVT_IO_WOULD_BLOCK : -1;
}

int use_datagrams(void* env) {
    enum { pathMtu = 1232 }; /* what every IPv6 path carries, and nearly every other */
    DtlsIoCallbackRecord callbacks = {ZVT_DTLS_IO_VERSION, read_datagram, write_datagram};
    int code = zvt_attribute_set_callback(env, ZVT_DTLS_IO_CALLBACK, &callbacks);
    if (code == 0)
        code = zvt_attribute_set_numeric_value(env, ZVT_DTLS_PMTU, pathMtu);
    if (code == 0) /* the handshake comes back whenever nothing has arrived */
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
    if (port != 0) /* the sockets of all clients share the port; one that the system chooses shall be nobody else's */
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    if (fd >= 0 && bind(fd, (struct sockaddr*)&address, sizeof address) != 0) {
        close(fd);
        return -1;
    }
    setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return fd;
}

/* The listener itself becomes the client's socket, with all that waits in it, and a new one takes its place. Hellos of other clients that are
 * among them get no good answer, and are sent again. */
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
        recv(fd, start, sizeof start, 0); /* a straggler of a connection that is over, for instance */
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
