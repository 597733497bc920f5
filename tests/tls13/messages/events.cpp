// Two ends of the library over a transport that transfers a few bytes at a time and blocks after each call.

#include <fcntl.h>

#include <algorithm>
#include <chrono>
#include <map>

#include "support/process.h"
#include "tls13/messages/ends.h"

namespace {

// Every second call on a descriptor transfers data. Single bytes would soon fill the socket, because each one takes a buffer.
constexpr int most = 13;
// Calls 1, 3, 5 and so on for one descriptor and direction report that they would block. The calls
// between them run the move.
template <class Move>
int trickle(int fd, bool isWriting, Move move) {
    // The direction belongs to the key, so that a read does not use up the turn of a write. The
    // map has no lock: the test that installs these callbacks drives both ends from one thread.
    static std::map<std::pair<int, bool>, bool> blocked;
    bool& isBlocked = blocked[{fd, isWriting}];
    // The map creates a missing entry as false, so the very first call already blocks.
    isBlocked = !isBlocked;
    if (isBlocked)
        return ZVT_IO_WOULD_BLOCK;
    const ssize_t moved = move();
    // A failure of recv or send counts as blocked, whatever its cause. A result of 0 passes
    // through, because for recv it is the end of the stream.
    return moved < 0 ? ZVT_IO_WOULD_BLOCK : static_cast<int>(moved);
}
int readSlowly(int fd, char* buffer, int length, void*) {
    return trickle(fd, false, [&] { return ::recv(fd, buffer, static_cast<std::size_t>(std::min(length, most)), MSG_DONTWAIT); });
}
int writeSlowly(int fd, char* buffer, int length, void*) {
    return trickle(fd, true, [&] { return ::send(fd, buffer, static_cast<std::size_t>(std::min(length, most)), MSG_DONTWAIT | MSG_NOSIGNAL); });
}

// With these codes a call is only interrupted and has to be repeated. Other codes are final, 0 as
// well as errors.
bool isEvent(int code) {
    return code == ZVT_EVENT_IO_WANT_READ || code == ZVT_EVENT_IO_WANT_WRITE || code == ZVT_EVENT_WANT_VALIDATE || code == ZVT_EVENT_WANT_HANDSHAKE;
}

// Repeats the calls of both ends in turns until neither is interrupted.
template <class First, class Second>
std::pair<int, int> drive(First first, Second second) {
    // Both start as interrupted, so that each call runs at least once.
    int a = ZVT_EVENT_IO_WANT_READ, b = a;
    // The limit turns a standstill into a failure: an end that is still interrupted after a
    // million rounds returns its event, which differs from the expected final code.
    for (int i = 0; i < 1000000 && (isEvent(a) || isEvent(b)); ++i) {
        // An end with a final code is not called again, so its code survives while the other end
        // catches up.
        if (isEvent(a))
            a = first();
        if (isEvent(b))
            b = second();
    }
    return {a, b};
}
const std::pair<int, int> bothDone{0, 0};

class TrickleTest : public ::testing::Test {
protected:
    const TestKeys& authority = TestKeys::get();
    std::pair<int, int> sockets = socketPair();

