// A peer that has sent its closing alert may still read. So all data that the library has accepted must arrive, or a call must report that they have
// not.

#include <unistd.h>

#include "api/wire.h"
#include "state/connection.h"
#include "state/environment/records.h"
#include "state/handle.h"
#include "state/registry.h"

namespace {

constexpr int cleanEnd = 1;

// The declaration order matters: wire and answer are initialised from kind, so kind has to come
// first.
struct Goodbyes : ::testing::TestWithParam<WireKind> {
    const WireKind kind = GetParam();
    Wire wire{kind};
    WireEnd &server = wire.server, &client = wire.client;
    // The lengths are 50003 characters without events and 15003 with them. Both are more than the
    // 10000 bytes of room that many tests leave, so the first write blocks. A TLS record holds at
    // most 16384 bytes of data, so the short answer fits into one record, while the long one needs
    // at least four.
    const std::string answer = std::string(kind.events == Events::off ? 50000 : 15000, 'a') + "end";

    // The value starts at 0, so an attribute that is left unset cannot pass for cleanEnd.
    static int receivedEnd(const WireEnd& end) {
        int value = 0;
        EXPECT_OK(zvt_attribute_get_numeric_value(end.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &value));
        return value;
    }
    static SSLHandle& engineOf(const WireEnd& end) { return *HandleRegistry::instance().connection(end.handle)->sslHandle; }
    // The thread is joined at once, so the caller waits until the work is done. This gives a call
    // another thread identity, but does not make it overlap with the caller's next step.
    static void onOtherThread(const std::function<void()>& work) { std::thread(work).join(); }
    void sayGoodbye() {
        if (kind.isTLS13) {  // before TLS 1.3, the library has already answered the client's alert
            EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
        }
    }
    // client.received must hold nothing but this one answer, so a test that has read more before
    // must clear it first. The comparison prints only the size, because a failure would otherwise
    // print thousands of characters.
    void expectWholeAnswer() {
        EXPECT_EQ(client.read(), ZVT_ERROR_SOCKET_CLOSED);
        EXPECT_TRUE(client.received == answer) << client.received.size();
        EXPECT_EQ(receivedEnd(client), cleanEnd);
    }
};
INSTANTIATE_TEST_SUITE_P(Older, Goodbyes, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Newest, Goodbyes, ::testing::ValuesIn(tls13Kinds), ::testing::PrintToStringParamName());

// Tests of a derived fixture form a suite of their own. So these run only with olderKinds, while
// the tests of Goodbyes run with both lists.
struct OlderGoodbyes : Goodbyes {};
INSTANTIATE_TEST_SUITE_P(All, OlderGoodbyes, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());

TEST_P(OlderGoodbyes, TheAnswerStillArrives) {
    wire.down.room = 10000;
    EXPECT_EQ(server.write(answer), kind.blockedWrite());
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    // Without events, the library expects the blocked write to be repeated, so other data are a
    // wrong parameter. With events, it has already accepted the whole answer, and the new data
    // only meet the closed connection.
    EXPECT_EQ(server.write("one more"), kind.events == Events::off ? ZVT_INVALID_PARAMETER : ZVT_ERROR_SSL_CLOSED);
    if (kind.events == Events::off) {
        wire.down.room = Pipe::unlimited;
        EXPECT_OK(server.write(answer));
        EXPECT_EQ(server.write("one more"), ZVT_ERROR_SSL_CLOSED);
    } else {
        // With events, the library holds the rest of the answer, and an empty write only tries to
        // send it. The room is still used up, so neither this call nor the shutdown may report
        // success yet.
        EXPECT_EQ(server.write(""), kind.blockedWrite());
        EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), kind.blockedWrite());
        EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
        wire.down.room = Pipe::unlimited;
    }
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
    // After the server's own shutdown, the end of the stream is reported once more. From then on a
    // read is a call in the wrong state, but a repeated shutdown still succeeds.
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(server.read(), ZVT_INVALID_STATE);
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
}

