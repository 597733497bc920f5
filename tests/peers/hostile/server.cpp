// Malformed, misplaced, truncated or repeated messages to a client: it must answer with an alert, and then nothing more.

#include <thread>

#include "peers/hostile/rawpeer.h"

namespace {

using namespace raw;

// With the first suite ServerHelloDone may follow the certificate directly. The second needs a
// ServerKeyExchange in between, which the keyExchange rows omit or spoil.
constexpr int rsaSuite = 0x009C, ecdheSuite = 0xC02F;

struct Case {
    const char* name;
    int alert;  // 0: none
    // Tells apart rows with the same alert: 42 comes with ZVT_ERROR_ASN for nonsense, but with
    // ZVT_ERROR_BAD_CERT for a stranger.
    int code;   // of the handshake
    std::function<void(Peer&)> script;
};

// Each certificate has a length of three bytes, and so has the list around them. An empty vector
// gives a well-formed message whose list has length 0, as noCertificate needs.
std::string chain(const std::vector<std::string>& certificates) {
    std::string list;
    for (const std::string& each : certificates)
        list += sized(3, each);
    return messageRecord(certificate, sized(3, list));
}

const Authority& authority() {
    return Authority::get();
}

// The first flight of an honest server in three parts: ServerHello, Certificate, ServerHelloDone.
std::string greeting(int suite = rsaSuite) {
    return messageRecord(serverHello, serverHelloWith(suite).body());
}
// The server's own certificate must come first, followed by its issuer.
std::string identity() {
    return chain({authority().rsa.der(), authority().root.der()});
}
// This message has no body: its record is 5 bytes of header and 4 of message header.
const std::string done = messageRecord(serverHelloDone, "");
const std::string switchKeys = record(changeCipherSpec, "\x01");

// Waits for the ClientHello, so the bytes arrive as an answer to it. With no bytes, as in
// "silence", nothing is sent and the client just sees the stream end.
Case after(const char* name, int alert, int code, const std::string& bytes) {
    return {name, alert, code, [=](Peer& peer) {
                EXPECT_TRUE(peer.awaitMessage(clientHello));
                peer.send(bytes);
            }};
}
// The rest of the flight is honest and follows at once, so the changed field is the one reason to
// refuse. A client that overlooked it would go on and fail the row with another result.
Case bad(const char* name, int alert, int code, const std::function<void(Hello&)>& change) {
    Hello changed = serverHelloWith(rsaSuite);
    change(changed);
    return after(name, alert, code, messageRecord(serverHello, changed.body()) + identity() + done);
}

std::vector<Case> cases() {
    // The name and the kind of key are right; the issuer alone is not among the trusted ones. The
    // refusal in certificateOfStranger therefore rests on the chain.
    const pki::Identity stranger = pki::makeLeaf("localhost", pki::makeAuthority("Other Root"), {.key = pki::KeyKind::RSA});
    // Curve P-256 with an invalid point, under an invalid signature.
    const std::string point = sized(1, "\x04" + std::string(64, 'p')), signature = "\x04\x01" + sized(2, std::string(256, 's'));
    // Rows that test a later step begin with honest messages up to it. In certificateBeyondEnd the
    // list announces 900 bytes and has 4. In wrongRenegotiationInfo the extension holds "old",
    // though it must be empty in a first handshake. "half" stops after 20 of the 47 bytes of the
    // ServerHello record, inside the random.
    return {
        bad("suiteNotOffered", 47, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.suites = number(0x1301, 2); }),
        bad("unknownCompression", 47, ZVT_ERROR_BAD_PEER, [](Hello& h) { h.compression = "\x05"; }),
        bad("lowerVersion", 10, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.version = number(0x0301, 2); }),
        bad("higherVersion", 40, ZVT_ERROR_NO_CIPHERS, [](Hello& h) { h.version = number(0x0309, 2); }),
        bad("sessionIdBeyondEnd", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.sessionId = "\xFF"; }),
        bad("noCompression", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.compression = ""; }),
        bad("extensionsBeyondEnd", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = number(9, 2) + extension(23, ""); }),
        bad("bytesBehindExtensions", 50, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = sized(2, extension(0xFF01, sized(1, ""))) + "x"; }),
        bad("extensionNotAskedFor", 110, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = sized(2, extension(16, sized(2, sized(1, "h2")))); }),
        bad("wrongRenegotiationInfo", 40, ZVT_ERROR_BAD_MESSAGE, [](Hello& h) { h.extensions = sized(2, extension(0xFF01, sized(1, "old"))); }),
        after("certificateFirst", 10, ZVT_ERROR_BAD_MESSAGE, identity()),
        after("doneFirst", 10, ZVT_ERROR_BAD_MESSAGE, done),
        after("clientHello", 10, ZVT_ERROR_BAD_MESSAGE, messageRecord(clientHello, clientHelloWith({rsaSuite}).body())),
        after("applicationData", 10, ZVT_ERROR_BAD_MESSAGE, record(applicationData, "welcome")),
        after("greetingTwice", 10, ZVT_ERROR_BAD_MESSAGE, greeting() + greeting()),
        after("doneWithoutCertificate", 10, ZVT_ERROR_BAD_MESSAGE, greeting() + done),
        after("requestWithoutCertificate", 10, ZVT_ERROR_BAD_MESSAGE,
              greeting() + messageRecord(certificateRequest, sized(1, "\x01") + sized(2, "\x04\x01") + sized(2, ""))),
        after("changeCipherSpecEarly", 10, ZVT_ERROR_BAD_MESSAGE, greeting() + switchKeys),
        after("certificateTwice", 10, ZVT_ERROR_BAD_MESSAGE, greeting() + identity() + identity()),
        after("noCertificate", 42, ZVT_ERROR_BAD_CERT, greeting() + chain({}) + done),
        after("certificateOfStranger", 42, ZVT_ERROR_BAD_CERT, greeting() + chain({stranger.der()}) + done),
        after("certificateOfNonsense", 42, ZVT_ERROR_ASN, greeting() + chain({"nonsense"}) + done),
        after("certificateBeyondEnd", 50, ZVT_ERROR_BAD_MESSAGE, greeting() + messageRecord(certificate, number(900, 3) + sized(3, "x")) + done),
        after("keyExchangeMissing", 40, ZVT_INTERNAL_ERROR, greeting(ecdheSuite) + identity() + done),
        after("keyExchangeOfOneByte", 40, ZVT_ERROR_BAD_PEER, greeting(ecdheSuite) + identity() + messageRecord(serverKeyExchange, "\x03") + done),
        after("keyExchangeUnsigned", 40, ZVT_ERROR_BAD_PEER,
              greeting(ecdheSuite) + identity() + messageRecord(serverKeyExchange, "\x03" + number(23, 2) + point + signature) + done),
        after("unknownGroup", 40, ZVT_ERROR_BAD_MESSAGE,
              greeting(ecdheSuite) + identity() + messageRecord(serverKeyExchange, "\x03" + number(99, 2) + point + signature) + done),
        after("finishedInClear", 10, ZVT_ERROR_BAD_MESSAGE, greeting() + identity() + done + messageRecord(finished, std::string(12, 'f'))),
        after("forgedFinished", 20, ZVT_ERROR_BAD_MAC, greeting() + identity() + done + switchKeys + record(handshake, std::string(40, 'f'))),
        after("ticketNotPromised", 40, ZVT_ERROR_BAD_MESSAGE,
              greeting() + identity() + done + messageRecord(newSessionTicket, number(0, 4) + sized(2, "t"))),
        after("fatalAlert", 0, ZVT_ERROR_SOCKET_CLOSED, record(alert, "\x02\x28")),
        after("silence", 0, ZVT_ERROR_SOCKET_CLOSED, ""),
        after("half", 0, ZVT_ERROR_SOCKET_CLOSED, greeting().substr(0, 20)),
    };
}