    static void slowDown(const Connection& connection) {
        IoCallbackRecord record{readSlowly, writeSlowly, nullptr, nullptr, nullptr};
        EXPECT_OK(zvt_attribute_set_callback(connection.handle, ZVT_IO_CALLBACK, &record));
    }
    // Sends a text from one end to the other, while both block all the time.
    static void transfer(Connection& from, Connection& to, const std::string& text) {
        std::string received;
        bool isWriteOpen = false;
        int written = 0;
        const auto write = [&] {  // after the first call the library owns the bytes
            const int code =
                zvt_secure_soc_write(from.handle, isWriteOpen ? nullptr : text.data(), isWriteOpen ? 0 : static_cast<int>(text.size()), &written);
            isWriteOpen = true;
            return code;
        };
        // A read may succeed with only a part of the text. If 3 of the 5 bytes of "there" have
        // arrived, code 0 becomes an event, and drive() reads again until all 5 are there.
        const auto read = [&] {
            char buffer[256];
            int count = 0;
            const int code = zvt_secure_soc_read(to.handle, buffer, sizeof buffer, &count);
            received.append(buffer, static_cast<std::size_t>(std::max(count, 0)));
            return code == 0 && received.size() < text.size() ? ZVT_EVENT_IO_WANT_READ : code;
        };
        EXPECT_EQ(drive(write, read), bothDone);
        EXPECT_EQ(received, text);
        // Repeated calls pass a length of 0, but the count must still cover the whole text.
        EXPECT_EQ(written, static_cast<int>(text.size()));
    }
};

TEST_F(TrickleTest, wholeConnection) {
    // One thread serves both ends. The handshake must therefore return an event instead of
    // waiting, or the other end would never get its turn.
    const Settings events = onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    const Environment serverSide(ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL, authority.serverKeys, events);
    const Environment clientSide(ZVT_CLIENT_SESSION, authority.clientKeys, events);
    Connection server(serverSide, sockets.first), client(clientSide, sockets.second);
    slowDown(server);
    slowDown(client);

    ASSERT_EQ(drive([&] { return client.handshake(); }, [&] { return server.handshake(); }), bothDone);
    transfer(client, server, "there");
    transfer(server, client, "and back");

    const std::string chain = getText(server.handle, ZVT_PEER_CERT_CHAIN);
    EXPECT_FALSE(chain.empty());
    for (int i = 0; i < 6; ++i) {
        // Only the server is called here, so the request must be complete without an answer. The
        // client meets it in the transfers below, and its certificate must give the same chain
        // each time.
        int code = zvt_secure_soc_misc(server.handle, ZVT_SOC_REQUEST_CERTIFICATE);
        while (isEvent(code))
            code = zvt_secure_soc_misc(server.handle, ZVT_SOC_REQUEST_CERTIFICATE);
        ASSERT_EQ(code, 0) << "request " << i;
        transfer(server, client, "who is it?");
        transfer(client, server, "still me");
        EXPECT_EQ(getText(server.handle, ZVT_PEER_CERT_CHAIN), chain);
    }

    int code = client.shutdown();
    // An interrupted shutdown continues through handshake(). As drive() calls this at least once,
    // a code that is already final is returned without another call.
    const auto finishShutdown = [&] { return isEvent(code) ? code = client.handshake() : code; };
    EXPECT_EQ(drive(finishShutdown, [&] { return server.readCode(); }), std::make_pair(0, ZVT_ERROR_SOCKET_CLOSED));
}

// The time-out for blocked sockets is only for older versions. In TLS 1.3, a program that waits for several connections must get its event at once.
TEST_F(TrickleTest, blockedCallsReturnAtOnce) {
    const Environment clientSide(ZVT_CLIENT_SESSION, authority.trust, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_SKIO_TIMEOUT, 3000}}));
    Connection client(clientSide, sockets.first);
    ASSERT_EQ(fcntl(client.fd, F_SETFL, O_NONBLOCK), 0);
    const auto start = std::chrono::steady_clock::now();
    // Nobody serves the other socket, so after its hello the client can only wait for input.
    EXPECT_EQ(client.handshake(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(900));
    ::close(sockets.second);
}

// Without events, a blocked write returns "would block", and the application repeats it with the same bytes.
TEST_F(TrickleTest, repeatedWriteSendsNothingTwice) {
    const Environment serverSide(ZVT_SERVER_SESSION, authority.serverKeys, onlyTLS13());
    const Environment clientSide(ZVT_CLIENT_SESSION, authority.trust, onlyTLS13());
    Connection server(serverSide, sockets.first), client(clientSide, sockets.second);
    int result = -1;
    std::thread other([&] { result = server.handshake(); });
    ASSERT_OK(client.handshake());
    other.join();
    ASSERT_OK(result);

    // The handshake above has no events and needs blocking sockets and two threads. From here on
    // one thread serves both ends, so no call may block.
    for (const int fd : {server.fd, client.fd})
        ASSERT_EQ(fcntl(fd, F_SETFL, O_NONBLOCK), 0);
    std::string text(3000000, ' ');
    // The letters begin with a, b, c, e, f, h and repeat after 130 bytes. A full record of 16384
    // bytes is no multiple of that, so one that is lost or sent twice shifts all that follows.
    for (std::size_t i = 0; i < text.size(); ++i)
        text[i] = static_cast<char>('a' + i * 7 / 5 % 26);
    std::string received;
    int repeats = 0;
    // The write can be complete while bytes are still on their way, so the loop also waits for the
    // last of them.
    for (int written = 0, code = -1; code != 0 || received.size() < text.size();) {
        if (code != 0) {
            code = zvt_secure_soc_write(client.handle, text.data(), static_cast<int>(text.size()), &written);
            ASSERT_TRUE(code == 0 || code == ZVT_WOULD_BLOCK) << code;
            repeats += code != 0;
        }
        char buffer[20000];
        int count = 0, readCode = 0;
        // Reading until nothing is left makes room in the socket for the next attempt to write.
        while ((readCode = zvt_secure_soc_read(server.handle, buffer, sizeof buffer, &count)) == 0)
            received.append(buffer, static_cast<std::size_t>(count));
        ASSERT_EQ(readCode, ZVT_WOULD_BLOCK);
    }
    // Without several blocked attempts the test would not have repeated anything.
    EXPECT_GT(repeats, 1);
    // A comparison with EXPECT_EQ would print the long texts when they differ.
    EXPECT_TRUE(received == text) << received.size();
}

}  // namespace
