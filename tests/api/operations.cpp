// If an operation cannot finish at once, the application repeats the call until it returns 0. The operation is still carried out only once.

#include "api/wire.h"

namespace {

struct Operations : ::testing::TestWithParam<WireKind> {
    const WireKind kind = GetParam();
    Wire wire{kind};
    WireEnd &server = wire.server, &client = wire.client;

    // Gives the operations with which a server sends a message of its own. Before TLS 1.3, tickets
    // and certificate requests are refused with ZVT_INVALID_STATE, so only the renegotiation is
    // left.
    std::vector<int> sendingOperations() const {
        if (kind.isTLS13)
            return {ZVT_SOC_RENEGOTIATE, ZVT_SOC_SEND_TICKET, ZVT_SOC_REQUEST_CERTIFICATE};
        return {ZVT_SOC_RENEGOTIATE};
    }
};
INSTANTIATE_TEST_SUITE_P(Older, Operations, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Newest, Operations, ::testing::ValuesIn(tls13Kinds), ::testing::PrintToStringParamName());

TEST_P(Operations, ABlockedOneIsFinishedByRepeatingIt) {
    for (const int operation : sendingOperations()) {
        SCOPED_TRACE(operation);
        // Three bytes are less than the five of a record's header, so the message is stuck in the
        // middle of it.
        wire.down.room = 3;
        EXPECT_EQ(server.run(operation), kind.blockedWrite());
        EXPECT_EQ(server.run(operation), kind.blockedWrite());
        // A question about the peer is answered even while the operation is blocked.
        EXPECT_OK(server.describePeer());
        wire.down.room = Pipe::unlimited;
        EXPECT_OK(server.run(operation));
        // Three calls have been made, but only one record may have been sent.
        EXPECT_EQ(wire.down.recordTypes().size(), 1U);
        // Empties the pipe, so that the next operation's records are counted from zero.
        wire.settle();
    }
}

TEST_P(Operations, ABlockedShutdownIsFinishedByRepeatingIt) {
    wire.up.room = 3;
    EXPECT_EQ(client.run(ZVT_SOC_SHUTDOWN), kind.blockedWrite());
    EXPECT_EQ(client.run(ZVT_SOC_SHUTDOWN), kind.blockedWrite());
    // The end is closed for writing from the first call on, although its alert has not left
    // completely.
    EXPECT_EQ(client.write("too late"), ZVT_ERROR_SSL_CLOSED);
    wire.up.room = Pipe::unlimited;
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    // Success is reported once. After that, a shutdown is an error like any other use of the
    // closed direction.
    EXPECT_EQ(client.run(ZVT_SOC_SHUTDOWN), ZVT_ERROR_SSL_CLOSED);
    EXPECT_EQ(wire.up.recordTypes().size(), 1U);
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
}

TEST_P(Operations, AnotherOneRunsBehindABlockedOne) {
    wire.down.room = 3;
    EXPECT_EQ(server.write("data"), kind.blockedWrite());
    // This message has to queue behind the data, which is itself stuck after three bytes.
    EXPECT_EQ(server.run(kind.isTLS13 ? ZVT_SOC_SEND_TICKET : ZVT_SOC_RENEGOTIATE), kind.blockedWrite());
    wire.down.room = Pipe::unlimited;
    // Sends everything that has queued up before its own alert, so the client finds the data first
    // and then the end.
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    if (kind.events != Events::off) {
        // With events, the blocked write is finished by an empty one, which reports the four bytes
        // of the first call. This holds even behind the shutdown, because the write began before
        // it.
        EXPECT_OK(server.write(""));
        EXPECT_EQ(server.written, 4);
    }
    EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(client.received, "data");
}

// ---- Beside a thread that writes ----

// Runs the work on another thread, during the next socket call that writes.
void besideAWrite(Pipe& pipe, const std::function<void()>& work) {
    // The join keeps the writer inside its socket call until the work is done, so the two surely
    // overlap. If the library held its lock during that call, the work would never end and the
    // test would hang.
    pipe.onWrite = [work] { std::thread(work).join(); };
}

TEST_P(Operations, GoBehindTheRecordThatIsUnderWay) {
    for (const int operation : sendingOperations()) {
        SCOPED_TRACE(operation);
        // The operation's message may not cut into the record of the write, so the call returns at
        // once and has to be repeated.
        besideAWrite(wire.down, [&] { EXPECT_EQ(server.run(operation), kind.blockedWrite()); });
        EXPECT_OK(server.write("one,"));
        // The repeated call does not wait for the second write, because the operation's own message has already been sent.
        besideAWrite(wire.down, [&] { EXPECT_OK(server.run(operation)); });
        EXPECT_OK(server.write("two."));
        // An empty hook shows that it has run. Otherwise the expectations inside it would have
        // been skipped without notice.
        EXPECT_FALSE(wire.down.onWrite);
        // The three are "one,", the operation's message and "two.". A fourth would mean that
        // repeating the call had sent the message twice.
        EXPECT_EQ(wire.down.recordTypes().size(), 3U);
        wire.settle();
        EXPECT_EQ(std::exchange(client.received, ""), "one,two.");
    }
}

TEST_P(Operations, ThatSendNothingNeedNoTurn) {
    besideAWrite(wire.up, [&] {
        EXPECT_EQ(client.run(ZVT_SOC_IS_SESSION_CACHED), ZVT_INVALID_SESSION);  // the client has set no peer ID
        EXPECT_OK(client.run(ZVT_SOC_INVALIDATE_SESSION));
        // A second writer is refused and does not wait, while the two calls above finish beside
        // the first.
        EXPECT_EQ(client.write("a second writer"), ZVT_INVALID_HANDLE);
    });
    EXPECT_OK(client.write("data"));
    EXPECT_FALSE(wire.up.onWrite);
}

TEST_P(Operations, AShutdownComesBehindTheWholeWrite) {
    // A TLS record holds at most 16384 bytes, so 50000 need at least four and the shutdown arrives
    // between them. With events, 15000 fit into one.
    const std::string data(kind.events == Events::off ? 50000 : 15000, 'd');
    besideAWrite(wire.up, [&] { EXPECT_EQ(client.run(ZVT_SOC_SHUTDOWN), kind.blockedWrite()); });
    EXPECT_OK(client.write(data));
    EXPECT_EQ(client.write("too late"), ZVT_ERROR_SSL_CLOSED);
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    // Compared inside EXPECT_TRUE, so that a failure does not print all the data.
    EXPECT_TRUE(server.received == data);
}

TEST_P(Operations, AShutdownLetsABlockedWriteEndFirst) {
    if (kind.events != Events::off)
        return;  // with events, no write is repeated
    const std::string data(50000, 'd');
    // Less than half of the data fits, so the write blocks after the shutdown has been asked for.
    wire.up.room = 20000;
    besideAWrite(wire.up, [&] { EXPECT_EQ(client.run(ZVT_SOC_SHUTDOWN), ZVT_WOULD_BLOCK); });
    EXPECT_EQ(client.write(data), ZVT_WOULD_BLOCK);
    wire.up.room = Pipe::unlimited;
    // This is the rest of a write that began before the shutdown, so it must still be accepted.
    // The next write is a new one and is refused.
    EXPECT_OK(client.write(data));
    EXPECT_EQ(client.write("too late"), ZVT_ERROR_SSL_CLOSED);
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_TRUE(server.received == data);
}

struct Renegotiations : Operations {};
INSTANTIATE_TEST_SUITE_P(Older, Renegotiations, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());

TEST_P(Renegotiations, AnswerZeroOnceTheyAreDone) {
    for (const int operation : {ZVT_SOC_RENEGOTIATE, ZVT_SOC_RENEGOTIATE_NEW}) {
        int code = client.run(operation);
        EXPECT_EQ(code, kind.blockedRead());
        EXPECT_EQ(client.run(operation), kind.blockedRead());
        // A full handshake needs two flights from the server, a resumed one only one. The loop
        // stops as soon as the client is done.
        for (int flight = 0; flight < 2 && isWait(code); ++flight) {
            server.read();
            code = client.run(operation);
        }
        EXPECT_OK(code);
        // In a resumed handshake the client sends the last message, which the server still has to
        // take in.
        server.read();
        EXPECT_TRUE(wire.down.bytes.empty());
    }
}

TEST_P(Renegotiations, ThatMeetDataAreFinishedByReads) {
    EXPECT_OK(server.write("in flight"));
    // The data lies in front of the server's answer and only a read can deliver it, so the
    // operation asks for a read, whatever the kind.
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), ZVT_EVENT_IO_WANT_READ);
    wire.settle();
    EXPECT_EQ(client.received, "in flight");
    EXPECT_OK(client.describePeer());
    // The reads have finished the renegotiation. This call only reports that and must not begin
    // another, so nothing may have been sent.
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
    EXPECT_TRUE(wire.up.bytes.empty());
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
}

