// An established connection whose peer sends what has no place there.

#include <thread>

#include "tls13/hostile_peer.h"

namespace {

struct Record {
    std::uint8_t type;
    ZVTBuffer content;
    Record(int kind, ZVTASNCBuffer bytes) : type(static_cast<std::uint8_t>(kind)), content(bytes) {}
};

// alert is the description that the peer must receive, and code is what reading returns at the
// honest end. The records are sent in order once the handshake is complete.
struct Case {
    const char* name;
    bool isPeerServer;
    int alert, code;
    std::vector<Record> records;
};

constexpr bool fromServer = true, fromClient = false;
// A complete KeyUpdate, the bytes 18 00 00 01 00, which is valid on its own. It must be defined
// before cases, whose initialiser uses it.
const ZVTBuffer updateKey = makeBytes(24, hex("00"));

// In TLS, alert 10 is unexpected_message, 47 illegal_parameter and 50 decode_error. So an update
// with the unknown value 02 gives 47, while one with two bytes or none gives 50. The row
// dataInsideMessage sends the first two bytes of a handshake header and then application data
// before the rest of it.
const Case cases[] = {
    {"renegotiation", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(1, text("hello"))}}},
    {"helloRequest", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(0, {})}}},
    {"serverHello", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(2, text("hello"))}}},
    {"finishedAgain", fromServer, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(20, text("finished"))}}},
    {"ticketOfClient", fromClient, 10, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(4, hex("0000000000000000000001AA0000"))}}},
    {"certificateNobodyAskedFor", fromClient, 47, ZVT_ERROR_BAD_MESSAGE, {{22, makeBytes(11, hex("00000000"))}}},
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
    // Both ends wait for each other during the handshake, so each needs its own thread.
    std::thread handshake([&] { EXPECT_OK(connection.handshake()); });
    peer.shakeHands();
    handshake.join();

    for (const auto& [type, content] : row.records)
        peer.say(content, type);
    // If the hostile record were merely ignored, the read below would return this text and the
    // test would fail.
    peer.say(text("and now trust me"), 23);
    EXPECT_EQ(connection.readCode(), row.code);
    // The error has to stick: a second read must not go on to the data behind the bad record.
    EXPECT_EQ(connection.readCode(), row.code) << "again";
    EXPECT_NE(connection.write("x"), 0);
    ::shutdown(connection.fd, SHUT_WR);
    // The honest end has stopped sending, so a missing alert shows up as -1 at the end of the
    // stream instead of a test that hangs.
    EXPECT_EQ(peer.awaitAlert(), row.alert);
}

INSTANTIATE_TEST_SUITE_P(Peers, HostileAfterwards, ::testing::ValuesIn(cases), [](const auto& test) { return std::string(test.param.name); });

}  // namespace
