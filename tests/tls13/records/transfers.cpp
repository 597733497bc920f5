// Records over a pair of sockets: every suite, blocking sockets, key updates, limits, and records of a hostile peer.

#include <sys/socket.h>

#include <thread>

#include "record/socketio.h"
#include "state/environment/records.h"
#include "state/lock.h"
#include "tls13/keys/pair.h"

namespace {

// The term i / 251 keeps the pattern from repeating every 256 bytes: byte 0 is 0, but byte 256 is
// 1792 + 1, which is 1 after the cast. A block that is lost or moved by 256 bytes therefore shows
// up in a comparison.
ZVTBuffer makeData(unsigned length) {
    ZVTBuffer data;
    data.resize(length);
    for (unsigned i = 0; i < length; ++i)
        data.assignAt(i, static_cast<unsigned char>(i * 7 + i / 251));
    return data;
}

// Returns how many events came before the step succeeded. The step gets that number, so its first
// call can differ from the later ones. Other exceptions pass through to the caller.
template <class Step>
int countRepetitions(Step step) {  // for a step that events interrupt
    for (int count = 0;; ++count) {
        try {
            step(count);
            return count;
        } catch (const ZVTSSLIOEventException&) {
        }
    }
}

// Writes to the socket past the record layer, so neither keys nor sequence numbers of the sender
// are touched. A failed ASSERT leaves this helper, but not the test that called it.
void sendRaw(End& from, std::vector<std::uint8_t> bytes) {
    ASSERT_EQ(::send(from.connection->fd, bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
}

}  // namespace

TEST(Tls13Records, CarryDataUnderEverySuite) {
    for (const std::uint32_t suite : {0x1301, 0x1302, 0x1303, 0x1304, 0x1305}) {
        Pair pair;
        pair.useApplicationKeys(suite);
        // An empty record is valid for application data, and 16384 bytes is the largest content of
        // one record.
        for (const unsigned length : {0U, 1U, 100U, 16384U}) {
            const ZVTBuffer data = makeData(length);
            pair.client.send(data);
            EXPECT_TRUE(pair.server.receive() == data) << suite << " " << length;
            pair.server.send(data);
            EXPECT_TRUE(pair.client.receive() == data) << suite << " " << length;
        }
    }
}

TEST(Tls13Records, GoOnWhereTheSocketStopped) {
    Pair pair;
    for (End* end : {&pair.client, &pair.server})
        end->environment->useIoEvents = end->environment->useIoEventsHandshake = true;
    pair.useApplicationKeys();
    const ZVTBuffer data = makeData(150);
    Pair::throttle(1);
    // Data may be handed over in the first call alone; the later ones flush what is left, since a
    // second send would seal a second record. Header, inner type and tag come on top of the 150
    // bytes, so moving one byte at a time takes more than 150 interruptions.
    EXPECT_GT(countRepetitions([&](int count) { count == 0 ? pair.client.send(data) : pair.client.records().flush(); }), 150);
    ZVTBuffer received;
    EXPECT_GT(countRepetitions([&](int) { received = pair.server.receive(); }), 150);
    EXPECT_TRUE(received == data);
    EXPECT_EQ(pair.client.records().getWriteSequenceNumber(), 1U);  // sealed once
}

TEST(Tls13Records, HideTheirLength) {
    for (const int checkLimit : {0, 400}) {
        Pair pair;
        pair.client.environment->records->paddingProtectMaxSize = 100;
        pair.server.environment->records->paddingCheckProtectMaxSize = checkLimit;
        pair.useApplicationKeys(0x1305);
        // The inner type byte counts towards the padded size: 99 bytes and the type fill 100
        // exactly, while 100 and 300 bytes lie above it.
        for (const unsigned length : {0U, 10U, 99U, 100U, 300U}) {
            pair.client.send(makeData(length));
            EXPECT_TRUE(pair.server.receive() == makeData(length)) << length;
        }
        pair.client.send(makeData(10));
        // On the wire there are 5 bytes of header, 10 of data, 1 of type, 89 of padding and a tag
        // of 8 for suite 0x1305. The bytes bypass the server's record layer, which leaves its
        // sequence number behind, so this step comes last.
        EXPECT_EQ(takeFromSocket(pair.server).size(), 5U + 100 + 8);
    }
}

TEST(Tls13Records, KeysAreRenewedBeforeTheyWearOut) {
    Pair pair;
    pair.useApplicationKeys();
    const ZVTBuffer data = makeData(20);
    // A KeyUpdate is a header of 4 bytes and one byte that says whether an answer is wanted.
    // Decoding it moves the reading side to the next key, which must happen before the next record
    // is read.
    const auto answerUpdate = [](End& end) {
        const ZVTBuffer message = end.receive(22);
        ASSERT_EQ(message.getLength(), 5U);
        EXPECT_EQ(message[0], 24);
        TLSV13KeyUpdate update;
        update.request_update.set(message[4]);
        end.processor->d_keyUpdateProcessor->decode(update);
    };
    // The writer's limit: this record still goes out under the old key.
    pair.client.records().setWriteSequenceNumber(23693798);
    // Sequence numbers are not sent but go into the nonce, so both ends must be moved to the same
    // value or the record will not open.
    pair.server.records().setReadSequenceNumber(23693798);
    pair.client.send(data);
    EXPECT_TRUE(pair.server.receive() == data);
    answerUpdate(pair.server);
    // The count starts again with the new key. The client also asked for an update in return,
    // which it takes in next.
    EXPECT_EQ(pair.client.records().getWriteSequenceNumber(), 0U);
    answerUpdate(pair.client);
    // The reader's limit: the peer is asked at once, even if the application writes nothing.
    pair.client.records().setWriteSequenceNumber(23710182);
    pair.server.records().setReadSequenceNumber(23710182);
    pair.client.send(data);
    EXPECT_TRUE(pair.server.receive() == data);
    answerUpdate(pair.client);
    answerUpdate(pair.server);
    for (End* end : {&pair.client, &pair.server})
        end->send(data);
    EXPECT_TRUE(pair.server.receive() == data);
    EXPECT_TRUE(pair.client.receive() == data);
    // The server's number needs no change this time, because the send is refused and no record has
    // to be opened.
    pair.client.records().setWriteSequenceNumber(23726566);
    EXPECT_EQ(errorOf([&] { pair.client.send(data); }), Code::bytesExhausted);
}

// Some peers never renew their key by themselves, and a peer that only writes never sees the request to do so. Their records must still be read.
TEST(Tls13Records, AreReadFromAPeerThatRenewsNoKey) {
    Pair pair;
    pair.useApplicationKeys();
    const auto skipTo = [&](std::uint64_t number) {
        pair.client.records().setWriteSequenceNumber(number);
        pair.server.records().setReadSequenceNumber(number);
    };
    // With 0 the client neither renews its key nor stops sending, so it can play such a peer. This
    // has to follow useApplicationKeys, which sets up the suite in use.
    pair.client.crypto().cipherSuite.writeUpdateLimit = pair.client.crypto().cipherSuite.exhaustionLimit = 0;
    // Each start lies one below a limit of the test above, so the three records fall before, on
    // and after it, as with 23710181, 23710182 and 23710183.
    for (const std::uint64_t number : {23710181U, 23726565U}) {
        skipTo(number);
        for (unsigned i = 1; i <= 3; ++i) {
            pair.client.send(makeData(i));
            EXPECT_TRUE(pair.server.receive() == makeData(i)) << number << " and " << i;
        }
    }
    EXPECT_EQ(pair.client.receive(22)[0], 24);
    EXPECT_TRUE(takeFromSocket(pair.client).empty()) << "the peer is asked only once";
    // This is the largest 64-bit number; counting on would wrap to 0.
    skipTo(~std::uint64_t{0});
    pair.client.send(makeData(1));
    EXPECT_EQ(errorOf([&] { pair.server.receive(); }), Code::sequenceExhausted) << "a record number must not come again";
}

TEST(Tls13Records, RefuseWhatAHostilePeerSends) {
    struct Row {
        const char* name;
        std::vector<std::uint8_t> bytes;
        // An alert of 0 means that none is expected, because the peer does not speak TLS at all.
        int error, alert;
    };
    std::vector<std::uint8_t> forged = {23, 3, 3, 0, 40};
    forged.resize(45);
    // The forged record has room for a tag, so it fails on the tag's value and not on its length.
    // "Too long" sends just a header: 0x4112 = 16658 exceeds the permitted 16384 + 256 = 16640,
    // and the reader must refuse it without waiting for the body.
    const Row rows[] = {
        {"forged", forged, Code::Engine::badMac, 20},
        {"shorter than a tag", {23, 3, 3, 0, 1, 0}, Code::Engine::badMac, 20},
        {"too long", {23, 3, 3, 0x41, 0x12}, Code::alertQueued, 22},
        {"ChangeCipherSpec", {20, 3, 3, 0, 1, 1}, Code::alertQueued, 10},
        {"no record", {'G', 'E', 'T', ' ', '/'}, ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, 0},
    };
    for (const Row& row : rows) {
        Pair pair;
        pair.useApplicationKeys();
        sendRaw(pair.client, row.bytes);
        EXPECT_EQ(errorOf([&] { pair.server.receive(); }), row.error) << row.name;
        if (row.alert == 0)
            continue;
        // The failed read has merely queued the alert, so the client sees nothing before this
        // flush.
        pair.server.records().flush();
        const ZVTBuffer alert = pair.client.receive(21);
        EXPECT_EQ(alert[1], row.alert) << row.name;
        EXPECT_EQ(errorOf([&] { pair.server.send(text("more")); }), Code::wrongState) << row.name;
    }
}

// Early data must neither keep a server busy for ever, nor hide a forged record after it.
TEST(Tls13Records, EarlyDataEndWithTheFirstRecordThatOpens) {
    const auto early = [](unsigned length) {
        std::vector<std::uint8_t> record = {23, 3, 3, static_cast<std::uint8_t>(length >> 8), static_cast<std::uint8_t>(length)};
        record.resize(record.size() + length);
        return record;
    };
    // With handshake keys, early data are records that fail to open. Between the hellos there are
    // no keys yet, so they are told apart by their type, and the handshake record arrives in plain
    // text.
    for (const bool isBetweenHellos : {false, true}) {
        Pair pair;
        if (!isBetweenHellos)
            pair.useHandshakeKeys();
        pair.server.records().expectEarlyData();
        sendRaw(pair.client, early(0));
        sendRaw(pair.client, {20, 3, 3, 0, 1, 1});
        sendRaw(pair.client, early(16000));
        writeRecord(pair.client.records(), 22, makeData(1000));
        EXPECT_EQ(pair.server.receive(20).getLength(), 1U);
        EXPECT_TRUE(pair.server.receive(22) == makeData(1000));
        sendRaw(pair.client, early(1));
        ::shutdown(pair.client.connection->fd, SHUT_WR);
        // Under keys, the record that opened has ended the skipping, so one more bad record is an
        // error. Between the hellos the skipping goes on until the stream ends, which the shutdown
        // brings about.
        EXPECT_EQ(errorOf([&] { pair.server.receive(); }), isBetweenHellos ? 0 : Code::Engine::badMac);
    }
    Pair pair;
    pair.useHandshakeKeys();
    pair.server.records().expectEarlyData();
    // Empty records add nothing to a sum of content lengths, so a limit on that sum alone would
    // let all 4000 pass.
    std::vector<std::uint8_t> endless;
    for (int i = 0; i < 4000; ++i)
        endless.insert(endless.end(), {23, 3, 3, 0, 0});
    sendRaw(pair.client, endless);
    ::shutdown(pair.client.connection->fd, SHUT_WR);
    EXPECT_EQ(errorOf([&] { pair.server.receive(); }), Code::Engine::badMac);
}

TEST(Tls13Records, ApplicationDataNeedItsKeys) {
    Pair pair;
    EXPECT_EQ(errorOf([&] { pair.client.send(text("secret")); }), Code::wrongState);
    pair.useHandshakeKeys();
    EXPECT_EQ(errorOf([&] { pair.client.send(text("secret")); }), Code::wrongState);
    // The refusals must come before anything is written, be it in plain text or under the
    // handshake keys.
    EXPECT_TRUE(takeFromSocket(pair.server).empty());
}

TEST(Tls13Alerts, ACloseEndsOneDirection) {
    Pair pair;
    pair.useApplicationKeys();
    // Level 1 with description 0 is close_notify. It ends the client's writing, while the server
    // can still send its answer below.
    EXPECT_EQ(errorOf([&] { pair.client.alerts().encode(SSLV3Alert(1, 0)); }), Code::alertQueued);
    pair.client.records().flush();
    EXPECT_EQ(errorOf([&] { pair.server.alerts().decode(ZVTASNCBuffer(pair.server.receive(21))); }), Code::alertEnded);
    EXPECT_EQ(pair.server.alerts().getError(), Code::Engine::peerClosed);
    pair.server.send(text("answer"));
    EXPECT_TRUE(ZVTASNCBuffer(pair.client.receive()) == text("answer"));
    EXPECT_EQ(errorOf([&] { pair.server.alerts().encode(SSLV3Alert(1, 0)); }), Code::alertQueued);
    pair.server.records().flush();
    EXPECT_EQ(errorOf([&] { pair.client.alerts().decode(ZVTASNCBuffer(pair.client.receive(21))); }), Code::alertEnded);
    // The client has already closed its side, so it must not answer the server's close with a
    // second alert.
    EXPECT_TRUE(takeFromSocket(pair.server).empty());
    EXPECT_EQ(errorOf([&] { pair.client.receive(); }), Code::wrongState);
}

TEST(Tls13Alerts, TellTheReasonWhenAsked) {
    for (const bool isSpecific : {false, true}) {
        Pair pair;
        pair.client.environment->alertSpecificError = isSpecific;
        EXPECT_EQ(errorOf([&] { pair.client.alerts().decode(SSLV3Alert(2, 50)); }), Code::alertEnded);
        // The setting changes just the reported error; the received description is kept in both
        // cases.
        EXPECT_EQ(pair.client.alerts().getError(), isSpecific ? Code::decodeError : Code::Engine::peerClosed);
        EXPECT_EQ(pair.client.connection->getEnding().receivedAlert.value().description, 50U);
    }
}

// Readers answer key updates while writers are in a socket call. Records must neither mix nor change their order.
TEST(Tls13Records, BothDirectionsRunAtOnce) {
    Pair pair(true);
    pair.useApplicationKeys();
    constexpr int records = 600;
    const ZVTBuffer data = makeData(16000);
    const auto write = [&](End& end) {
        for (int i = 0; i < records; ++i) {
            // The lock is taken anew for each round, so that the reader of the same end gets a
            // chance to send its answers.
            const ZVTSSLSOCWriteLocker lock(end.connection.get());
            // A reader that is sending an answer also sends what is queued meanwhile. With data among it, both readers could block for ever.
            waitForWriter(end.shp());
            // This holds for i = 25, 75 and so on up to 575, which makes 12 updates for each
            // writer.
            if (i % 50 == 25)
                end.processor->d_keyUpdateProcessor->encode();
            end.send(data);
        }
    };
    const auto read = [&](End& end) {
        // Key updates do not count, so the loop runs until the 600 data records are in, however
        // many updates lie between them.
        for (int count = 0; count < records;) {
            const ZVTSSLSOCReadLocker lock(end.connection.get());
            const tls13PlainRecord record = readRecord(end.records());
            if (record.type == 23) {
                ASSERT_TRUE(ZVTASNCBuffer(record) == data);
                ++count;
                continue;
            }
            TLSV13KeyUpdate update;
            update.request_update.set(record.content[4]);
            end.processor->d_keyUpdateProcessor->decode(update);
        }
    };
    // Each direction carries 600 * 16000 = 9600000 bytes, far more than a socket usually buffers,
    // so writers can finish only while the readers run. std::ref is needed because a thread copies
    // its arguments.
    std::thread threads[] = {std::thread(write, std::ref(pair.client)), std::thread(write, std::ref(pair.server)),
                             std::thread(read, std::ref(pair.client)), std::thread(read, std::ref(pair.server))};
    for (std::thread& thread : threads)
        thread.join();
}
