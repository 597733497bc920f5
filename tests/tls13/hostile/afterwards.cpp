// An established connection whose peer sends messages that are not allowed there.

#include <fcntl.h>

#include <thread>

#include "support/memoryend.h"
#include "tls13/hostile/peer.h"

namespace {

// One record as the peer sends it. The types are those of TLS: 20 for ChangeCipherSpec, 21 for
// alerts, 22 for handshake messages and 23 for application data.
struct Record {
    std::uint8_t type;
    ZVTBuffer content;
    Record(int kind, ZVTASNCBuffer bytes) : type(static_cast<std::uint8_t>(kind)), content(bytes) {}
};

// isPeerServer is the role of the hostile end, and our connection takes the other one. The alert
// is what the peer must receive, the code is what our first read must return.
struct Case {
    const char* name;
    bool isPeerServer;
    int alert, code;
    std::vector<Record> records;
};

constexpr bool fromServer = true, fromClient = false;
// A complete KeyUpdate that asks for no answer. It has to be defined above the table, which copies
// it while the globals of this file are initialized in order.
const ZVTBuffer updateKey = makeBytes(24, hex("00"));

// Many rows are well-formed messages that are wrong only for their sender or their moment. The
// update rows differ in the body: the value 2 is undefined and gives alert 47, while a body of two
// bytes or none cannot be decoded and gives 50. Two updates in one record are refused because the
// keys change behind the first. In "dataInsideMessage", 18 00 is half of the four-byte header of a
// KeyUpdate, so the data arrives in the middle of a message.
const Case cases[] = {
    {"renegotiation", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(1, text("hello"))}}},
    {"helloRequest", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(0, {})}}},
    {"serverHello", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(2, text("hello"))}}},
    {"finishedAgain", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(20, text("finished"))}}},
    {"ticketOfClient", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(4, hex("0000000000000000000001AA0000"))}}},
    {"certificateNobodyAskedFor", fromClient, 47, ZVT_INVALID_STATE, {{22, makeBytes(11, hex("00000000"))}}},
    {"certificateOfServer", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(11, hex("00000000"))}}},
    {"requestNotAllowed", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(13, hex("01AA0008000D000400020403"))}}},
    {"unknownMessage", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(99, text("what?"))}}},
    {"unknownUpdate", fromClient, 47, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(24, hex("02"))}}},
    {"longUpdate", fromClient, 50, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(24, hex("0000"))}}},
    {"updateWithoutBody", fromClient, 50, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(24, {})}}},
    {"updatesInOneRecord", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, updateKey + updateKey}}},
    {"dataInsideMessage", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, hex("1800")}, {23, text("data")}}},
    {"unknownRecord", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{99, text("what?")}}},
    {"heartbeat", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{24, hex("01000000")}}},
    {"changeCipherSpec", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{20, hex("01")}}},
    {"alertOfOneByte", fromClient, 50, ZVT_ERROR_BAD_MESSAGE, {{21, hex("02")}}},
};

class HostileAfterwards : public ::testing::TestWithParam<Case> {};

TEST_P(HostileAfterwards, endsTheConnection) {
    const Case& row = GetParam();
    const TestKeys& keys = TestKeys::get();
    const Environment environment(row.isPeerServer ? ZVT_CLIENT_SESSION : ZVT_SERVER_SESSION, row.isPeerServer ? keys.trust : keys.serverKeys,
                                  onlyTLS13());
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, row.isPeerServer, keys.serverKeys);
    peer.useKey("server");
    // Both ends wait for each other during the handshake, so ours runs in its own thread while
    // this one plays the peer. After the join, one thread uses both ends in turn.
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();

    for (const auto& [type, content] : row.records)
        peer.say(content, type);
    // Valid application data behind the forbidden record. If our side skipped the record instead
    // of ending the connection, the read would deliver this text and return 0.
    peer.say(text("and now trust me"), 23);
    EXPECT_EQ(connection.readCode(), row.code);
    // The reason is reported once. Later reads say only that the connection can no longer be used.
    EXPECT_EQ(connection.readCode(), ZVT_INVALID_STATE) << "the connection is over";
    EXPECT_NE(connection.write("x"), 0);
    ::shutdown(connection.fd, SHUT_WR);
    // Our sending direction was shut just before, so the peer reaches the end of the stream and
    // does not wait forever if no alert was sent.
    EXPECT_EQ(peer.awaitAlert(), row.alert);
}

// The framework builds test names from these strings, so the names in the table must be unique and
// free of spaces and punctuation.
INSTANTIATE_TEST_SUITE_P(Peers, HostileAfterwards, ::testing::ValuesIn(cases), [](const auto& test) { return std::string(test.param.name); });

