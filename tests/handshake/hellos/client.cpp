/*
 * Checks both halves of the client's hello: what it offers, and how it judges the server's reply.
 * The offer is compared byte by byte or parsed again, with sessions from the cache deciding what
 * is resumed. The replies are run through the client after it has sent its own hello, since suite,
 * session ID and compression are measured against that offer. The recorded flight shows whether
 * the client went on to its next messages.
 */
#include "handshake/hellos/end.h"
#include "state/environment/hellos.h"

namespace {

constexpr std::string_view sid = "1111111111111111111111111111111111111111111111111111111111111111";
// A session ID has at most 32 bytes, or 64 digits, and this one exceeds that.
constexpr std::string_view longerThanAnId = "111111111111111111111111111111111111111111111111111111111111111111";

TEST(ClientHello, FirstHandshakeOffersDefaultSuites) {
    HelloEnd client(false);
    // A fixed block of extensions, so that the rest of the hello can be compared exactly.
    client.protocol->ownExtensions = hex("0005ff01000100");
    ASSERT_GT(client.protocol->SendClientHello(true), 0);
    const ZVTBuffer sent = client.takeSent();
    const ZVTASNCBuffer view = sent;
    // The record holds 0x56 = 86 bytes: a message header of 4 and a body of 0x52 = 82.
    EXPECT_TRUE(view.sub(0, 11) == hex("1603030056010000520303")) << "record, message and version";
    EXPECT_TRUE(view.sub(11, 32) == ZVTBuffer(32, client.shp().clientRandom.data()));
    // After the random bytes come an empty session ID, 0x24 = 36 bytes for 18 suites, the null
    // compression and the extensions.
    EXPECT_TRUE(view.sub(43, view.getLength() - 43) ==
                hex("00002400ff009c009d003c003d002f0035000ac009c00ac023c024c027c028c02bc02cc02fc03001000005ff01000100"));
    // The handshake hash covers messages without the five bytes of the record header.
    EXPECT_TRUE(client.shp().handshakeBuffer == view.sub(5, view.getLength() - 5));
    // Everything before the extensions: message header, version with random bytes, empty ID,
    // suites with their length, compression methods.
    EXPECT_EQ(client.shp().paddingLength, 4 + 34 + 1 + 38 + 2u);
    EXPECT_EQ(client.shp().state, 1u);
}

// The highest version in the mask is offered. An override is read as a major digit and two minor
// digits, so "302" gives 3.2 and "772" gives 7.72. Text that does not fit this form is ignored.
TEST(ClientHello, VersionFollowsMaskOrOverride) {
    const struct {
        std::uint32_t mask;
        const char* override;
        ProtocolVersion version;
    } tests[] = {{ProtocolMask::TLSV12 | ProtocolMask::TLSV10, "", {3, 3}},
                 {ProtocolMask::TLSV11, "", {3, 2}},
                 {ProtocolMask::SSLV3, "", {3, 0}},
                 {ProtocolMask::TLSV12, "302", {3, 2}},
                 {ProtocolMask::TLSV12, "772", {7, 72}},
                 {ProtocolMask::TLSV12, "99999", {3, 3}},
                 {ProtocolMask::TLSV12, "x", {3, 3}}};
    for (const auto& test : tests) {
        HelloEnd client(false, test.mask);
        client.environment->hellos->clientHelloVersionOverride = test.override;
        ASSERT_GT(client.protocol->SendClientHello(true), 0);
        const auto hello = client.takeSentHello<SSLV3ClientHello>();
        EXPECT_EQ(hello.client_version.getValue(), test.version.major * 256u + test.version.minor);
        EXPECT_TRUE(client.shp().helloVersion == test.version);
    }
}

TEST(ClientHello, OffersTheCachedSession) {
    HelloEnd client(false);
    ZvtSSLSession cached = makeSession(false);
    // The session's method has to be offered again, ahead of the null method, although compression
    // is not switched on.
    cached.compressionMethod = 1;
    client.connection->context->sidCacheManager->Insert(cached);
    client.connection->settings.cipherSuite[CipherProtocol::TLSV12] = {0x009C};
    // Adds the suite 5600 behind the signalling suite 00FF and before the real one.
    client.environment->hellos->fallbackScsvClient = true;
    ASSERT_GT(client.protocol->SendClientHello(true), 0);
    const auto hello = client.takeSentHello<SSLV3ClientHello>();
    EXPECT_TRUE(hello.session_id.value == hex(sid));
    EXPECT_TRUE(hello.cipher_suites.value == hex("00ff5600009c"));
    EXPECT_TRUE(hello.compression_methods.value == hex("0100"));
}

TEST(ClientHello, OffersNoSessionThatDoesNotFit) {
    enum Difference { ofTls13, otherCertificate, otherServerName, otherSuite };
    // Both names agree unless the name is the difference under test, so each round has just one
    // reason to reject the session.
    for (const Difference difference : {ofTls13, otherCertificate, otherServerName, otherSuite}) {
        HelloEnd client(false);
        ZvtSSLSession cached = makeSession(false);
        cached.requestedServerName = ZVTBuffer(text("one.example"));
        client.connection->settings.serverNameRequest = ZVTBuffer(text(difference == otherServerName ? "two.example" : "one.example"));
        if (difference == ofTls13)
            cached.minorVersion = 4;
        else if (difference == otherSuite)
            client.connection->settings.cipherSuite[CipherProtocol::TLSV12] = {0x009D};
        else if (difference == otherCertificate)
            cached.localCertificateDigest = hex("01");
        client.connection->context->sidCacheManager->Insert(cached);
        ASSERT_GT(client.protocol->SendClientHello(true), 0);
        EXPECT_TRUE(client.takeSentHello<SSLV3ClientHello>().session_id.value.empty());
        // Nothing of the cached session may remain in the new one.
        EXPECT_TRUE(client.session().newSession);
        EXPECT_TRUE(client.session().masterSecret.empty());
        EXPECT_TRUE(client.session().peerCertificate.empty());
    }
}

// ---- The answer ----

struct Answer {
    const char* name;
    std::uint32_t suite;
    std::string_view sessionId;
    std::uint32_t compression;
    // The expected return value or the code of the exception, whichever the client uses to report.
    int result;
    // -1 means that no alert was sent.
    int alert;
    void (*prepare)(HelloEnd&) = nullptr;
};
class AnswerToNewClient : public testing::TestWithParam<Answer> {};

TEST_P(AnswerToNewClient, IsJudged) {
    const Answer& test = GetParam();
    HelloEnd client(false);
    if (test.prepare != nullptr)
        test.prepare(client);
    ASSERT_GT(client.protocol->SendClientHello(true), 0);
    auto hello = makeServerHello(test.suite, test.sessionId);
    hello.compression_method.set(test.compression);
    int result = 0;
    // result keeps its value if runClient throws, and errorOf then supplies the code.
    const int thrown = errorOf([&] { return result = client.runClient(hello); });
    EXPECT_EQ(thrown != 0 ? thrown : result, test.result);
    EXPECT_EQ(client.alert(), test.alert);
    // For a new session the client still waits for the server's further messages, so it may send
    // nothing yet.
    EXPECT_EQ(client.protocol->flight, "");
    if (test.result == 0) {
        EXPECT_TRUE(client.session().sessionId == hex(test.sessionId));
        EXPECT_EQ(client.shp().negotiatedCipher, test.suite);
    }
}
// 00FF was in the offer, but it is only a signal and cannot be chosen. An ID of 32 bytes is the
// longest accepted. The last cases show that a missing extension is fatal only when a setting or
// an already protected connection requires it.
INSTANTIATE_TEST_SUITE_P(
    , AnswerToNewClient,
    testing::Values(
        Answer{"WithSessionId", 0x009C, "aabb", 0, 0, -1}, Answer{"WithoutSessionId", 0xC02F, "", 0, 0, -1},
        Answer{"WithTheLongestSessionId", 0x009C, sid, 0, 0, -1}, Answer{"SessionIdTooLong", 0x009C, longerThanAnId, 0, Code::Engine::badMessage, 50},
        Answer{"SuiteNotOffered", 0x0005, "", 0, Code::Engine::badPeer, 47}, Answer{"SignallingSuite", 0x00FF, "", 0, Code::Engine::badPeer, 47},
        Answer{"CompressionNotOffered", 0x009C, "", 1, Code::Engine::badPeer, 47},
        Answer{"CompressionOffered", 0x009C, "", 1, 0, -1, [](HelloEnd& client) { client.environment->hellos->clientDeflateEnable = true; }},
        Answer{"RenegotiationInfoMissing", 0x009C, "", 0, Code::noRenegotiationInfo, 40,
               [](HelloEnd& client) { client.environment->hellos->renegotiationCriticalClient = true; }},
        Answer{"ProtectedConnectionWithoutIt", 0x009C, "", 0, Code::noRenegotiationInfo, 40,
               [](HelloEnd& client) { client.shp().renegotiation_protected = true; }},
        Answer{"ExtendedMasterSecretMissing", 0x009C, "", 0, ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION, 40,
               [](HelloEnd& client) { client.connection->settings.emsClientEnable = client.connection->settings.emsCritical = true; }}),
    [](const auto& test) { return test.param.name; });

struct ResumptionAnswer {
    const char* name;
    std::uint32_t suite;
    std::string_view sessionId;
    bool extendedMasterSecret;
    std::string flight;
    int result;
};
class AnswerToResumingClient : public testing::TestWithParam<ResumptionAnswer> {};

// A reply with the offered ID resumes the session and must match it. Any other ID, or none,
// declines it, and the client then has to forget the old certificate and secret.
TEST_P(AnswerToResumingClient, DecidesOnTheSession) {
    const ResumptionAnswer& test = GetParam();
    HelloEnd client(false);
    ZvtSSLSession cached = makeSession(false);
    cached.extendedMasterSecret = test.extendedMasterSecret;
    client.connection->context->sidCacheManager->Insert(cached);
    ASSERT_GT(client.protocol->SendClientHello(true), 0);
    auto hello = makeServerHello(test.suite, test.sessionId);
    int result = 0;
    const int thrown = errorOf([&] { return result = client.runClient(hello); });
    EXPECT_EQ(thrown != 0 ? thrown : result, test.result);
    EXPECT_EQ(client.protocol->flight, test.flight);
    const bool declined = test.sessionId != sid;
    EXPECT_EQ(client.session().newSession, declined);
    EXPECT_EQ(client.session().peerCertificate.empty(), declined);
    EXPECT_EQ(client.session().masterSecret.empty(), declined);
    // Only the successful resumption leaves the session in the cache. A refused or declined one is
    // removed, so it is not offered again.
    EXPECT_EQ(client.connection->context->sidCacheManager->Peek(cached), !test.flight.empty());
}
// Another suite or a missing extended master secret breaks a resumption, but does no harm once the
// session is declined.
INSTANTIATE_TEST_SUITE_P(, AnswerToResumingClient,
                         testing::Values(ResumptionAnswer{"Resumed", 0x009C, sid, false, "F", 1},
                                         ResumptionAnswer{"ResumedWithOtherSuite", 0x009D, sid, false, "", Code::Engine::badPeer},
                                         ResumptionAnswer{"ResumedWithoutExtendedMasterSecret", 0x009C, sid, true, "",
                                                          ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION},
                                         ResumptionAnswer{"DeclinedWithNewId", 0x009D, "aabb", true, "", 0},
                                         ResumptionAnswer{"DeclinedWithoutId", 0x009C, "", true, "", 0}),
                         [](const auto& test) { return test.param.name; });

// The flight depends on what the server asked for: C appears after a certificate request unless
// the key exchange is PSK, and V only if a certificate is owed.
TEST(ClientHello, ServerDoneStartsTheSecondFlight) {
    const struct {
        bool requested, owed;
        std::uint32_t kea;
        std::string flight;
    } tests[] = {{false, false, CipherSpec::RSA, "KF"},
                 {true, true, CipherSpec::ECDHE_RSA, "CKVF"},
                 {true, false, CipherSpec::RSA, "CKF"},
                 {true, false, CipherSpec::PSK, "KF"}};
    for (const auto& test : tests) {
        HelloEnd client(false);
        client.shp().state = 1;
        client.shp().certificateRequested = test.requested;
        client.shp().certificateOwed = test.owed;
        client.shp().pendingCipherSpec.Kea = test.kea;
        client.giveMessage(14, {});
        EXPECT_GE(client.protocol->RcvServerDone(), 0);
        EXPECT_EQ(client.protocol->flight, test.flight);
        EXPECT_EQ(client.shp().state, 2u);
        // The empty message must still enter the handshake hash with its four header bytes.
        EXPECT_TRUE(client.shp().handshakeBuffer == hex("0e000000"));
    }
}

}  // namespace