// In TLS 1.3, a closing alert ends only one direction, and an answer may be of any length.
struct NewestGoodbyes : Goodbyes {};
INSTANTIATE_TEST_SUITE_P(All, NewestGoodbyes, ::testing::ValuesIn(tls13Kinds), ::testing::PrintToStringParamName());

TEST_P(NewestGoodbyes, TheWholeAnswerCanFollow) {
    EXPECT_OK(client.write("request"));
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    for (int call = 0; call < 2; ++call)
        EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(server.received, "request");
    // Reading the client's alert must not make the server send its own, because that would end the
    // stream before the answer has been written.
    EXPECT_TRUE(wire.down.bytes.empty());

    wire.down.room = 10000;
    EXPECT_EQ(server.write(answer), kind.blockedWrite());
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    wire.down.room = Pipe::unlimited;
    // Without events, the same data complete the blocked write. With events, the empty write sends
    // what the library holds. In both cases the answer counts once, so together with the next
    // write the client must receive it exactly twice.
    EXPECT_OK(server.write(kind.events == Events::off ? answer : ""));
    // A certificate request needs a reply from the client, which has already ended its direction,
    // so it is refused. The renegotiation call below must still work.
    EXPECT_EQ(server.run(ZVT_SOC_REQUEST_CERTIFICATE), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));  // a long answer may need new keys
    EXPECT_OK(server.write(answer));
    EXPECT_PRED1(isWait, client.read());
    EXPECT_TRUE(wire.up.bytes.empty());  // nothing follows the client's closing alert
    EXPECT_TRUE(client.received == answer + answer) << client.received.size();
    client.received.clear();

    EXPECT_OK(server.write(answer));
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.write("one more"), ZVT_ERROR_SSL_CLOSED);
    expectWholeAnswer();
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(server.read(), ZVT_INVALID_STATE);
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
}

// The first connection still owes its closing alert. But only the application knows whether its I/O functions still lead to the same peer, so the
// library does not send the alert before a second handshake.
TEST_P(NewestGoodbyes, AnOldOneDoesNotOpenTheNextConnection) {
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_PRED1(isWait, zvt_secure_soc_init(server.handle));
    // The server only waits for a hello here, so any byte in this direction would be the old
    // alert.
    EXPECT_TRUE(wire.down.bytes.empty());
}

TEST_P(Goodbyes, AWriteOfNothingFinishesTheAnswer) {
    if (kind.events == Events::off)
        return;
    wire.down.room = 10000;
    EXPECT_EQ(server.write(answer), kind.blockedWrite());
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    wire.down.room = Pipe::unlimited;
    EXPECT_OK(server.write(""));
    // The call that finished the write passed no data, but the count is that of the accepted
    // answer, 15003.
    EXPECT_EQ(server.written, static_cast<int>(answer.size()));
    sayGoodbye();
    expectWholeAnswer();
}

TEST_P(Goodbyes, AnAnswerThatAReadHasFinishedIsNoneThatIsLost) {
    if (kind.events == Events::off)
        return;
    wire.down.room = 10000;
    EXPECT_EQ(server.write(answer), kind.blockedWrite());
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    // There is room before the read, so the read itself can send the rest of the answer. The empty
    // write then finds nothing left to send, but must still report success and the full count.
    wire.down.room = Pipe::unlimited;
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_OK(server.write(""));
    EXPECT_EQ(server.written, static_cast<int>(answer.size()));
    sayGoodbye();
    expectWholeAnswer();
}

TEST_P(Goodbyes, OneThatAReaderMeetsComesBehindTheWriteBesideIt) {
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    // The hook runs the read while the server's write is under way, and the write waits for it to
    // return. A read that waited for the end of the write would therefore hang. The read meets the
    // client's alert in the middle of the answer, and no closing alert may go out before the rest.
    wire.down.onWrite = [&] { onOtherThread([&] { EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED); }); };
    EXPECT_OK(server.write(answer));
    sayGoodbye();
    expectWholeAnswer();
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
}

