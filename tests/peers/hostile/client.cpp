// Malformed, misplaced, truncated, repeated or overlong messages to a server: it must answer with an alert, and then nothing more.

#include <thread>

#include "peers/hostile/rawpeer.h"

namespace {

using namespace raw;

// An RSA key exchange, so the server sends no ServerKeyExchange, and the client's key exchange is
// an encrypted secret after a two-byte length.
constexpr int rsaSuite = 0x009C;

struct Case {
    const char* name;
    int alert;  // 0: none
    // What handshake() returns on the server's side. It is checked as well as the alert, because
    // many rows share an alert but differ in code.
    int code;   // of the handshake
    // Runs on the thread of the test while the server shakes hands on another. It may hang up
    // itself; the test does so afterwards in either case.
    std::function<void(Peer&)> script;
};

// Returns a new value for each call, so a row can spoil its own copy without touching the others.
Hello hello() {
    return clientHelloWith({rsaSuite, 0xC02F});
}
std::string helloRecord(const Hello& hello) {
    return messageRecord(clientHello, hello.body());
}

// The client sends only a hello with this change.
Case bad(const char* name, int alert, int code, const std::function<void(Hello&)>& change) {
    // The change is made while the table is built. The script keeps a copy of the result and
    // merely sends it.
    Hello changed = hello();
    change(changed);
    return {name, alert, code, [=](Peer& peer) { peer.send(helloRecord(changed)); }};
}
// The client sends these bytes before anything else.
Case first(const char* name, int alert, int code, const std::string& bytes) {
    return {name, alert, code, [=](Peer& peer) { peer.send(bytes); }};
}
// The client sends these bytes in place of its key exchange.
Case then(const char* name, int alert, int code, const std::string& bytes) {
    return {name, alert, code, [=](Peer& peer) {
                peer.send(helloRecord(hello()));
                // Shows that the server has accepted the hello and waits for the key exchange. An
                // alert after this point is an answer to the bytes below, not to the hello.
                EXPECT_TRUE(peer.awaitMessage(serverHelloDone));
                peer.send(bytes);
            }};
}

// The secret is not a real ciphertext, but no row expects a complaint about that: the server goes
// on, and forgedFinished fails later with a bad MAC. The two-byte length and 256 bytes make a body
// of 258.
const std::string keyExchange = messageRecord(clientKeyExchange, sized(2, std::string(256, 'k')));
const std::string switchKeys = record(changeCipherSpec, "\x01");

// Many rows announce more than they deliver. In sessionIdBeyondEnd the length says 255 where 8
// bytes are left: 6 for the suites and 2 for the compression. In groupsCutShort a list of 8 bytes
// holds 2.
std::vector<Case> cases() {
    // Without a record header, so that the row "interrupted" can divide its 47 bytes: 20 go into a
    // handshake record and 27 into one of application data, which must not be accepted as the
    // rest.
    const std::string wholeHello = message(clientHello, hello().body());
    return {
        bad("noCommonSuite", 40, ZVT_ERROR_NO_CIPHERS, [](Hello& h) { h.suites = sized(2, number(0x1234, 2)); }),
        bad("noSuites", 40, ZVT_ERROR_NO_CIPHERS, [](Hello& h) { h.suites = sized(2, ""); }),
        bad("noUsableCompression", 40, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.compression = sized(1, "\x05"); }),
        bad("noCompressionList", 50, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.compression = ""; }),
        bad("sessionIdBeyondEnd", 50, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.sessionId = "\xFF"; }),
        bad("extensionsBeyondEnd", 50, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.extensions = number(9, 2) + extension(23, ""); }),
        bad("bytesBehindExtensions", 50, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.extensions = sized(2, extension(23, "")) + "x"; }),
        bad("extensionCutShort", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = sized(2, number(23, 2) + "\x00"); }),
        bad("groupsCutShort", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = sized(2, extension(10, number(8, 2) + number(23, 2))); }),
        bad("versionsCutShort", 50, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.extensions = sized(2, extension(43, "\x04\x03")); }),
        bad("oldVersion", 40, ZVT_ERROR_NO_CIPHERS, [](Hello& h) { h.version = number(0x0300, 2); }),
        first("helloOfThreeBytes", 50, ZVT_ERROR_BAD_PEER, messageRecord(clientHello, "\x03\x03 ")),
        first("applicationData", 10, ZVT_ERROR_BAD_MESSAGE, record(applicationData, "GET /")),
        first("changeCipherSpec", 10, ZVT_ERROR_BAD_MESSAGE, switchKeys),
        first("keyExchange", 10, ZVT_ERROR_BAD_MESSAGE, keyExchange),
        first("serverHello", 10, ZVT_ERROR_BAD_MESSAGE, messageRecord(serverHello, serverHelloWith(rsaSuite).body())),
        first("unknownRecord", 10, ZVT_ERROR_BAD_MESSAGE, record(99, "what?")),
        first("heartbeat", 10, ZVT_ERROR_BAD_MESSAGE, record(heartbeat, std::string("\x01\x40\x00", 3))),
        first("http", 10, ZVT_ERROR_BAD_MESSAGE, "GET / HTTP/1.0\r\n\r\n"),
        first("emptyRecord", 10, ZVT_ERROR_BAD_MESSAGE, record(handshake, "")),
        first("hugeMessage", 50, ZVT_ERROR_IO, record(handshake, "\x01\xFF\xFF\xFF" + std::string(9000, 'x'))),
        first("interrupted", 40, ZVT_ERROR_BAD_MESSAGE, record(handshake, wholeHello.substr(0, 20)) + record(applicationData, wholeHello.substr(20))),
        first("fatalAlert", 0, ZVT_ERROR_SOCKET_CLOSED, record(alert, std::string("\x02\x28"))),
        first("alertOfOneByte", 40, ZVT_ERROR_BAD_MESSAGE, record(alert, "\x02")),
        {"silence", 0, ZVT_ERROR_SOCKET_CLOSED, [](Peer& peer) { peer.hangUp(); }},
        {"half", 0, ZVT_ERROR_SOCKET_CLOSED,
         [](Peer& peer) {
             // The whole record has 52 bytes. After 30 of them, 9 of headers, 2 of version and 19
             // of the random, the server still waits for more when the stream ends.
             peer.send(helloRecord(hello()).substr(0, 30));
             peer.hangUp();
         }},
        then("helloAgain", 10, ZVT_ERROR_BAD_MESSAGE, helloRecord(hello())),
        then("finishedAtOnce", 10, ZVT_ERROR_BAD_MESSAGE, messageRecord(finished, std::string(12, 'f'))),
        then("changeCipherSpecAtOnce", 10, ZVT_ERROR_BAD_MESSAGE, switchKeys),
        then("certificateVerifyAtOnce", 10, ZVT_ERROR_BAD_MESSAGE, messageRecord(certificateVerify, std::string("\x04\x01\x00\x01s", 5))),
        then("emptyKeyExchange", 50, ZVT_ERROR_BAD_PEER, messageRecord(clientKeyExchange, "")),
        then("keyExchangeBeyondEnd", 50, ZVT_ERROR_BAD_MESSAGE, messageRecord(clientKeyExchange, number(256, 2) + "short")),
        then("keyExchangeTwice", 10, ZVT_ERROR_BAD_MESSAGE, keyExchange + keyExchange),
        then("finishedInClear", 10, ZVT_ERROR_BAD_MESSAGE, keyExchange + messageRecord(finished, std::string(12, 'f'))),
        then("forgedFinished", 20, ZVT_ERROR_BAD_MAC, keyExchange + switchKeys + record(handshake, std::string(40, 'f'))),
        then("changeCipherSpecOfTwo", 50, ZVT_ERROR_BAD_MESSAGE, keyExchange + record(changeCipherSpec, "\x02")),
        then("changeCipherSpecWithTail", 50, ZVT_ERROR_BAD_MESSAGE, keyExchange + record(changeCipherSpec, "\x01\x01")),
        then("dataBeforeFinished", 10, ZVT_ERROR_BAD_MESSAGE, keyExchange + record(applicationData, "early")),
        then("otherVersion", 70, ZVT_ERROR_PROTOCOL_MISMATCH, record(handshake, "x", 0x0301)),
    };
}