class HostileServer : public ::testing::TestWithParam<Case> {};

TEST_P(HostileServer, getsItsAlert) {
    const Case& row = GetParam();
    // Offers exactly the two suites that greeting() is called with, so neither is refused as not
    // offered, while the 0x1301 of suiteNotOffered is.
    const Environment environment(
        ZVT_CLIENT_SESSION, authority().trust,
        speak(TLS12) + Settings{{ZVT_TLSV12_CIPHER_SPECS_EX, std::string("TLS_RSA_WITH_AES_128_GCM_SHA256,TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256")}});
    const auto [ours, theirs] = socketPair();
    Connection connection(environment, ours);
    int code = 0;
    // The client speaks first and then blocks for the answer, so it runs beside the script. Its
    // shutdown marks the end of the stream for the peer, after a success as well as a failure.
    std::thread client([&] {
        code = connection.handshake();
        ::shutdown(connection.fd, SHUT_WR);
    });
    // Takes over the descriptor and closes it at the end of the test.
    Peer peer(theirs);
    row.script(peer);
    // Needed by rows whose bytes leave the client waiting, such as "half": the end of the stream
    // makes its handshake return.
    peer.hangUp();
    // Returns once the client has shut down its sending side, and fails the test if a record
    // follows an alert.
    const int end = peer.awaitEnd();
    // Must precede the checks below, as the thread writes code and uses the connection.
    client.join();
    // For 0 this demands that no alert was seen; otherwise it also asks the connection which one
    // it sent, which covers an encrypted alert.
    expectAlert(connection, end, row.alert);
    EXPECT_EQ(code, row.code) << zvt_strerror(code);
    // After the failure the client must refuse to send application data.
    EXPECT_NE(connection.write("x"), 0);
}

// The names go into the test names unchanged, so they must be unique and made of letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(TLS12, HostileServer, ::testing::ValuesIn(cases()), [](const auto& test) { return std::string(test.param.name); });

}  // namespace