// Partial messages, several messages in one record and empty records must have no effect that an application notices.
TEST(AfterwardsTLS13, unusualRecordsAreTaken) {
    const TestKeys& keys = TestKeys::get();
    const Environment environment(ZVT_CLIENT_SESSION, keys.trust, onlyTLS13({{ZVT_SSL_EXTN_NEWSESSIONTICKET_ENABLE, 1}}));
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, true, keys.serverKeys);
    peer.useKey("server");
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();

    const ZVTBuffer ticket = makeBytes(4, hex("0000000A0000000001010001AA0000"));
    // Three bytes are less than the four-byte header of the message. Our side must keep them until
    // the rest arrives, as it cannot even know the length yet.
    peer.say(ZVTASNCBuffer(ticket).sub(0, 3));
    peer.say(ZVTASNCBuffer(ticket).sub(3, ticket.getLength() - 3));
    peer.say(ticket + ticket);
    // An empty data record must not look like the end of the data, nor like a read of zero bytes.
    peer.say({}, 23);
    peer.say(text("data"), 23);
    EXPECT_EQ(connection.read(4), "data");
}

// The members are constructed in the order of their declaration: the environment and the sockets
// must stand above the connection and the peer that use them.
struct EstablishedWithServer : ::testing::Test {
    const TestKeys& keys = TestKeys::get();
    const Environment environment{ZVT_CLIENT_SESSION, keys.trust, onlyTLS13()};
    const std::pair<int, int> sockets = socketPair();
    Connection connection{environment, sockets.first};
    HostilePeer peer{sockets.second, true, keys.serverKeys};

    void SetUp() override {
        peer.useKey("server");
        std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
        peer.shakeHands();
        handshake.join();
    }
    // The number packs both bytes of the last alert as description * 256 + level. The bytes 02 28
    // give 40 * 256 + 2 = 10242, and the closing alert 01 00 gives 1.
    int lastAlert() {
        int value = 0;
        EXPECT_OK(zvt_attribute_get_numeric_value(connection.handle, ZVT_TLS_ALERT_VALUE_RECEIVED, &value));
        return value;
    }
};

// Java sends user_canceled before it closes. The warning must end nothing: data may still follow, up to the closing alert.
TEST_F(EstablishedWithServer, oneThatCancelsIsHeardToTheEnd) {
    peer.say(hex("015A"), 21);
    peer.say(text("last words"), 23);
    peer.say(hex("0100"), 21);
    EXPECT_EQ(connection.read(10), "last words");
    EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED);
    // The closing alert has replaced the warning, which would read 90 * 256 + 1 = 23041.
    EXPECT_EQ(lastAlert(), 1);
}

TEST_F(EstablishedWithServer, itsRefusalIsHeardBehindTheOwnShutdown) {
    // Our shutdown ends only our own sending. The connection must go on reading, or the
    // application would never learn why the peer refused it.
    EXPECT_OK(connection.shutdown());
    peer.say(hex("0228"), 21);
    EXPECT_EQ(connection.readCode(), ZVT_ERROR_SOCKET_CLOSED);
    EXPECT_EQ(lastAlert(), 40 * 256 + 2);
}

// With its Certificate alone, a client has shown a name, but proved nothing. So the application must not see the name yet.
TEST(AfterwardsTLS13, unprovenCertificateIsNotReported) {
    const TestKeys& keys = TestKeys::get();
    const Environment environment(ZVT_SERVER_SESSION, keys.serverKeys, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}}));
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, false, keys.clientKeys);
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();

    ASSERT_OK(zvt_secure_soc_misc(connection.handle, ZVT_SOC_REQUEST_CERTIFICATE));
    peer.hearRequest();
    peer.useKey("client");
    peer.say(peer.make<tls13Certificate>());
    // The handshake above needed a blocking socket. From here on a read must return once it has
    // used up the peer's Certificate, so that the state in between can be inspected.
    ASSERT_EQ(fcntl(connection.fd, F_SETFL, O_NONBLOCK), 0);
    EXPECT_EQ(connection.readCode(), ZVT_EVENT_IO_WANT_READ);
    EXPECT_TRUE(getText(connection.handle, ZVT_PEER_CERT_CHAIN).empty());
    // Finished follows without a CertificateVerify, so the proof is missing and the connection
    // must end.
    peer.say(peer.make<tls13Finished>());
    EXPECT_EQ(connection.readCode(), ZVT_INVALID_STATE);
    EXPECT_EQ(peer.awaitAlert(), 10);
}

// A peer that always asks for new keys and reads nothing must fill its own socket, not our memory.
TEST(AfterwardsTLS13, unreadAnswersDoNotPileUp) {
    const TestKeys& keys = TestKeys::get();
    const Environment environment(ZVT_SERVER_SESSION, keys.serverKeys, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}}));
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, false, keys.trust);
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();
    // One thread now drives both ends, so neither may block when the buffers of the socket are
    // full.
    for (const int fd : {ours, theirs})
        ASSERT_EQ(fcntl(fd, F_SETFL, O_NONBLOCK), 0);

    constexpr int requests = 3000;
    for (int i = 0; i < requests; ++i) {
        peer.askForNewKeys();
        ASSERT_EQ(connection.readCode(), ZVT_EVENT_IO_WANT_READ) << i;
    }
    int answers = 0;
    // Each round lets the peer read what has arrived and then lets the connection send what it had
    // to hold back. The loop starts with 1 to get into the first round and ends when a round
    // brings no new keys.
    for (int more = 1; more != 0; answers += more) {
        more = peer.countNewKeys();
        EXPECT_EQ(connection.readCode(), ZVT_EVENT_IO_WANT_READ);
    }
    EXPECT_GT(answers, 1);
    // Fewer than 1500 answers to 3000 requests: while an answer cannot be sent, further requests
    // must not queue further answers.
    EXPECT_LT(answers, requests / 2);
    peer.say(text("x"), 23);  // both ends still have the same keys
    EXPECT_EQ(connection.readCode(), 0);
}

