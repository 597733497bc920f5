// Tests what the results of the callbacks mean for the application.

#include <algorithm>
#include <future>
#include <thread>

#include "dtls/link.h"

namespace {

Settings withPMTU(int pmtu) {
    return LinkSetup().client + Settings{{ZVT_DTLS_PMTU, pmtu}};
}

// The server has no events, and so runs its handshake in one call.
void connectBlockingServer(Link& link) {
    // Nothing is lost here, so the client's turn brings the server its input and the clock need
    // not move.
    link.server.whenIdle = [&] {
        link.carry(link.server);
        link.turn(link.client);
        return ZVT_IO_WOULD_BLOCK;
    };
    link.server.code = link.server.handshake();
    link.server.whenIdle = [] { return ZVT_IO_WOULD_BLOCK; };
    // The client has yet to read the server's last flight.
    ASSERT_TRUE(link.connect());
}

TEST(Transport, MissingOrClosed) {
    for (const int role : {ZVT_CLIENT_SESSION, ZVT_SERVER_SESSION}) {
        const Environment environment(role, Keyrings::get().small, dtls12);
        EXPECT_EQ(Connection(environment, -1).handshake(), ZVT_INVALID_STATE);
        for (const auto& [answer, code] : {std::pair{0, ZVT_ERROR_SOCKET_CLOSED}, std::pair{-1, ZVT_ERROR_IO}}) {
            Side side(role, Keyrings::get().small, dtls12);
            // The answer stands for what the transport tells the read callback: 0 for closed, -1
            // for an error. Both must end a handshake that would otherwise wait.
            side.whenIdle = [result = answer] { return result; };
            EXPECT_EQ(side.handshake(), code);
        }
    }
}

TEST(Transport, OneWriteIsOneDatagramWithinThePMTU) {
    const Settings cbc = suite("TLS_RSA_WITH_AES_128_CBC_SHA");
    // `most` is the longest write that the path MTU allows. The CBC suite needs up to 65 bytes,
    // for a 13-byte record header, a 16-byte IV, a 20-byte MAC and 16 bytes of padding: 548 - 65 =
    // 483. The other rows set 77 aside, so 100 gives 23. A setting of 16 is too small and counts
    // as 548.
    const struct {
        Settings settings;
        int pmtu, most;
    } rows[] = {
        {LinkSetup().client + cbc, 548, 483},
        {withPMTU(16) + cbc, 548, 483},
        {withPMTU(100), 100, 23},
        {withPMTU(1500), 1500, 1423},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.pmtu);
        Link link({.client = row.settings});
        // A datagram over the path MTU gets an error, so the handshake must keep to it as well as
        // the data.
        link.client.whenWriting = link.server.whenWriting = [&](int length) { return length <= row.pmtu ? length : -1; };
        ASSERT_TRUE(link.connect());
        EXPECT_EQ(link.client.number(ZVT_DTLS_PMTU), row.pmtu);
        ASSERT_EQ(link.client.number(ZVT_MTU), row.most);
        const std::string largest(static_cast<std::size_t>(row.most), 'x');
        EXPECT_EQ(link.client.write(largest + "x"), ZVT_INVALID_BUFFER_SIZE);
        EXPECT_EQ(link.client.write(""), ZVT_INVALID_BUFFER_SIZE);
        EXPECT_OK(link.client.write(largest));
        // The two refused writes have left nothing in the output.
        EXPECT_EQ(link.client.output.size(), 1u);
        link.turns(2);
        EXPECT_EQ(link.server.received, Datagrams{largest});
    }
}

TEST(Transport, ANarrowPathHasFlightsCutAgain) {
    Link link({.client = withPMTU(1500), .serverKeys = Keyrings::get().large});
    link.client.whenWriting = link.server.whenWriting = [](int length) { return length <= 600 ? length : ZVT_IO_DATAGRAM_TOO_LARGE; };
    // No time passes, so the server must cut its refused flight again and send it at once, without
    // waiting for a timer.
    link.turns(7);
    ASSERT_OK(link.client.code);
    EXPECT_EQ(link.server.number(ZVT_DTLS_PMTU), 548);
    EXPECT_EQ(link.server.number(ZVT_MTU), 471);

    const std::string wide(1300, 'x');
    // The client's own flights were short, so it still allows 1500 - 77 = 1423 bytes. The first
    // try finds the path too narrow and lowers the limit, which the same write then exceeds.
    EXPECT_EQ(link.client.write(wide), ZVT_WOULD_BLOCK);
    EXPECT_EQ(link.client.write(wide), ZVT_INVALID_BUFFER_SIZE);
    link.expectEcho();
}