TEST_P(Renegotiations, TheirBlockedFlightIsSentByLaterReads) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), kind.blockedRead());
    // Too little for the server's flight, which contains its certificate.
    wire.down.room = 100;
    // The read returns the code of a blocked write, because it is the server's answer that is
    // stuck. Later reads send the rest.
    EXPECT_EQ(server.read(), kind.blockedWrite());
    EXPECT_EQ(server.read(), kind.blockedWrite());
    wire.down.room = Pipe::unlimited;
    EXPECT_EQ(server.read(), kind.blockedRead());
    wire.settle();
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE_NEW));
}

TEST_P(Renegotiations, TheirOwnCallbacksWaitForNothing) {
    wire.down.onRead = [&] {
        EXPECT_EQ(client.read(), ZVT_INVALID_HANDLE);
        // With events, the write is accepted and its "x" arrives once the handshake is over.
        // Without them, nothing is taken and the application has to write again.
        EXPECT_EQ(client.write("x"), kind.events == Events::off ? ZVT_EVENT_IO_WANT_READ : ZVT_EVENT_IO_WANT_WRITE);
    };
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), kind.blockedRead());
    EXPECT_FALSE(wire.down.onRead);
    wire.settle();
    EXPECT_EQ(server.received, kind.events == Events::off ? "" : "x");
    EXPECT_OK(zvt_secure_soc_init(client.handle));  // finishes the renegotiation, like a repeated ZVT_SOC_RENEGOTIATE
    EXPECT_TRUE(wire.up.bytes.empty());
}