TEST_P(Goodbyes, AreNoSuccessWhenTheTransportFails) {
    wire.down.room = 10000;
    EXPECT_EQ(server.write(answer), kind.blockedWrite());
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    // The room is used up, so the next attempt to send fails with this error instead of blocking.
    // Reads still report the client's clean end, as that direction is not affected, while each
    // shutdown must repeat the failure.
    wire.down.fullErrno = EPIPE;
    EXPECT_EQ(server.write(kind.events == Events::off ? answer : ""), ZVT_ERROR_IO);
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_ERROR_IO);
    EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_ERROR_IO);
}

// ---- Without events, a blocked write has to be repeated ----

struct RepeatedWrites : Goodbyes {};
// The first element of each list has to be a kind without events, because these tests expect
// ZVT_WOULD_BLOCK and pass the whole answer again.
INSTANTIATE_TEST_SUITE_P(Older, RepeatedWrites, ::testing::Values(olderKinds[0]), ::testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(Newest, RepeatedWrites, ::testing::Values(tls13Kinds[0]), ::testing::PrintToStringParamName());

TEST_P(RepeatedWrites, AGoodbyeFromAnotherThreadComesBehindTheWhole) {
    wire.down.room = 20000;
    onOtherThread([&] {
        EXPECT_EQ(server.write(answer), ZVT_WOULD_BLOCK);
        onOtherThread([&] { EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_WOULD_BLOCK); });
        wire.down.room = Pipe::unlimited;
        // Room alone does not let the shutdown through. The rest of the answer comes only when the
        // writer repeats its call, and an alert sent now would make the shortened answer look
        // complete.
        onOtherThread([&] { EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_WOULD_BLOCK); });
        EXPECT_OK(server.write(answer));
    });
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
}

// If nobody repeats a blocked write, a shutdown waits for it only for a second. Meanwhile, a program with a blocking descriptor calls the shutdown in
// a loop. This must not keep the processor busy, so each call pauses.
TEST_P(RepeatedWrites, OneThatIsGivenUpHoldsNoGoodbyeForEver) {
    int blocking[2] = {};
    ASSERT_EQ(pipe(blocking), 0);
    const auto connection = HandleRegistry::instance().connection(server.handle);
    // The wire still carries the data. The pipe only gives the connection a descriptor in blocking
    // mode, which is how pipe() creates it.
    connection->fd = blocking[1];
    connection->isDescriptorSet = true;
    wire.down.room = 20000;
    onOtherThread([&] { EXPECT_EQ(server.write(answer), ZVT_WOULD_BLOCK); });
    wire.down.room = Pipe::unlimited;
    int code = ZVT_WOULD_BLOCK, calls = 0;
    for (; code == ZVT_WOULD_BLOCK; ++calls)
        code = server.run(ZVT_SOC_SHUTDOWN);
    EXPECT_EQ(code, ZVT_ERROR_IO);
    // If the shutdown gives up after about a second, fewer than 1000 calls mean that a call takes
    // more than a millisecond on average. A loop without pauses would make far more.
    EXPECT_LT(calls, 1000);
    EXPECT_PRED1(isWait, client.read());  // no closing alert, which would make the answer look complete
    EXPECT_OK(server.write(answer));      // the writing thread was only slow, and may still finish
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
    close(blocking[0]);
    close(blocking[1]);
}

TEST_P(RepeatedWrites, NoGoodbyeHidesThatOneHasFailedHalfWay) {
    wire.down.room = 20000;
    EXPECT_EQ(server.write(answer), ZVT_WOULD_BLOCK);
    wire.down.fullErrno = EPIPE;
    EXPECT_EQ(server.write(answer), ZVT_ERROR_IO);
    // There is room again, so only the remembered failure can make the shutdown fail. The client
    // has part of the answer and must not see a clean end behind it.
    wire.down.room = Pipe::unlimited;
    EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_ERROR_IO);
    EXPECT_PRED1(isWait, client.read());
}