class HostileClient : public ::testing::TestWithParam<Case> {};

TEST_P(HostileClient, getsItsAlert) {
    const Case& row = GetParam();
    const Environment environment(ZVT_SERVER_SESSION, Authority::get().rsaServer, speak(TLS12));
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    int code = 0;
    // The handshake blocks until the peer speaks, so it needs a thread of its own. The shutdown at
    // its end is what lets awaitEnd() return.
    std::thread server([&] {
        code = connection.handshake();
        ::shutdown(connection.fd, SHUT_WR);  // like an application that closes after a failure
    });
    Peer peer(theirs);
    row.script(peer);
    // Ends the input of a server that still waits for bytes, which would otherwise hold up the
    // handshake. The peer can still read the answer.
    peer.hangUp();
    const int end = peer.awaitEnd();
    // The thread writes code, so it may be read only after the join.
    server.join();
    expectAlert(connection, end, row.alert);
    EXPECT_EQ(code, row.code) << zvt_strerror(code);
    // A failed handshake must leave the connection unusable: nothing may be sent on it afterwards.
    EXPECT_NE(connection.write("x"), 0);
}

INSTANTIATE_TEST_SUITE_P(TLS12, HostileClient, ::testing::ValuesIn(cases()), [](const auto& test) { return std::string(test.param.name); });

}  // namespace
