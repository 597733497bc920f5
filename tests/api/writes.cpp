// The result of a write says what has happened to its bytes.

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
    wire.up.fullErrno = EPIPE;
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

// Whenever the first entry leaves the queue, all others move up. With an entry for each write, that would be slow, so short writes share entries.
TEST_P(Writes, ManyShortOnesBehindABlockedOneWaitInFewPieces) {
    if (kind.events == Events::off)
        return;  // without events, no data are accepted after a blocked write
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

TEST_P(Writes, OtherDataAreNoRepetition) {
    if (kind.events != Events::off)
        return;
    const std::string data = std::string(30000, 'a') + "end";
    wire.up.room = 20000;
    EXPECT_EQ(client.write(data), ZVT_WOULD_BLOCK);
    wire.up.room = Pipe::unlimited;
    for (const std::string& other : {std::string("other"), std::string(30003, 'b'), data.substr(0, 100)})
        EXPECT_EQ(client.write(other), ZVT_INVALID_PARAMETER);
    EXPECT_OK(client.write(std::string(data) + ", and more"));
    EXPECT_OK(client.write("other"));
    wire.settle();
    EXPECT_TRUE(server.received == data + ", and moreother");
}

TEST_P(Writes, AnAnswerDoesNotMoveTheBytesThatAreLeaving) {
    if (!kind.isTLS13)
        return;
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    wire.up.onWrite = [&] { EXPECT_PRED1(isWait, client.read()); };  // queues the answer to the server's key update
    EXPECT_OK(client.write("one,"));
    EXPECT_OK(client.write("two"));
    wire.settle();
    EXPECT_EQ(server.received, "one,two");
}

// Before the client's socket call returns, the peer answers and closes, and another thread reads this end of the connection. The write must still
// report success, because the peer has received the request.
TEST_P(Writes, WhatTheTransportHasTakenIsDone) {
    wire.up.onArrival = [&] {
        EXPECT_PRED1(isWait, server.read());
        EXPECT_OK(server.write("answer"));
        EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
        std::thread([&] { EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED); }).join();
    };
    EXPECT_OK(client.write("request"));
    EXPECT_EQ(client.written, 7);
    EXPECT_EQ(server.received + client.received, "requestanswer");
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));  // before TLS 1.3, the reader has already answered the peer's alert
}

TEST_P(Writes, AShutdownThatThePeerAnswersAtOnceIsDone) {
    wire.up.onArrival = [&] {
        EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
        EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
        std::thread([&] { EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED); }).join();
    };
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_FALSE(wire.up.onArrival);
}

// Programs use signals to end a waiting call, even if they have set a function that waits for blocked descriptors.
TEST_P(Writes, ASignalEndsACallThatWaits) {
    const auto waitOn = [](void*, int, int, time_t, int, int) {
        ADD_FAILURE() << "the library waits again after the signal";
        return -1;
    };
    HandleRegistry::instance().connection(client.handle)->settings.ioCallbacks.ioWouldBlock = waitOn;
    wire.up.fullErrno = wire.down.emptyErrno = EINTR;
    EXPECT_EQ(client.read(), kind.blockedRead());
    wire.up.room = 10;
    EXPECT_EQ(client.write("whole"), kind.blockedWrite());
    wire.up.room = Pipe::unlimited;
    EXPECT_OK(client.write(kind.events == Events::off ? "whole" : ""));
    wire.settle();
    EXPECT_EQ(server.received, "whole");
}

TEST_P(Writes, OneBehindTheAnswerToAClosingAlertDoesNotHideTheClose) {
    if (kind.isTLS13)
        return;  // in TLS 1.3, a read does not answer the alert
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

// Other implementations accept no data between a side's hello and its Finished. So writes wait for the end of the handshake.
struct HeldWrites : Writes {
    int dataRecordsIn(const Pipe& pipe) const { return static_cast<int>(std::ranges::count(pipe.recordTypes(), ContentType::applicationData)); }
    std::string_view repeated(std::string_view data) const { return kind.events == Events::off ? data : ""; }
};
INSTANTIATE_TEST_SUITE_P(Older, HeldWrites, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());

TEST_P(HeldWrites, LeaveBehindTheHandshake) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), kind.blockedRead());
    server.read();
    EXPECT_EQ(server.write("down"), kind.blockedWrite());
    EXPECT_EQ(client.write("up"), kind.blockedWrite());
    EXPECT_EQ(dataRecordsIn(wire.down) + dataRecordsIn(wire.up), 0);
    EXPECT_OK(server.write(repeated("down")));
    EXPECT_OK(client.write(repeated("up")));
    wire.settle();
    EXPECT_EQ(server.received + client.received, "updown");
}