// In TLS 1.3, a write can be blocked by a key update before any of its data has been sealed. A shutdown must wait for this write too.
TEST_P(RepeatedWrites, NoGoodbyeHidesThatOneHasNotBegun) {
    if (!kind.isTLS13)
        return;
    wire.down.room = 0;
    EXPECT_EQ(server.run(ZVT_SOC_RENEGOTIATE), ZVT_WOULD_BLOCK);
    onOtherThread([&] { EXPECT_EQ(server.write(answer), ZVT_WOULD_BLOCK); });
    wire.down.room = Pipe::unlimited;
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    // The key update is out and nothing of the answer is under way, so the shutdown can know of
    // the write only from the call that was refused.
    EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_WOULD_BLOCK);
    onOtherThread([&] { EXPECT_OK(server.write(answer)); });
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
}

// ---- Renegotiations ----

struct InterruptedHandshakes : Goodbyes {
    // From here on, the client's writes fail as on a broken connection, because a pipe without
    // room reports fullErrno. The other direction still works, so the client can go on reading.
    void breakUpload() {
        wire.up.room = 0;
        wire.up.fullErrno = EPIPE;
    }
};
INSTANTIATE_TEST_SUITE_P(Older, InterruptedHandshakes, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());

TEST_P(InterruptedHandshakes, DataThatCannotLeaveAnyMoreAreNoSuccess) {
    if (kind.events == Events::off)
        return;  // without events, no data are kept for the end of the handshake
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    // The library accepts the answer but keeps it until the handshake ends. The client then leaves
    // without its last flight, so the kept data can no longer be sent.
    EXPECT_EQ(server.write(answer), ZVT_EVENT_IO_WANT_WRITE);
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    // The failure must not wear off after one report, or a second call would make the answer look
    // delivered. New data get a different code, because they were never accepted.
    for (int call = 0; call < 2; ++call) {
        EXPECT_EQ(server.run(ZVT_SOC_SHUTDOWN), ZVT_ERROR_SOCKET_CLOSED);
        EXPECT_EQ(server.write(""), ZVT_ERROR_SOCKET_CLOSED);
        EXPECT_EQ(server.write("one more"), ZVT_ERROR_SSL_CLOSED);
    }
    EXPECT_PRED1(isWait, client.read());  // no closing alert, because the answer is missing
}