TEST(Transport, WritesThatWaitedForAPathThatHasNarrowed) {
    for (const int waiting : {1, 3}) {
        SCOPED_TRACE(waiting);
        Link link({.client = withPMTU(1500)});
        ASSERT_TRUE(link.connect());
        // Writes of 1400 bytes are within the limit of 1423, so they are accepted and wait for the
        // path.
        link.client.whenWriting = [](int) { return ZVT_IO_WOULD_BLOCK; };
        for (int i = 0; i < waiting; ++i)
            ASSERT_EQ(link.client.write(std::string(1400, 'x')), ZVT_EVENT_IO_WANT_WRITE);
        link.client.whenWriting = [](int length) { return length <= 1300 ? length : ZVT_IO_DATAGRAM_TOO_LARGE; };
        EXPECT_OK(link.client.write("small"));  // if the application had to repeat this write, it would arrive twice
        // This is the step below 1500. The waiting 1400 bytes no longer fit and are given up like
        // lost datagrams, so `small` arrives alone.
        EXPECT_EQ(link.client.number(ZVT_DTLS_PMTU), 1232);
        link.turns(2);
        EXPECT_EQ(link.server.received, Datagrams{"small"});
    }
}

TEST(Transport, APathWithoutRoomIsAnError) {
    // The headers of the record and the message take 13 + 12 = 25 bytes, which leaves nothing for
    // a hello. An unfragmented Finished under AES-GCM takes 13 + 8 + 24 + 16 = 61.
    for (const int pmtu : {25, 60}) {  // no room for a hello; no room for a Finished
        // The server's settings are named, or it would get the client's narrow path MTU too.
        Link link({.client = withPMTU(pmtu), .server = LinkSetup().server});
        link.turns(5);
        EXPECT_EQ(link.client.code, ZVT_ERROR_IO) << pmtu;
    }
    Link link;
    // No size gets through, so the search for a smaller one must end with an error.
    link.client.whenWriting = [](int) { return ZVT_IO_DATAGRAM_TOO_LARGE; };
    EXPECT_EQ(link.client.handshake(), ZVT_ERROR_IO);
}

TEST(Transport, BlockedWritesWithEventsAreFinishedLater) {
    Link link;
    int calls = 0;
    // Every second call succeeds, counted over both ends together.
    link.client.whenWriting = link.server.whenWriting = [&](int length) { return ++calls % 2 == 0 ? length : ZVT_IO_WOULD_BLOCK; };
    EXPECT_EQ(link.client.handshake(), ZVT_EVENT_IO_WANT_WRITE);
    // Blocked calls cost extra turns, so there are far more than the seven of a smooth handshake.
    link.turns(40);
    ASSERT_OK(link.client.code);
    ASSERT_OK(link.server.code);

    calls = 0;
    EXPECT_EQ(link.client.write("patient"), ZVT_EVENT_IO_WANT_WRITE);
    int written = 0;
    // A write without a buffer finishes the one that waits, and reports the length of that one.
    EXPECT_OK(zvt_secure_soc_write(link.client.handle, nullptr, 0, &written));
    EXPECT_EQ(written, 7);
    link.client.whenWriting = [](int) { return ZVT_IO_WOULD_BLOCK; };
    EXPECT_EQ(link.client.operate(ZVT_SOC_SHUTDOWN), ZVT_EVENT_IO_WANT_WRITE);
    link.client.whenWriting = [](int length) { return length; };
    EXPECT_OK(link.client.operate(ZVT_SOC_SHUTDOWN));
    // The data and the closing alert: finishing a call later has not sent either of them twice.
    EXPECT_EQ(link.client.output.size(), 2u);
    link.turns(2);
    EXPECT_EQ(link.server.received, Datagrams{"patient"});
    EXPECT_EQ(link.server.code, ZVT_ERROR_SOCKET_CLOSED);
}