// Some programs repeat a call until it is done, and only then read. So the repeated call itself must get past the peer's data to the handshake.
TEST_P(HeldWrites, NeedNoReadsWhereTheyAreRepeated) {
    const std::string piece(10000, 'd');
    for (const bool isOperation : {true, false}) {
        server.received = client.received = "";
        for (int i = 0; i < 50; ++i)
            EXPECT_OK(server.write(piece));
        EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
        int code = isOperation ? ZVT_EVENT_IO_WANT_READ : client.write("up");
        for (int call = 0; call < 100 && isWait(code); ++call) {
            server.read();
            code = isOperation ? client.run(ZVT_SOC_RENEGOTIATE_NEW) : client.write(repeated("up"));
        }
        EXPECT_OK(code);
        wire.settle();
        EXPECT_EQ(server.received, isOperation ? "" : "up");
        EXPECT_EQ(client.received.size(), 50 * piece.size());
    }
}

// A thread that reads waits until its descriptor has data. If a write took the data out of the socket, that thread would never learn of them.
TEST_P(HeldWrites, LeaveTheDataToAThreadThatReads) {
    if (kind.events == Events::off)
        return;  // without events, a write waits for the reading thread
    std::thread([&] { client.read(); }).join();
    EXPECT_OK(server.write("in flight"));
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(client.write("up"), ZVT_EVENT_IO_WANT_WRITE);
    for (int call = 0; call < 10; ++call)
        EXPECT_EQ(client.write(""), ZVT_EVENT_IO_WANT_READ);
    EXPECT_FALSE(wire.down.bytes.empty());
    wire.settle();
    EXPECT_OK(client.write(""));
}

// An event loop may write several pieces before it reads, and it reads only if the descriptor has data. So these writes must leave the peer's data in
// the socket.
TEST_P(HeldWrites, OfNewDataLeaveThePeersWhereTheyAre) {
    if (kind.events == Events::off)
        return;  // without events, a write finishes the handshake itself
    EXPECT_OK(server.write("in flight"));
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), ZVT_EVENT_IO_WANT_READ);
    for (int piece = 0; piece < 3; ++piece)
        EXPECT_EQ(client.write("up"), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_FALSE(wire.down.bytes.empty());
    wire.settle();
    EXPECT_OK(client.write(""));
    wire.settle();
    EXPECT_EQ(server.received + client.received, "upupupin flight");
}

// Java's clients send and accept data even after their hello. So our server reads these data, and sends its own. Our client behaves like that only if
// it believes that it has sent no hello.
TEST_P(HeldWrites, PassWhereTheClientSendsOnItself) {
    SSLHandle& engine = *HandleRegistry::instance().connection(client.handle)->sslHandle;
    for (const int operation : {ZVT_SOC_RENEGOTIATE, ZVT_SOC_RENEGOTIATE_NEW}) {
        server.received = client.received = "";
        EXPECT_EQ(client.run(operation), kind.blockedRead());
        const std::uint32_t state = std::exchange(engine.state, state_Connect);
        EXPECT_OK(client.write("1"));
        EXPECT_OK(client.write("2"));
        engine.state = state;
        char first = 0;
        int count = 0;
        EXPECT_OK(zvt_secure_soc_read(server.handle, &first, 1, &count));
        EXPECT_OK(server.write("down"));
        wire.settle();
        EXPECT_EQ(server.received + client.received, "2down");
        EXPECT_OK(client.run(operation));
    }
}

TEST_P(HeldWrites, ALongOneGoesOnBehindAHandshakeThatBeginsInItsMiddle) {
    if (kind.events != Events::off)
        return;  // with events, a write is one record
    const std::string data(50000, 'd');
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE_NEW) == kind.blockedRead() ? 0 : 1);
    wire.settle();
    wire.up.onWrite = [&] { EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), ZVT_WOULD_BLOCK); };
    EXPECT_EQ(client.write(data), ZVT_WOULD_BLOCK);
    EXPECT_EQ(wire.up.recordTypes().back(), ContentType::handshake);
    server.read();
    int code = ZVT_WOULD_BLOCK;
    for (int flight = 0; flight < 3 && code == ZVT_WOULD_BLOCK; ++flight) {
        code = client.write(data);
        server.read();
    }
    EXPECT_OK(code);
    EXPECT_TRUE(server.received == data);
}

// The client's descriptor blocks, and the server asks for a new handshake and continues to send. Unless another thread reads, the client's write must
// run the handshake itself.
struct BlockingWrites : ::testing::Test {
    Wire wire{{false, Events::off}};
    WireEnd &server = wire.server, &client = wire.client;

    std::string take(const WireEnd& end, int (*call)(void*, char*, int, int*) = zvt_secure_soc_read) {
        std::string data(100000, '\0');
        int count = 0;
        EXPECT_OK(call(end.handle, data.data(), static_cast<int>(data.size()), &count));
        return data.substr(0, static_cast<std::size_t>(count));
    }
    // After this call, the client has sent its hello, and the text `waiting` comes before the server's hello.
    void beginHandshake(std::string_view waiting) {
        EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
        EXPECT_OK(server.write("first"));
        EXPECT_EQ(take(client), "first");
        EXPECT_OK(server.write(waiting));
        wire.up.readsWait = wire.down.readsWait = true;
    }
};