// The server reads the client's last flight and its closing alert in one call. The data that it has kept must still be sent before its own alert.
TEST_P(InterruptedHandshakes, DataKeptForTheEndOfTheHandshakeGoBeforeTheGoodbye) {
    if (kind.events == Events::off)
        return;
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE_NEW), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(server.read(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_EQ(server.write(answer), ZVT_EVENT_IO_WANT_WRITE);
    // This read makes the difference to the test before: the client takes the server's flight and
    // sends its own last one, so the server can complete the handshake.
    EXPECT_EQ(client.read(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_OK(client.run(ZVT_SOC_SHUTDOWN));
    EXPECT_EQ(server.read(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
}

TEST_P(InterruptedHandshakes, AHelloThatCannotLeaveKeepsNothingBack) {
    EXPECT_OK(server.write(answer));
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    breakUpload();
    // The answer and the closing alert are already waiting for the client. The failed hello must
    // not discard them, nor make the client wait for a handshake that cannot go on.
    EXPECT_EQ(client.run(ZVT_SOC_RENEGOTIATE), ZVT_ERROR_IO);
    expectWholeAnswer();
}

TEST_P(InterruptedHandshakes, ARequestInTheAnswerToAFailedUploadIsPassedOver) {
    breakUpload();
    EXPECT_EQ(client.write("upload"), ZVT_ERROR_IO);
    // The request reaches the client ahead of the answer. The client cannot send a hello in reply,
    // so it has to ignore the request and read on.
    EXPECT_OK(server.run(ZVT_SOC_RENEGOTIATE));
    EXPECT_OK(server.write(answer));
    EXPECT_OK(server.run(ZVT_SOC_SHUTDOWN));
    expectWholeAnswer();
}

TEST_P(InterruptedHandshakes, APeekGoesOnBehindTheHandshake) {
    for (WireEnd* const end : {&server, &client}) {
        WireEnd& other = end == &server ? client : server;
        char byte = 0;
        int count = 0;
        const auto peek = [&] { return zvt_secure_soc_peek(end->handle, &byte, 1, &count); };
        EXPECT_PRED1(isWait, client.run(ZVT_SOC_RENEGOTIATE_NEW));
        // A peek has to carry the handshake forward as a read does, so the two ends take turns
        // until all flights are through. Data sent afterwards must then be visible to the same
        // kind of call.
        for (int flight = 0; flight < 3; ++flight) {
            EXPECT_PRED1(isWait, peek());
            EXPECT_PRED1(isWait, other.read());
        }
        EXPECT_OK(client.run(ZVT_SOC_RENEGOTIATE_NEW));
        EXPECT_OK(other.write("x"));
        EXPECT_OK(peek());
        EXPECT_EQ(byte, 'x');
        wire.settle();
    }
}

// ---- A key near its limit ----

int warnings = 0;
struct WornKeys : ::testing::TestWithParam<WireKind> {};
INSTANTIATE_TEST_SUITE_P(Older, WornKeys, ::testing::ValuesIn(olderKinds), ::testing::PrintToStringParamName());

TEST_P(WornKeys, AreReplacedInsideTheWarning) {
    WireKind kind = GetParam();
    kind.suite = "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256";
    for (const bool isClient : {true, false}) {
        Wire wire(kind);
        WireEnd &writer = isClient ? wire.client : wire.server, &reader = isClient ? wire.server : wire.client;
        const auto connection = HandleRegistry::instance().connection(writer.handle);
        connection->environment->records->enforceGcmRestrictionEx = true;
        // The callback asks for the renegotiation from inside the write that caused the warning,
        // so the library must accept a nested call on the same connection.
        connection->settings.cipherHighwaterCallback = [](void* soc, int, void*) {
            ++warnings;
            zvt_secure_soc_misc(soc, ZVT_SOC_RENEGOTIATE);
        };
        // Setting the counter avoids sending millions of records to get near the limit. Both ends
        // must get the same value, because the sequence number is part of what authenticates a
        // record, and the reader would reject a record with another one.
        constexpr std::uint64_t secondLast = 23710180;
        connection->sslHandle->write.sequence = secondLast;
        HandleRegistry::instance().connection(reader.handle)->sslHandle->read.sequence = secondLast;
        // The counter lives outside the test and is shared by both rounds and all kinds, so it has
        // to start again here.
        warnings = 0;
        std::string sent;
        for (const char* const text : {"one,", "two,", "three,", "four"}) {
            int code = writer.write(text);
            for (int flight = 0; flight < 4 && isWait(code); ++flight) {
                reader.read();
                // Without events, the blocked text is passed again. With events, the library
                // already holds it, and passing it again would send it twice.
                code = writer.write(kind.events == Events::off ? text : "");
            }
            EXPECT_OK(code);
            sent += text;
            wire.settle();
        }
        EXPECT_EQ(reader.received, sent);
        // Four writes near the limit may give only one warning, even where the old key stays in
        // use.
        EXPECT_EQ(warnings, 1);
        const bool isRequestPassedOver = !isClient && kind.events == Events::handshakes;
        // New keys count from 0 again, so a value below 10 shows that they are in use. Where the
        // client passes over the server's request, the old count goes on from 23710180.
        EXPECT_EQ(connection->sslHandle->write.sequence < 10, !isRequestPassedOver);
    }
}

}  // namespace
