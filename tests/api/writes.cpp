// What a write answers is what has become of its bytes.

#include "api/wire.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/handle.h"
#include "state/registry.h"

namespace {

struct Writes : ::testing::TestWithParam<WireKind> {
    const WireKind kind = GetParam();
    Wire wire{kind};
    WireEnd &server = wire.server, &client = wire.client;
};
INSTANTIATE_TEST_SUITE_P(Older, Writes, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Newest, Writes, ::testing::ValuesIn(tls13Kinds), ::testing::PrintToStringParamName());

TEST_P(Writes, NoneFollowsOneThatFailed) {
    wire.up.room = 10;
    wire.up.fullErrno = EINTR;
    EXPECT_EQ(client.write("the first, cut short"), ZVT_ERROR_IO);
    wire.up.room = Pipe::unlimited;
    EXPECT_EQ(client.write("the second"), ZVT_INVALID_STATE);
    EXPECT_EQ(client.write(""), ZVT_INVALID_STATE);
    EXPECT_OK(server.write("reading goes on"));
    client.read();
    EXPECT_EQ(client.received, "reading goes on");
}

TEST_P(Writes, ABlockedOneArrivesOnce) {
    wire.up.room = 10;
    EXPECT_EQ(client.write("one,"), kind.blockedWrite());
    if (kind.events == Events::off) {
        wire.up.room = Pipe::unlimited;
        EXPECT_EQ(client.write(""), kind.isTLS13 ? ZVT_OK : ZVT_INVALID_BUFFER_SIZE);
        EXPECT_OK(client.write("one,"));
        EXPECT_OK(client.write("two"));
    } else {
        EXPECT_EQ(client.write("two"), ZVT_EVENT_IO_WANT_WRITE);
        EXPECT_EQ(client.write(""), ZVT_EVENT_IO_WANT_WRITE);
        wire.up.room = Pipe::unlimited;
        EXPECT_OK(client.write(""));
        EXPECT_EQ(client.written, 7);
    }
    wire.settle();
    EXPECT_EQ(server.received, "one,two");
}

// One entry for each would make the queue slow: whenever its first one leaves, all the others move up.
TEST_P(Writes, ManyShortOnesBehindABlockedOneWaitInFewPieces) {
    if (kind.events == Events::off)
        return;  // nothing is taken behind a blocked write
    std::string sent;
    wire.up.room = 10;
    for (int i = 0; i < 3000; ++i) {
        sent += std::to_string(i);
        ASSERT_EQ(client.write(std::to_string(i)), ZVT_EVENT_IO_WANT_WRITE);
    }
    EXPECT_LT(HandleRegistry::instance().connection(client.handle)->sslHandle->output.blockedFragments.size(), 30U);
    wire.up.room = Pipe::unlimited;
    EXPECT_OK(client.write(""));
    wire.settle();
    EXPECT_EQ(server.received, sent);
}

TEST_P(Writes, AnAnswerDoesNotMoveTheBytesThatAreLeaving) {
    if (!kind.isTLS13)
        return;
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    wire.up.onWrite = [&] { EXPECT_PRED1(isWait, client.read()); };  // queues the answer to that key update
    EXPECT_OK(client.write("one,"));
    EXPECT_OK(client.write("two"));
    wire.settle();
    EXPECT_EQ(server.received, "one,two");
}

TEST_P(Writes, OneBehindTheAnswerToAClosingAlertDoesNotHideTheClose) {
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    wire.down.onWrite = [&] { std::thread([&] { EXPECT_EQ(server.write("too late"), ZVT_ERROR_SSL_CLOSED); }).join(); };
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_FALSE(wire.down.onWrite);
}

TEST(OlderWrites, ATimeOutIsAFailureOfTheTransport) {
    static int answer;
    int (*const giveUp)(void*, int, int, long, int, int) = [](void*, int, int, long, int, int) { return answer; };
    for (const int number : {-1, -2, -21, -77, ZVT_IO_WOULD_BLOCK}) {
        answer = number;
        Wire wire({false, Events::off});
        HandleRegistry::instance().connection(wire.client.handle)->settings.ioCallbacks.ioWouldBlock = giveUp;
        wire.up.room = 0;
        EXPECT_EQ(wire.client.write("late"), number == ZVT_IO_WOULD_BLOCK ? ZVT_WOULD_BLOCK : ZVT_ERROR_IO) << number;
    }
}

// ---- During a renegotiation ----

TEST(WritesInARenegotiation, LeaveAtOnceWhereHandshakesBlock) {
    Wire wire({false, Events::off}, {false, Events::handshakes});
    EXPECT_EQ(wire.client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(wire.server.read(), ZVT_WOULD_BLOCK);
    const std::size_t flight = wire.down.bytes.size();
    EXPECT_OK(wire.server.write("answer"));
    EXPECT_GT(wire.down.bytes.size(), flight);
    wire.settle();
    EXPECT_EQ(wire.client.received, "answer");
}

// Other implementations take nothing between these two messages.
TEST(WritesInARenegotiation, NeverComeBetweenChangeCipherSpecAndFinished) {
    Wire wire({false, Events::off}, {false, Events::handshakes});
    EXPECT_EQ(wire.client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    wire.server.read();
    wire.client.read();
    const char last = wire.up.bytes.back();  // of the client's Finished
    wire.up.bytes.pop_back();
    EXPECT_EQ(wire.server.read(), ZVT_WOULD_BLOCK);
    EXPECT_OK(wire.server.write("between"));
    EXPECT_EQ(std::ranges::count(wire.down.recordTypes(), ContentType::applicationData), 1);
    EXPECT_EQ(std::ranges::count(wire.down.recordTypes(), ContentType::changeCipherSpec), 0);
    wire.up.bytes.push_back(last);
    wire.settle();
    EXPECT_EQ(wire.client.received, "between");
}

struct KeptWrites : ::testing::Test {
    Wire wire{{false, Events::handshakes}};
    WireEnd &server = wire.server, &client = wire.client;

    void SetUp() override {
        ASSERT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
        ASSERT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    }
};

TEST_F(KeptWrites, LeaveWithTheWriteThatEndsTheHandshake) {
    EXPECT_EQ(server.write("kept"), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_EQ(server.write(""), ZVT_EVENT_IO_WANT_READ);
    client.read();
    EXPECT_OK(server.write(""));
    EXPECT_EQ(server.written, 4);
    client.read();
    EXPECT_EQ(client.received, "kept");
}

TEST_F(KeptWrites, GoBeforeTheClosingAlert) {
    EXPECT_EQ(server.write("kept"), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_EVENT_IO_WANT_READ);
    client.read();
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(client.received, "kept");
}

TEST_F(KeptWrites, LeaveTheSocketToAReaderThatIsInside) {
    client.read();
    const std::string flight = wire.up.bytes;
    wire.up.onRead = [&] {
        std::thread([&] { EXPECT_EQ(server.write("kept"), ZVT_EVENT_IO_WANT_WRITE); }).join();
        EXPECT_TRUE(wire.up.bytes == flight);
    };
    wire.settle();
    EXPECT_OK(server.write(""));
    wire.settle();
    EXPECT_EQ(client.received, "kept");
}

// ---- Beside the messages of TLS 1.3 ----

struct Tls13Writes : ::testing::Test {
    Wire wire{{true, Events::handshakes}};
    WireEnd &server = wire.server, &client = wire.client;

    // The server has read the client's answer but for the last byte, which is given back.
    char stopInsideAuthentication() {
        EXPECT_OK(server.run(ZVT_SOC_REQUEST_CERTIFICATE));
        client.read();
        const char last = wire.up.bytes.back();
        wire.up.bytes.pop_back();
        EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
        return last;
    }
};

TEST_F(Tls13Writes, AreNotDoneWhileAReaderSendsForThem) {
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
    wire.down.room = 0;
    wire.down.onWrite = [&] {  // the answer to the key update
        std::thread([&] {
            EXPECT_EQ(server.write("last"), ZVT_EVENT_IO_WANT_WRITE);
            EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_EVENT_IO_WANT_WRITE);
        }).join();
    };
    server.read();
    wire.down.room = Pipe::unlimited;
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(client.received, "last");
}

TEST_F(Tls13Writes, AreDoneThoughAnAuthenticationIsNot) {
    stopInsideAuthentication();
    EXPECT_OK(server.write("once"));
    EXPECT_EQ(server.written, 4);
}

TEST_F(Tls13Writes, ThatBlockDoNotStopAnAuthentication) {
    EXPECT_OK(server.run(ZVT_SOC_REQUEST_CERTIFICATE));
    wire.down.room = 0;
    EXPECT_EQ(server.write("download"), ZVT_EVENT_IO_WANT_WRITE);
    client.read();
    EXPECT_OK(client.write("upload"));
    EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(server.received, "upload");
}

TEST_F(Tls13Writes, AClientsBlockedCertificateIsSentByItsReads) {
    EXPECT_OK(server.run(ZVT_SOC_REQUEST_CERTIFICATE));
    EXPECT_OK(server.write("download"));
    wire.up.room = 0;
    EXPECT_EQ(client.read(), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_EQ(client.received, "download");
    wire.up.room = Pipe::unlimited;
    EXPECT_EQ(client.read(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_FALSE(wire.up.bytes.empty());
}

TEST_F(Tls13Writes, AnAuthenticationOutlivesAFailedSocketCall) {
    const char last = stopInsideAuthentication();
    wire.up.emptyErrno = EINTR;
    EXPECT_EQ(server.read(), ZVT_ERROR_IO);
    wire.up.emptyErrno = EAGAIN;
    wire.up.bytes.push_back(last);
    EXPECT_OK(client.write("proven"));
    EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(server.received, "proven");
}

void onNewKeys(const WireEnd& end, void (*callback)(void*)) {
    HandleRegistry::instance().connection(end.handle)->settings.cipherSessionResetCallback = callback;
}

TEST_F(Tls13Writes, FromTheKeyCallbackCanBeOpened) {
    onNewKeys(server, [](void* handle) {
        int written = 0;
        EXPECT_OK(zvt_secure_soc_write(handle, "!", 1, &written));
    });
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
    wire.settle();
    EXPECT_EQ(client.received, "!!");  // one for each direction
}

TEST_F(Tls13Writes, AKeyCallbackThatThrowsIsNoCountAndChangesNoKey) {
    onNewKeys(server, [](void*) { throw std::runtime_error("no"); });
    EXPECT_NE(server.run(ZVT_SOC_RENEGOTIATE), ZVT_OK);
    EXPECT_OK(server.write("old key"));
    wire.settle();
    EXPECT_EQ(client.received, "old key");

    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
    char buffer[8];
    int count = 0;
    EXPECT_NE(zvt_secure_soc_read(server.handle, buffer, sizeof buffer, &count), ZVT_OK);
    EXPECT_EQ(count, 0);
}

}  // namespace