// A read that does not block must return, even if the peer never stops sending.
TEST(AfterwardsTLS13, endlessRecordsEndARead) {
    const TestKeys& keys = TestKeys::get();
    const Environment environment(ZVT_CLIENT_SESSION, keys.trust, onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}}));
    const ZVTBuffer ticket = makeBytes(4, hex("0000000A0000000001010001AA0000"));
    // Three kinds of records that are harmless one by one and give the application nothing: empty
    // data, tickets and a warning. In an endless row they must end the read with an error.
    for (const Record& record : {Record(23, {}), Record(22, ticket + ticket + ticket), Record(21, hex("015A"))}) {
        const auto [ours, theirs] = socketPair();
        Connection connection(environment, ours);
        HostilePeer peer(theirs, true, keys.serverKeys);
        peer.useKey("server");
        std::thread reader([&] {
            EXPECT_OK(connection.handshake());
            EXPECT_EQ(connection.readCode(), ZVT_ERROR_BAD_MESSAGE);
            ::shutdown(connection.fd, SHUT_RDWR);
        });
        peer.shakeHands();
        for (int i = 0; i < 5000; ++i)
            peer.say(record.content, record.type);
        EXPECT_EQ(peer.awaitAlert(), 10);
        reader.join();
    }
}

// Two ends that allow certificates after the handshake.
struct LateCertificate : ::testing::Test {
    const Settings settings = onlyTLS13({{ZVT_USE_IO_EVENTS_HANDSHAKE, 1}, {ZVT_TLS_EXTN_POST_HANDSHAKE_AUTH_ENABLE, 1}});
    const Environment serverSide{ZVT_SERVER_SESSION, TestKeys::get().serverKeys, settings};
    const Environment clientSide{ZVT_CLIENT_SESSION, TestKeys::get().clientKeys, settings};
    MemoryEnd server, client;
    std::string received;

    void SetUp() override {
        ASSERT_OK(server.open(serverSide.handle));
        ASSERT_OK(client.open(clientSide.handle));
        ASSERT_OK(zvt_attribute_set_buffer(client.handle, ZVT_KEYRING_LABEL, "client", 0));
        ASSERT_OK(shakeHandsInMemory(client, server));
        ASSERT_OK(server.operate(ZVT_SOC_REQUEST_CERTIFICATE));
        server.deliverTo(client);
    }
};

TEST_F(LateCertificate, isCheckedBehindTheServersShutdown) {
    ASSERT_OK(server.operate(ZVT_SOC_SHUTDOWN));
    // There is no data to read, but this read makes the client process the request and write its
    // certificate and proof.
    EXPECT_EQ(client.read(), ZVT_EVENT_IO_WANT_READ);
    ASSERT_OK(client.write("data"));
    client.deliverTo(server);
    // One read has to check the late certificate and then return the data behind it. Now that the
    // proof has arrived, the chain may be reported.
    EXPECT_OK(server.read(received));
    EXPECT_EQ(received, "data");
    EXPECT_FALSE(getText(server.handle, ZVT_PEER_CERT_CHAIN).empty());
}

TEST_F(LateCertificate, isNotSentBehindTheClientsShutdown) {
    ASSERT_OK(client.operate(ZVT_SOC_SHUTDOWN));
    // Throws away what the shutdown itself wrote, so that anything in the output afterwards must
    // come from the read.
    client.output.clear();
    ASSERT_OK(server.write("data"));
    server.deliverTo(client);
    EXPECT_OK(client.read(received));
    EXPECT_EQ(received, "data");
    // The client has closed its sending direction, so it must leave the request unanswered and
    // still deliver the server's data.
    EXPECT_EQ(client.output, "");
}

TEST(AfterwardsTLS13, unaskedCertificateIsRefusedBehindTheShutdown) {
    const TestKeys& keys = TestKeys::get();
    const Environment environment(ZVT_SERVER_SESSION, keys.serverKeys, onlyTLS13());
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    HostilePeer peer(theirs, false, keys.trust);
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();
    ASSERT_OK(connection.shutdown());
    // An empty context and an empty list of certificates, without any request from the server.
    // Having shut down its own sending must not make the server more tolerant, so the data behind
    // this message stays unread.
    peer.say(makeBytes(11, hex("00000000")));
    peer.say(text("x"), 23);
    EXPECT_EQ(connection.readCode(), ZVT_INVALID_STATE);
}

}  // namespace
