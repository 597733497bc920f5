// In TLS 1.3, a client may send its closing alert right after its request, and then read until the server's closing alert. Many servers close the
// connection without ZVT_SOC_SHUTDOWN. The library then sends the alert for them, but only if the whole answer has been sent.

#include <fcntl.h>

#include "support/process.h"
#include "tls13/messages/ends.h"

namespace {

constexpr int cleanEnd = 1;

int writeElsewhere(int fd, char* buffer, int length, void*) {
    return static_cast<int>(::write(fd, buffer, static_cast<std::size_t>(length)));
}

class Farewells : public ::testing::Test {
protected:
    Environment serving{ZVT_SERVER_SESSION, TestKeys::get().serverKeys, onlyTLS13()};
    Environment calling{ZVT_CLIENT_SESSION, TestKeys::get().trust, onlyTLS13()};
    std::pair<int, int> sockets = socketPair();
    Connection server{serving, sockets.first}, client{calling, sockets.second};

    void exchange() {
        std::thread peer([&] { EXPECT_OK(server.handshake()); });
        EXPECT_OK(client.handshake());
        peer.join();
        EXPECT_OK(client.write("request"));
        EXPECT_OK(client.shutdown());
        EXPECT_EQ(server.read(7), "request");
        EXPECT_EQ(server.readCode(), ZVT_ERROR_SOCKET_CLOSED);
        EXPECT_OK(server.write("answer"));
        EXPECT_EQ(client.read(6), "answer");
    }
    void closeDescriptor() { ::close(std::exchange(server.fd, -1)); }
    bool findsCleanEnd() {
        closeDescriptor();
        char data[10000];
        int code = 0, count = 0, alert = 0;
        while (code == 0)
            code = zvt_secure_soc_read(client.handle, data, sizeof data, &count);
        EXPECT_EQ(code, ZVT_ERROR_SOCKET_CLOSED);
        return zvt_attribute_get_numeric_value(client.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &alert) == 0 && alert == cleanEnd;
    }
};

TEST_F(Farewells, AreSaidByTheClose) {
    exchange();
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    EXPECT_TRUE(findsCleanEnd());
}

TEST_F(Farewells, AreSaidOnce) {
    exchange();
    EXPECT_OK(server.shutdown());
    EXPECT_EQ(client.readCode(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    char byte;
    EXPECT_EQ(recv(client.fd, &byte, 1, MSG_DONTWAIT), -1);
}

// When an application closes a connection, the data of its I/O functions may be gone already. So the close does not call them, and no alert is sent.
TEST_F(Farewells, LeaveTheApplicationsFunctionsAlone) {
    IoCallbackRecord transport{nullptr, writeElsewhere, nullptr, nullptr, nullptr};
    EXPECT_OK(zvt_attribute_set_callback(server.handle, ZVT_IO_CALLBACK, &transport));
    exchange();
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    EXPECT_FALSE(findsCleanEnd());
}

TEST_F(Farewells, HideNoPartOfAWrite) {
    exchange();
    EXPECT_EQ(fcntl(server.fd, F_SETFL, O_NONBLOCK), 0);
    const std::string tooMuch(4'000'000, 'a');
    int written = 0;
    EXPECT_EQ(zvt_secure_soc_write(server.handle, tooMuch.data(), static_cast<int>(tooMuch.size()), &written), ZVT_WOULD_BLOCK);
    char data[10000];
    EXPECT_OK(zvt_secure_soc_read(client.handle, data, sizeof data, &written));  // makes room in the socket
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    EXPECT_FALSE(findsCleanEnd());
}

TEST_F(Farewells, HideNoWriteThatHasNotBegun) {
    exchange();
    const int usual = dup(server.fd);
    const auto [full, far] = socketPair();
    const std::string filler(100'000, 'a');
    EXPECT_EQ(fcntl(full, F_SETFL, O_NONBLOCK), 0);
    while (send(full, filler.data(), filler.size(), 0) > 0) {
    }
    EXPECT_EQ(dup2(full, server.fd), server.fd);
    EXPECT_EQ(zvt_secure_soc_misc(server.handle, ZVT_SOC_RENEGOTIATE), ZVT_WOULD_BLOCK);
    int written = 0;
    EXPECT_EQ(zvt_secure_soc_write(server.handle, "more", 4, &written), ZVT_WOULD_BLOCK);
    EXPECT_EQ(dup2(usual, server.fd), server.fd);  // there is room in the socket again
    EXPECT_OK(zvt_secure_soc_misc(server.handle, ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    for (const int fd : {usual, full, far})
        ::close(fd);
    EXPECT_FALSE(findsCleanEnd());
}

// Some programs close the descriptor before the connection. Another thread may have got the same number since then, and its peer must not receive the
// alert.
TEST_F(Farewells, DoNotReachWhoHasTheNumberNow) {
    exchange();
    const auto [near, far] = socketPair();
    EXPECT_EQ(dup2(near, server.fd), server.fd);
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
    char byte;
    EXPECT_EQ(recv(far, &byte, 1, MSG_DONTWAIT), -1);
    ::close(near);
    ::close(far);
    EXPECT_FALSE(findsCleanEnd());
}

// Some programs open a new socket, get the same descriptor number, and use the old handle for another handshake. The new peer must not receive the
// alert of the old connection.
TEST_F(Farewells, AreNoGreeting) {
    exchange();
    const auto [near, far] = socketPair();
    EXPECT_EQ(dup2(near, server.fd), server.fd);
    ::close(near);
    Connection next(calling, far);
    std::thread peer([&] { EXPECT_OK(server.handshake()); });
    EXPECT_OK(next.handshake());
    peer.join();
}

TEST_F(Farewells, WaitForNobody) {
    exchange();
    std::string filler(100'000, 'a');
    while (send(server.fd, filler.data(), filler.size(), MSG_DONTWAIT) > 0) {
    }
    EXPECT_OK(zvt_secure_soc_close(&server.handle));
}

// If the server begins another handshake on the same stream, the client may still be waiting for the closing alert of the first connection. So the
// alert is sent first.
TEST_F(Farewells, GoBeforeAnotherHandshake) {
    exchange();
    std::thread peer([&] { EXPECT_OK(server.handshake()); });
    EXPECT_EQ(client.readCode(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_OK(client.handshake());
    peer.join();
    EXPECT_OK(client.write("again"));
    EXPECT_EQ(server.read(5), "again");
}

// The server's tickets are still unread in the client's socket. If the application closed the socket now, the system would reset the connection, and
// the server might lose the request. So the close takes the tickets out, but leaves the application's own data.
TEST_F(Farewells, TakeTicketsOutOfTheSocketAndNothingElse) {
    const Settings tickets = onlyTLS13({{ZVT_SSL_EXTN_SESSIONTICKET_ENABLE, 1}});
    const Environment issuing(ZVT_SERVER_SESSION, TestKeys::get().serverKeys, tickets);
    const Environment collecting(ZVT_CLIENT_SESSION, TestKeys::get().trust, tickets);
    const auto [near, far] = socketPair();
    Connection visitor(collecting, near, {{ZVT_PEER_ID, std::string("host")}}), host(issuing, far);
    std::thread peer([&] { EXPECT_OK(host.handshake()); });
    EXPECT_OK(visitor.handshake());
    peer.join();
    const std::string plain("\x17\0\0\0\1x", 6);  // has the type and the length of a record, but not the version
    EXPECT_EQ(::write(far, plain.data(), plain.size()), 6);
    EXPECT_OK(zvt_secure_soc_close(&visitor.handle));
    char rest[10000];
    EXPECT_EQ(recv(near, rest, sizeof rest, MSG_DONTWAIT), 6);
}

// The application has closed the descriptor first, and another connection has its number now.
TEST_F(Farewells, TakeNothingOutOfAnotherSocket) {
    exchange();
    const auto [near, far] = socketPair();
    const std::string record("\x17\x03\x03\x00\x01x", 6);
    EXPECT_EQ(::write(far, record.data(), record.size()), 6);
    EXPECT_EQ(dup2(near, client.fd), client.fd);
    ::close(near);
    EXPECT_OK(zvt_secure_soc_close(&client.handle));
    char rest[10];
    EXPECT_EQ(recv(client.fd, rest, sizeof rest, MSG_DONTWAIT), 6);
    ::close(far);
}

}  // namespace