TEST_F(BlockingWrites, DriveTheHandshakeAndKeepWhatThePeerSends) {
    beginHandshake("second");
    std::thread peer([&] { EXPECT_EQ(take(server), "request"); });
    EXPECT_OK(client.write("request"));
    peer.join();
    int waiting = 0;
    EXPECT_OK(zvt_secure_soc_read(client.handle, nullptr, 0, &waiting));
    EXPECT_EQ(waiting, 6);
    EXPECT_EQ(take(client, zvt_secure_soc_peek), "second");
    EXPECT_OK(server.write("third"));
    EXPECT_EQ(take(client), "second");
    EXPECT_EQ(take(client), "third");
}

// Before a program waits for all its descriptors, it asks each connection for waiting bytes. The answer must come at once, even while another thread
// writes. Otherwise one connection would hold up all others.
TEST_F(BlockingWrites, HoldUpNoQuestionForWaitingBytes) {
    beginHandshake("second");
    EXPECT_EQ(take(client), "second");
    int waiting = -1;
    wire.down.onRead = [&] { std::thread([&] { EXPECT_OK(zvt_secure_soc_read(client.handle, nullptr, 0, &waiting)); }).join(); };
    std::thread peer([&] { EXPECT_EQ(take(server), "request"); });
    EXPECT_OK(client.write("request"));
    peer.join();
    EXPECT_EQ(waiting, 0);
}

TEST_F(BlockingWrites, AskForAReadWhenTooMuchStandsInTheWay) {
    beginHandshake("second");
    const std::string much(16 << 20, 'm');
    HandleRegistry::instance().connection(client.handle)->sslHandle->keptInput.append(ZVTASNCBuffer(much.data(), much.size()));
    EXPECT_EQ(client.write("request"), ZVT_EVENT_IO_WANT_READ);
    for (std::size_t received = 0; received < much.size();)
        received += take(client).size();
    std::thread peer([&] { EXPECT_EQ(take(server), "request"); });
    EXPECT_OK(client.write("request"));
    peer.join();
    EXPECT_EQ(take(client), "second");
}

TEST_F(BlockingWrites, KeepLittleThatHasBeenRead) {
    beginHandshake("second");
    wire.down.readsWait = false;
    const auto engine = HandleRegistry::instance().connection(client.handle)->sslHandle;
    std::string piece(10000, 'p');
    for (int round = 0; round < 20; ++round) {
        EXPECT_OK(server.write(piece));
        ASSERT_EQ(client.write("request"), ZVT_WOULD_BLOCK);
        ASSERT_LT(engine->keptInput.getLength(), 3 * piece.size());
        int count = 0;
        EXPECT_OK(zvt_secure_soc_read(client.handle, piece.data(), static_cast<int>(piece.size()), &count));
    }
}

TEST_F(BlockingWrites, LeaveTheHandshakeToAReaderThatIsInside) {
    beginHandshake("second");
    EXPECT_EQ(take(client), "second");
    std::thread reader([&] { EXPECT_EQ(take(client), "answer"); });
    std::thread peer([&] {
        EXPECT_EQ(take(server), "request");
        EXPECT_OK(server.write("answer"));
    });
    EXPECT_OK(client.write("request"));
    peer.join();
    reader.join();
}

// One of the two threads runs the handshake, and the other one waits for it. A close must end both calls, whichever thread runs the handshake.
TEST_F(BlockingWrites, EndWithAClose) {
    beginHandshake("unread");
    void* const handle = client.handle;
    const auto connection = HandleRegistry::instance().connection(handle);
    std::thread reader([&] {
        char bytes[10];
        int count = 0;
        while (zvt_secure_soc_read(handle, bytes, sizeof bytes, &count) == 0) {
        }
    });
    std::thread writer([&] {
        int written = 0;
        EXPECT_EQ(zvt_secure_soc_write(handle, "late", 4, &written), ZVT_INVALID_HANDLE);
    });
    std::thread closer([&] { EXPECT_OK(zvt_secure_soc_close(&client.handle)); });
    while (!connection->isToBeLeft())
        std::this_thread::yield();
    wire.down.cut();
    for (std::thread* thread : {&reader, &writer, &closer})
        thread->join();
}

// The write finds the end of the connection. The data that have come before it must still be readable.
TEST_F(BlockingWrites, ThatMeetTheEndLeaveItToTheReads) {
    beginHandshake("last words");
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(client.write("request"), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(take(client), "last words");
    EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED);
}

TEST_F(BlockingWrites, ThatMeetARefusalLeaveTheReadsWhatCameBefore) {
    beginHandshake("last words");
    wire.up.bytes.back() ^= 1;  // damages the client's hello, so that the server refuses it
    EXPECT_EQ(server.read(), ZVT_ERROR_BAD_MAC);
    EXPECT_EQ(client.write("request"), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(client.write("request"), ZVT_INVALID_STATE);
    EXPECT_EQ(take(client), "last words");
    EXPECT_EQ(client.read(), ZVT_INVALID_STATE);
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

    // Lets the server read the client's answer except for its last byte, and returns that byte.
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
    wire.down.onWrite = [&] {  // while the server answers the key update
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
    wire.up.emptyErrno = EIO;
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
    EXPECT_EQ(client.received, "!!");  // the callback runs once for the new key of each direction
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