TEST_P(Renegotiations, OneThatThePeerHasBegunServesBoth) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), kind.blockedRead());
    server.read();
    // The server has answered the client's hello. Its own two calls below must add no byte to
    // this, since the renegotiation under way already does what they ask for.
    const std::string flight = wire.down.bytes;
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE_NEW));
    EXPECT_TRUE(wire.down.bytes == flight);
    wire.settle();
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE_NEW));
}

TEST_P(Renegotiations, SurviveTheEndOfTheSessionThatTheyResume) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), kind.blockedRead());
    // The handshake is resuming this session at that moment, so it must be able to go on without
    // finding it in the cache.
    EXPECT_OK(client.run(ZVT_SOC_INVALIDATE_SESSION));
    wire.settle();
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(client.write("data"));
    wire.settle();
    EXPECT_EQ(server.received, "data");

    // The next renegotiation has no session to resume, so the server sends its certificate again.
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), kind.blockedRead());
    server.read();
    EXPECT_GT(wire.down.bytes.size(), 500U);
    wire.settle();
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
}

TEST_P(Renegotiations, SurviveOperationsThatNeedTLS13) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), kind.blockedRead());
    // Leaves the handshake half done, with the server's answer not yet read, so the refused
    // operations have something to disturb.
    server.read();
    for (const int operation : {ZVT_SOC_SEND_TICKET, ZVT_SOC_REQUEST_CERTIFICATE}) {
        EXPECT_EQ(client.run(operation), ZVT_INVALID_STATE);
        EXPECT_EQ(server.run(operation), ZVT_INVALID_STATE);
    }
    wire.settle();
    EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE));
}

TEST_P(Renegotiations, NoneBeginsBehindAServersClosingAlert) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), kind.blockedRead());
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    // The client's hello arrives behind the server's own closing alert. It is an error, and the
    // alert stays the only record sent.
    EXPECT_EQ(server.read(), ZVT_ERROR_BAD_MESSAGE);
    EXPECT_EQ(wire.down.recordTypes().size(), 1U);
}

TEST_P(Renegotiations, NoneBeginsBehindAClientsClosingAlert) {
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(server.write("answer"));
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    // The client takes in the server's request and the data behind it. It still delivers the data,
    // but it may not answer the request with a hello.
    EXPECT_EQ(client.read(), kind.blockedRead());
    EXPECT_EQ(client.received, "answer");
    EXPECT_EQ(wire.up.recordTypes().size(), 1U);
}

TEST_P(Renegotiations, NoneGoesOnBehindTheClosingAlert) {
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), kind.blockedRead());
    server.read();
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    // The server's flight is waiting here, and the client would normally reply to it. Behind its
    // alert it must stay silent.
    EXPECT_EQ(client.read(), kind.blockedRead());
    EXPECT_EQ(wire.up.recordTypes().size(), 1U);
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
}

TEST(SecondKey, WhenThereIsNoneTheFirstStays) {
    Wire wire({false, Events::handshakes});
    for (WireEnd* end : {&wire.server, &wire.client})
        EXPECT_EQ(end->run(ZVT_SOC_USE_SECOND_KEY), ZVT_ERROR_BAD_KEYFILE_LABEL);
    // Without a second key, the failed switch must leave the first in use, so a full handshake
    // still succeeds.
    EXPECT_EQ(wire.client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    wire.settle();
    EXPECT_OK(wire.client.run(ZVT_SOC_RENEGOTIATE_NEW));
}

}  // namespace
