/*
 * Checks the I/O functions that serve a connection when the application sets none of its own,
 * against real sockets of the system. Connected local pairs show single reads and writes and the
 * wait of the timed read, and a TCP connection over loopback shows how the peer id is derived.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>

#include "state/settings.h"

namespace {

// Owns both ends of a connected pair. hangUp marks its end with -1, so that the destructor does
// not close a number that may belong to another descriptor by then.
struct SocketPair {
    int fd[2] = {-1, -1};
    SocketPair() { EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, fd), 0); }
    ~SocketPair() {
        close(fd[0]);
        if (fd[1] >= 0)
            close(fd[1]);
    }
    void hangUp() {
        close(fd[1]);
        fd[1] = -1;
    }
};

}  // namespace

TEST(DefaultIO, ReadsAndWritesOnce) {
    SocketPair pair;
    char buffer[4] = {};
    // Without this the first read, on an empty socket, would block for ever.
    fcntl(pair.fd[0], F_SETFL, O_NONBLOCK);
    EXPECT_EQ(defREAD(pair.fd[0], buffer, 4, nullptr), -1);
    EXPECT_EQ(errno, EAGAIN);
    EXPECT_EQ(defWRITE(pair.fd[1], const_cast<char*>("abcd"), 4, nullptr), 4);
    EXPECT_EQ(defREAD(pair.fd[0], buffer, 4, nullptr), 4);
    pair.hangUp();
    EXPECT_EQ(defREAD(pair.fd[0], buffer, 4, nullptr), 0);
    for (auto* write : {defWRITE, defWRITE_KALDO}) {  // without a SIGPIPE, which would end the program
        EXPECT_EQ(write(pair.fd[0], buffer, 4, nullptr), -1);
        EXPECT_EQ(errno, EPIPE);
    }
}

TEST(DefaultIO, TheTimedReadWaitsForData) {
    SocketPair pair;
    // A plain read would fail at once with EAGAIN here, so the result of 1 shows that the timed
    // read waited for the writer.
    fcntl(pair.fd[0], F_SETFL, O_NONBLOCK);
    std::thread writer([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_EQ(send(pair.fd[1], "x", 1, 0), 1);
    });
    char buffer[4];
    EXPECT_EQ(defREAD_KALDO(pair.fd[0], buffer, 4, nullptr), 1);
    writer.join();
    EXPECT_EQ(defREAD_KALDO(-1 + 100000, buffer, 4, nullptr), -1);  // no such descriptor
}

TEST(DefaultIO, ThePeerIdIsAnIPv4Address) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0), client = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    // Port 0 let the system choose a free port, which is read back for connect.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    EXPECT_EQ(defgetpeerid(client), ZVT_PEERID_NOT_SET_ERROR);
    ASSERT_EQ(connect(client, reinterpret_cast<sockaddr*>(&address), length), 0);
    const int id = defgetpeerid(client);
    // Compared as bytes in memory, so the id is in network order on every machine.
    EXPECT_EQ(std::memcmp(&id, "\x7F\0\0\1", 4), 0);
    close(client);
    close(listener);

    SocketPair local;
    // Connected, but not over IPv4.
    EXPECT_EQ(defgetpeerid(local.fd[0]), ZVT_PEERID_NOT_SET_ERROR);
}
