/*
 * Exercises the record layer beneath a handshake: how messages are gathered from records, and how
 * outgoing ones are held back to share a socket call. Reading tests mostly put handmade records
 * into one socket and let the engine at the other end read them. Writing tests go through the
 * engine and look at the number of socket calls since the last throttle(). One thread plays both
 * ends without blocking, so a read that lacks data comes back at once with a code or an exception.
 * Records travel in the clear unless a test calls agree() first.
 */
#include <sys/socket.h>

#include "record/codes.h"
#include "record/connectionpair.h"
#include "record/recordread.h"
#include "record/recordwrite.h"
#include "state/environment/records.h"

namespace {

constexpr std::uint8_t changeCipherSpec = 20, alert = 21, handshake = 22;
using Bytes = std::vector<std::uint8_t>;

// A handshake header is the type and a length of three bytes, high byte first: 20000 becomes 0,
// 0x4E, 0x20. The type also seeds the body, so that messages of different types differ in content
// and a mix-up shows.
Bytes makeMessage(std::uint8_t type, std::size_t length) {
    Bytes message = makeBytes(length, type);
    const std::uint8_t header[] = {type, static_cast<std::uint8_t>(length >> 16), static_cast<std::uint8_t>(length >> 8),
                                   static_cast<std::uint8_t>(length)};
    message.insert(message.begin(), header, header + 4);
    return message;
}
// Writes to the socket directly, past the engine and the throttle, so these sends do not appear in
// socketCalls(). Nothing is encrypted, and the content must fit a length of two bytes.
void sendRecord(Side& peer, std::uint8_t type, const Bytes& content) {
    Bytes record{type, 3, 3, static_cast<std::uint8_t>(content.size() >> 8), static_cast<std::uint8_t>(content.size())};
    record.insert(record.end(), content.begin(), content.end());
    ASSERT_EQ(send(peer.connection->fd, record.data(), record.size(), 0), static_cast<ssize_t>(record.size()));
}
Bytes join(std::initializer_list<Bytes> parts) {
    Bytes whole;
    for (const Bytes& part : parts)
        whole.insert(whole.end(), part.begin(), part.end());
    return whole;
}

// Returns the next message, as the engine receives it; empty if there is none, with the code in `code`.
Bytes nextMessage(Side& side, int& code) {
    SSLHandle& shp = side.shp();
    // A positive result is the length that the header announces, and only then is there something
    // for ReadMsg to fetch. With I/O events, missing data may arrive as an exception, which is
    // left to the caller.
    code = GetV3Header(shp);
    if (code > 0)
        code = ReadMsg(shp);
    if (code <= 0)
        return {};
    // The bytes lie in a buffer of the engine, so they are copied before the length of 0 gives
    // them up.
    const Bytes message(shp.recordData, shp.recordData + shp.recordLength);
    shp.recordLength = 0;
    return message;
}

TEST(Messages, ComeOutWholeHoweverTheyWereCut) {
    const Bytes messages[] = {makeMessage(2, 70), makeMessage(14, 0), makeMessage(11, 20000), makeMessage(12, 300)};
    const Bytes all = join({messages[0], messages[1], messages[2], messages[3]});
    // The messages take 74, 4, 20004 and 304 bytes with their headers. Cuts of 1 and 3 split a
    // header, 4 ends right after one and 5 takes one more byte. 74 and 78 end exactly at a message
    // boundary, and 16384 is the largest plaintext that a TLS record may hold.
    for (const std::size_t cut : {1u, 3u, 4u, 5u, 74u, 78u, 1000u, 16384u}) {
        for (const bool nonBlocking : {false, true}) {
            ConnectionPair pair;
            if (nonBlocking)
                pair.server.useEvents();
            std::size_t sent = 0;
            const auto sendSome = [&] {
                const std::size_t count = std::min(cut, all.size() - sent);
                if (count != 0)
                    sendRecord(pair.client, handshake,
                               Bytes(all.begin() + static_cast<std::ptrdiff_t>(sent), all.begin() + static_cast<std::ptrdiff_t>(sent + count)));
                sent += count;
            };
            for (const Bytes& expected : messages) {
                Bytes message;
                // Data is sent only after the engine has asked for it, so it has to keep its
                // partial message across many calls.
                while (message.empty()) {
                    int code = 0;
                    try {
                        message = nextMessage(pair.server, code);
                    } catch (const ZVTSSLIOWantReadEventException&) {
                        code = Code::wantRead;
                    }
                    if (message.empty()) {
                        ASSERT_TRUE(code == Code::wouldBlock || code == Code::wantRead) << code;
                        // If everything has been sent and the engine still wants more, the loop
                        // would never end.
                        ASSERT_LT(sent, all.size());
                        sendSome();
                    }
                }
                ASSERT_EQ(message, expected) << "cut at " << cut;
            }
        }
    }
}

// The first record holds 50 of the message's 104 bytes. Both records are in the socket before the
// read starts, so a single call meets the interruption.
TEST(Messages, NothingMayComeBetweenTheirParts) {
    for (const std::uint8_t type : {changeCipherSpec, alert, std::uint8_t{23}}) {
        ConnectionPair pair;
        const Bytes message = makeMessage(11, 100);
        sendRecord(pair.client, handshake, Bytes(message.begin(), message.begin() + 50));
        sendRecord(pair.client, type, {1});
        int code = 0;
        try {
            nextMessage(pair.server, code);
            ADD_FAILURE();
        } catch (const ZVTSSLException& exception) {
            EXPECT_EQ(exception.getError(), Code::Engine::badMessage);
            EXPECT_EQ(exception.getExtra(), Alert::handshakeFailure);
        }
    }
}

TEST(Messages, TheAnnouncedLengthIsJudgedAtOnce) {
    for (const std::uint32_t excess : {0u, 1u}) {
        ConnectionPair pair;
        // The limit includes the four header bytes. With no excess the message is just allowed,
        // and the engine waits for the rest; one byte more must fail although just one byte of the
        // body has arrived.
        const std::uint32_t length = static_cast<std::uint32_t>(pair.server.environment->records->maxSslMessageSize) - 4 + excess;
        sendRecord(pair.client, handshake,
                   {11, static_cast<std::uint8_t>(length >> 16), static_cast<std::uint8_t>(length >> 8), static_cast<std::uint8_t>(length), 0});
        int code = 0, alert = 0;
        try {
            nextMessage(pair.server, code);
        } catch (const ZVTSSLException& exception) {
            code = exception.getError();
            alert = exception.getExtra();
        }
        EXPECT_EQ(code, excess == 0 ? Code::wouldBlock : Code::Engine::ioFailed);
        EXPECT_EQ(alert, excess == 0 ? noAlert : Alert::decodeError);
    }
}

// Version {0, 0} means that none has been agreed yet, so even minor 9 passes. Afterwards another
// version gets a code of its own. GetV3Header returns the announced length without limiting it, up
// to 0xFFFF.
TEST(Headers, AreJudgedByVersion) {
    struct Case {
        ProtocolVersion agreed;
        Bytes header;
        int code;
    };
    const Case cases[] = {
        {{0, 0}, {22, 3, 9, 0, 7}, 7},
        {{0, 0}, {0x80, 0x2e, 1, 3, 3}, Code::Engine::badMessage},
        {{0, 0}, {0x81, 3, 1, 3, 3}, Code::Engine::badMessage},  // 259 bytes in SSLv2 format
        {{3, 3}, {22, 3, 3, 0xFF, 0xFF}, 0xFFFF},
        {{3, 3}, {22, 3, 1, 0, 7}, Code::otherVersion},
        {{3, 3}, {22, 3}, Code::wouldBlock},
    };
    for (const Case& test : cases) {
        ConnectionPair pair;
        pair.server.shp().version = test.agreed;
        ASSERT_GT(send(pair.client.connection->fd, test.header.data(), test.header.size(), 0), 0);
        EXPECT_EQ(GetV3Header(pair.server.shp()), test.code);
        // Whatever the verdict, the bytes read so far stay in recordHeader. For the header of two
        // bytes this lets a later call continue.
        EXPECT_TRUE(std::equal(test.header.begin(), test.header.end(), pair.server.shp().recordHeader.begin()));
    }
    ConnectionPair pair;
    // The end of the stream must not look like a mere lack of data.
    shutdown(pair.client.connection->fd, SHUT_WR);
    EXPECT_EQ(GetV3Header(pair.server.shp()), Code::Engine::peerClosed);
}

TEST(Headers, AnnounceSomething) {
    ConnectionPair pair;
    sendRecord(pair.client, handshake, {});
    EXPECT_THROW(GetV3Header(pair.server.shp()), ZVTSSLException);
}

// The count covers the socket calls since the last throttle() or the creation of the pair, not
// just those of these messages. Each write reports its full 14 bytes, 4 of header and 10 of body,
// even if the message is held back.
int callsOf(Side& side, const Bytes& types) {
    for (const std::uint8_t type : types) {
        const Bytes message = makeMessage(type, 10);
        EXPECT_EQ(WriteHskMsg(side.shp(), message.data(), static_cast<int>(message.size())), 14);
    }
    return ConnectionPair::socketCalls();
}

// A side sends all messages of a flight in one socket call, even without I/O events.
TEST(Flights, LeaveWithTheirLastMessage) {
    struct Case {
        bool server, resumed, certificateOwed;
        Bytes before;   // the types of the first messages
        bool finishes;  // ChangeCipherSpec and Finished follow them
        std::size_t records;
    };
    // Handshake messages in a row can share a record, so the five of the first case need one. In
    // the resumed case, the hello and the ticket stay apart, and with ChangeCipherSpec and
    // Finished that makes four. ChangeCipherSpec has a content type of its own and can never share
    // a record with handshake messages.
    const Case cases[] = {
        {true, false, false, {2, 11, 12, 13, 14}, false, 1},
        {true, true, false, {2, 4}, true, 4},
        {false, false, false, {16}, true, 3},
        {false, false, true, {11, 16, 15}, true, 3},
        {false, false, false, {1}, false, 1},
        {true, false, false, {2, 11, 99, 14}, false, 1},  // a message of unknown type stays in its place
    };
    for (const Case& test : cases) {
        ConnectionPair pair;
        Side &side = test.server ? pair.server : pair.client, &peer = test.server ? pair.client : pair.server;
        // These must be set before the first write, because they tell the engine which message
        // ends the flight.
        side.shp().session->newSession = !test.resumed;
        side.shp().certificateOwed = test.certificateOwed;
        callsOf(side, test.before);
        if (test.finishes) {
            // Nothing may leave before Finished, or the flight would take more than one call.
            EXPECT_EQ(ConnectionPair::socketCalls(), 0);
            const std::uint8_t one = 1;
            EXPECT_EQ(SSL_Write(side.shp(), &one, 1, changeCipherSpec), 1);
            callsOf(side, {20});
        }
        EXPECT_EQ(ConnectionPair::socketCalls(), 1);
        Bytes wire(10000);
        wire.resize(static_cast<std::size_t>(recv(peer.connection->fd, wire.data(), wire.size(), 0)));
        std::size_t records = 0;
        // Steps from record to record by the 5 header bytes plus the length in bytes 3 and 4. A
        // lone message of 14 bytes thus makes a step of 19.
        for (std::size_t i = 0; i < wire.size(); i += 5 + static_cast<std::size_t>(wire[i + 3] << 8 | wire[i + 4]))
            ++records;
        EXPECT_EQ(records, test.records);
    }
}

// One side writes several flights in a row, so the engine has to notice that a new one begins
// after the last message of the one before.
TEST(Flights, FollowEachOtherInFullAndResumedHandshakes) {
    struct Step {
        bool server, resumed;
        Bytes held, last;
    };
    const std::vector<Step> handshakes[] = {
        {{true, false, {2, 11}, {14}}, {true, false, {4}, {20}}},
        {{true, true, {2, 4}, {20}}},
        {{false, false, {}, {1}}, {false, false, {16}, {20}}},
        {{false, true, {}, {1}}, {false, true, {}, {20}}},
    };
    for (const std::vector<Step>& steps : handshakes) {
        ConnectionPair pair;
        Side& side = steps.front().server ? pair.server : pair.client;
        side.useEvents();
        side.shp().session->newSession = !steps.front().resumed;
        for (const Step& step : steps) {
            // Resets the count, since callsOf() would otherwise include the calls of the previous
            // step.
            ConnectionPair::throttle(0, 0);
            EXPECT_EQ(callsOf(side, step.held), 0);
            EXPECT_GT(callsOf(side, step.last), 0);
            EXPECT_FALSE(side.shp().output.writeBlocked());
        }
    }
}

// A warning, level 1, waits with the flight. A fatal alert, level 2, ends the handshake, so no
// later message would push out what is held; it must take everything along in one call.
TEST(Flights, AnAlertTakesThemAlong) {
    ConnectionPair pair;
    pair.server.useEvents();
    pair.server.shp().session->newSession = false;
    EXPECT_EQ(callsOf(pair.server, {2}), 0);
    const std::uint8_t noCertificate[] = {1, 41}, fatal[] = {2, 40};
    EXPECT_EQ(SSL_Write(pair.server.shp(), noCertificate, 2, alert), 2);
    EXPECT_EQ(ConnectionPair::socketCalls(), 0);
    EXPECT_EQ(SSL_Write(pair.server.shp(), fatal, 2, alert), 2);
    EXPECT_EQ(ConnectionPair::socketCalls(), 1);
}

TEST(Messages, ARecordThatIsOpenedElsewhereDoesNotHideTheOneBefore) {
    ConnectionPair pair;
    pair.agree({3, 3}, makeSpec(CipherSpec::AES_GCM, CipherSpec::noHash, 16, CipherSpec::prfSHA256));
    const Bytes secret(9000, 0x5A);
    Bytes received(5000);
    SSLHandle& shp = pair.server.shp();
    for (const int length : {9000, 5000})
        ASSERT_EQ(SSL_Write(pair.client.shp(), secret.data(), length, 23), length);
    // The first record does not fit the caller's 5000 bytes, so it is opened in the engine's
    // buffer and its last 4000 bytes wait for the second read. The third read has room for its
    // whole record.
    for (const int length : {5000, 4000, 5000})
        ASSERT_EQ(SSL_Read(shp, received.data(), 5000), length);
    // The pointer stands at the end of the caller's memory, so the last record was opened there.
    // Releasing the engine's buffer must still clear what the first record left in it.
    EXPECT_EQ(shp.recordData, received.data() + received.size());
    releaseReadBuffer(shp);

    // The client takes a buffer on the same thread and gets the one just released, as its size
    // confirms.
    GetReadBuf(pair.client.shp(), 1);
    const ZVTASNCBuffer inherited = pair.client.shp().readBuffer;
    ASSERT_GE(inherited.getLength(), secret.size());
    // Looks for a run of 16 because the buffer may hold ciphertext, where a single 0x5A can occur
    // by chance.
    EXPECT_EQ(std::search_n(inherited.begin(), inherited.end(), 16, secret.front()), inherited.end());
}

TEST(Messages, AnIdleConnectionLeavesNoPlaintextBehind) {
    ConnectionPair pair;
    const Bytes secret(5000, 0x5A);
    // Without keys the content arrives in the clear, and any 0x5A found later must come from it.
    sendRecord(pair.client, 23, secret);
    SSLHandle& shp = pair.server.shp();
    Bytes received(secret.size());
    ASSERT_EQ(SSL_Read(shp, received.data(), static_cast<int>(received.size())), static_cast<int>(secret.size()));
    releaseReadBuffer(shp);
    EXPECT_TRUE(shp.readBuffer.empty());

    SSLHandle& next = pair.client.shp();
    GetReadBuf(next, 1);
    const ZVTASNCBuffer inherited = next.readBuffer;
    EXPECT_GE(inherited.getLength(), secret.size());
    // The record's header bytes do not include 0x5A either, so here a single hit is enough to
    // fail.
    EXPECT_EQ(std::count(inherited.begin(), inherited.end(), secret.front()), 0);
}

// An SSLv3 client without a certificate sends an alert in the middle of its flight. If the socket is full then, the write must still succeed, so that
// the rest of the flight follows.
TEST(Renegotiation, AFullSocketDoesNotStopAFlightAtItsAlert) {
    for (const bool isForHandshakes : {false, true}) {
        ConnectionPair pair;
        SSLHandle& client = pair.client.shp();
        pair.client.environment->useIoEvents = true;
        pair.client.environment->useIoEventsHandshake = isForHandshakes;
        client.hasRenegotiated = true;
        // Tells the flight logic that a handshake is under way without writing anything. The
        // length is given because the text contains zeros.
        client.handshakeFlight.examineMessage(ZVTASNCBuffer("\1\0\0\0", 4), ContentType::handshake);  // the client's hello
        // One byte goes out, then the next call is refused, so the alert's 7 bytes, 5 of header
        // and 2 of content, cannot leave at once.
        ConnectionPair::throttle(1, 1);
        constexpr std::uint8_t noCertificate[] = {Alert::warning, Alert::noCertificate};
        // The result counts the alert as written although part of it still waits in `output`, as
        // the next line confirms.
        EXPECT_EQ(SSL_Write(client, noCertificate, sizeof noCertificate, ContentType::alert), 2);
        EXPECT_TRUE(client.output.writeBlocked());
    }
}

}  // namespace