TEST(Transport, WithoutEventsAWriteThatFailsHasSentNothing) {
    // A datagram goes whole or not at all, so a count of 5 for a longer one is an error like -1.
    const std::pair<int, int> rows[] = {{ZVT_IO_WOULD_BLOCK, ZVT_WOULD_BLOCK}, {-1, ZVT_ERROR_IO}, {5, ZVT_ERROR_IO}, {0, ZVT_ERROR_SOCKET_CLOSED}};
    for (const auto& [answer, code] : rows) {
        Link link({.server = dtls12 + ephemeral});
        connectBlockingServer(link);
        link.server.whenWriting = [result = answer](int) { return result; };
        EXPECT_EQ(link.server.write("never"), code);
        link.server.whenWriting = [](int length) { return length; };
        // The connection must still work after this code. The echo expects its own text alone, so
        // it would also show a late `never`.
        if (code == ZVT_WOULD_BLOCK)
            link.expectEcho();
    }
}

TEST(Transport, AReaderAnswersARepeatBesideAWriterThatWaits) {
    Link link;
    link.turns(5);
    link.server.step();
    // The server's last flight is lost. Two seconds later the client repeats its own, which then
    // waits in the server's input.
    link.server.output.clear();
    link.clock.advance(2s);
    link.turn(link.client);

    std::promise<void> isInside, mayGoOn;
    bool isFirst = true;
    link.server.whenWriting = [&](int length) {
        // Holds the first caller, the writer, inside its callback and lets later calls pass. The
        // flag changes before the promise is set, so the reading thread finds it false.
        if (std::exchange(isFirst, false)) {
            isInside.set_value();
            mayGoOn.get_future().wait();
        }
        return length;
    };
    std::thread writer([&] { EXPECT_OK(link.server.write("slow")); });
    isInside.get_future().wait();
    // The reader must not wait for the writer here, since the writer is released by the next line
    // and the test would hang.
    link.server.step();
    mayGoOn.set_value();
    writer.join();
    link.carry(link.server);
    link.client.step();
    EXPECT_OK(link.client.code);
    EXPECT_EQ(link.client.received, Datagrams{"slow"});
}

TEST(Transport, ASecondHandshakeIsRefusedAndHarmsNothing) {
    Link link;
    ASSERT_TRUE(link.connect());
    for (Side* end : {&link.client, &link.server})
        EXPECT_EQ(end->handshake(), ZVT_INVALID_STATE);
    link.expectEcho();
}

TEST(Transport, ADatagramCanBeReadInPieces) {
    Link link;
    ASSERT_TRUE(link.connect());
    ASSERT_OK(link.client.write("abcdef"));
    link.carry(link.client);
    char bytes[4];
    int count = 0;
    ASSERT_OK(zvt_secure_soc_peek(link.server.handle, bytes, 2, &count));
    // The peek has taken nothing away, so this read still begins with `a`. What does not fit the
    // buffer stays for the next read.
    ASSERT_OK(zvt_secure_soc_read(link.server.handle, bytes, 4, &count));
    EXPECT_EQ(std::string(bytes, 4), "abcd");
    link.server.step();
    EXPECT_EQ(link.server.received, Datagrams{"ef"});
}

TEST(Transport, AStreamMayBeCutAnywhere) {
    // A path MTU of 0 makes the transport a stream, in which a short count is a partial write and
    // no error.
    Link link({.client = withPMTU(0), .server = dtls12 + ephemeral + Settings{{ZVT_DTLS_PMTU, 0}}});
    // Seven bytes are fewer than the 13 of a record header, so even headers come in pieces.
    link.client.whenWriting = link.server.whenWriting = [](int length) { return std::min(length, 7); };
    connectBlockingServer(link);

    int calls = 0;
    // The first call takes 20 bytes and the second blocks, which cuts the record in the middle.
    link.server.whenWriting = [&](int length) { return ++calls == 2 ? ZVT_IO_WOULD_BLOCK : std::min(length, 20); };
    const std::string text(3000, 's');
    EXPECT_EQ(link.server.write(text), ZVT_WOULD_BLOCK);
    link.carry(link.server);
    link.client.step();
    // Part of the record is already out, so the same text must come again to finish it. The client
    // has kept its part and gets the text once.
    EXPECT_EQ(link.server.write("other data"), ZVT_INVALID_PARAMETER);
    EXPECT_OK(link.server.write(text));
    link.carry(link.server);
    link.client.step();
    EXPECT_EQ(link.client.received, Datagrams{text});

    // DTLS 1.2 allows a protected record at most 16384 + 2048 = 18432 bytes. A stream has no next
    // datagram at which to start afresh, so the connection must end.
    link.client.input.push_back(WireRecord{23, 1, 9, std::string(19000, 'x')}.encode());
    link.client.step();
    EXPECT_EQ(link.client.code, ZVT_ERROR_BAD_MESSAGE);
}

}  // namespace
