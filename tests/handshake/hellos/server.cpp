/*
 * Checks how a server answers a ClientHello: which hellos it refuses and with what alert, which
 * suite, compression and extensions it settles on, and when it resumes a session. A typical test
 * builds a server end, changes settings or the cache, and then runs the hello through
 * RcvClientHello(). HelloProtocol replaces the messages after the ServerHello with letters, so the
 * flight string tells a full handshake from a resumed one. Extensions are not parsed here; a test
 * sets their effects in onExtensions, which runs while the hello is processed.
 */
#include "certificate/list.h"
#include "handshake/clienthello.h"
#include "handshake/hellos/end.h"
#include "handshake/signatures.h"
#include "state/environment/hellos.h"
#include "support/pki.h"

namespace {

// The ID that makeSession() gives its sessions, in hex. The two must stay equal, or the resumption
// tests would find nothing in the cache.
constexpr std::string_view sid = "1111111111111111111111111111111111111111111111111111111111111111";

// ---- What a hello may look like ----

struct Malformed {
    const char* name;
    std::string_view body;  // after version and random
    int alert;
    // The error code, or 0 for any success.
    int result;
};
class MalformedHello : public testing::TestWithParam<Malformed> {};

TEST_P(MalformedHello, IsRefusedWithItsAlert) {
    HelloEnd server(true);
    const Malformed& test = GetParam();
    // Version 3.3 and 32 bytes of random value, so each row's body begins at the length of the
    // session ID.
    ZVTBuffer body = hex("0303404142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e5f");
    body.append(hex(test.body));
    server.giveMessage(1, body);
    int result = 0;
    // A refusal may arrive as an exception or as a negative result. Both are folded into one code,
    // with the exception going first.
    const int thrown = errorOf([&] { return result = server.protocol->RcvClientHello(); });
    EXPECT_EQ(thrown != 0 ? thrown : result < 0 ? result : 0, test.result);
    EXPECT_EQ(server.alert(), test.alert);
    EXPECT_GT(server.shp().handshakeBuffer.getLength(), 34u) << "a refused hello stands in the transcript";
}
// Each of the first seven breaks a length: "20aa" announces a session ID of 32 bytes and has one,
// and "000004009c" announces four bytes of suites and has two. These get alert 50, while
// well-formed hellos without a usable compression method or suite get 40. The ordinary one shows
// that the common prefix is not what gets refused. The names become parts of test names, so they
// must be unique and without spaces.
INSTANTIATE_TEST_SUITE_P(, MalformedHello,
                         testing::Values(Malformed{"WithoutSessionId", "", 50, Code::Engine::badPeer},
                                         Malformed{"SessionIdTooLong", "20aa", 50, Code::Engine::badPeer},
                                         Malformed{"SuitesTooLong", "000004009c", 50, Code::Engine::badPeer},
                                         Malformed{"CompressionTooLong", "000002009c0200", 50, Code::Engine::badPeer},
                                         Malformed{"OneByteBehindCompression", "000002009c010000", 50, Code::Engine::badPeer},
                                         Malformed{"ExtensionsCutOff", "000002009c01000005ff010001", 50, Code::Engine::badPeer},
                                         Malformed{"BytesBehindExtensions", "000002009c01000005ff0100010000", 50, Code::Engine::badPeer},
                                         Malformed{"UnknownCompression", "000002009c020203", 40, Code::Engine::badPeer},
                                         Malformed{"NoCommonSuite", "000002c0ff0100", 40, Code::Engine::noCiphers},
                                         Malformed{"OrdinaryOne", "000002009c0100", -1, 0}),
                         [](const auto& test) { return test.param.name; });

TEST(ServerHello, AnswersWithItsOwnOrderOfSuites) {
    HelloEnd server(true);
    // The client prefers 0035 and the server 002F. The server's order wins, which the key size of
    // 16 bytes instead of 32 confirms.
    server.connection->settings.cipherSuite[CipherProtocol::TLSV12] = {0x002F, 0x0035};
    auto hello = makeClientHello("0035002F");
    ASSERT_GE(server.runServer(hello), 0);
    EXPECT_EQ(server.shp().negotiatedCipher, 0x002Fu);
    EXPECT_EQ(server.shp().pendingCipherSpec.Key_Size, 16u);
    // Four zero bytes of time come before the 28 bytes from makeClientHello().
    EXPECT_TRUE(ZVTBuffer(32, server.shp().clientRandom.data()) == hex("00000000404142434445464748494a4b4c4d4e4f505152535455565758595a5b"));
}

TEST(ServerHello, RsaKeysServeNoEcdsaSuiteOverDatagramsEither) {
    ZVTKeyCertItem item;
    const std::string certificate = pki::makeLeaf("server", pki::makeAuthority("Root"), {.key = pki::KeyKind::RSA}).der();
    item.certificate = ZVTASNx509Certificate(ZVTASNCBuffer(certificate));
    ZVTKeyRecord key(item, "server");

    HelloEnd server(true);
    server.shp().enabledProtocols = ProtocolMask::DTLSV12;
    // The handle gets a plain pointer, so the key is declared before the server and outlives it.
    server.shp().localKeyRecord = &key;
    server.shp().version = {1, 2};
    server.shp().eccSuitesAllowed = true;
    // 0xC02B needs an ECDSA key and stands first in both lists. Choosing it by order alone would
    // leave the RSA key unable to sign for it.
    server.connection->settings.cipherSuite[CipherProtocol::DTLSV12] = {0xC02B, 0xC02F};
    ClientHelloOffer offer;
    offer.cipherSuites = hex("C02BC02F");
    // chooseSuite() is called directly, so no hello in datagram format has to be built.
    ASSERT_EQ(chooseSuite(*server.protocol, offer), 0);
    EXPECT_EQ(server.shp().negotiatedCipher, 0xC02Fu);
}

// Many clients refuse to encrypt with a key if its certificate allows only signatures. So the server prefers a suite in which such a key signs, if
// the client is certain to support it.
TEST(ServerHello, AKeyThatOnlySignsServesKeyTransportWhereNothingElseIsSure) {
    const pki::Identity root = pki::makeAuthority("Root");
    const auto makeKey = [&](const char* usage) {
        const pki::Identity identity = pki::makeLeaf("server", root, {.key = pki::KeyKind::RSA, .extensions = {{"keyUsage", usage}}});
        ZVTKeyCertItem item;
        item.certificate = ZVTASNx509Certificate(text(identity.der()));
        auto key = std::make_unique<ZVTKeyRecord>(item, "server");
        key->certChain = encodeBuiltPath({item.certificate});
        return key;
    };
    const auto signs = makeKey("digitalSignature"), doesBoth = makeKey("digitalSignature,keyEncipherment");
    // The second list holds just the ECDSA pair, so a client with that list has not said that it
    // can verify an RSA signature.
    const SignaturePairs rsa = {{HashCode::SHA256, SignatureCode::ECDSA}, {HashCode::SHA256, SignatureCode::RSA}}, ecdsa = {rsa.front()};
    const std::vector<std::uint32_t> groups = {NamedGroup::secp256r1};
    // 009C transports a key under RSA and stands first in the server's list; the C0 suites sign
    // instead. A signing key moves to one of them only if the client shares a group, accepts RSA
    // signatures and offers a fitting suite. C02B wants an ECDSA key, and C012 is not reason
    // enough to leave 009C. In the last row C02F wins, although C013 stands before it in the
    // server's list.
    const struct {
        ZVTKeyRecord& key;
        std::string_view offer;
        const std::vector<std::uint32_t>& groups;
        const SignaturePairs& signatures;
        std::uint32_t suite;
    } rows[] = {
        {*signs, "009CC02F", groups, rsa, 0xC02F}, {*doesBoth, "009CC02F", groups, rsa, 0x009C},  {*signs, "009C", groups, rsa, 0x009C},
        {*signs, "009CC02F", {}, rsa, 0x009C},     {*signs, "009CC02F", groups, ecdsa, 0x009C},   {*signs, "009CC02B", groups, rsa, 0x009C},
        {*signs, "009CC012", groups, rsa, 0x009C}, {*signs, "009CC012C013", groups, rsa, 0xC013}, {*signs, "009CC013C02F", groups, rsa, 0xC02F},
    };
    for (const bool isDatagram : {false, true}) {
        HelloEnd server(true);
        // The mask, the version and the suite list must all name the same protocol, as
        // chooseSuite() is called without a hello that would settle them.
        server.shp().enabledProtocols = isDatagram ? ProtocolMask::DTLSV12 : ProtocolMask::TLSV12;
        server.shp().version = isDatagram ? ProtocolVersion{1, 2} : ProtocolVersion{3, 3};
        server.connection->settings.cipherSuite[isDatagram ? CipherProtocol::DTLSV12 : CipherProtocol::TLSV12] = {0x009C, 0xC02B, 0xC012, 0xC013,
                                                                                                                  0xC02F};
        for (const auto& row : rows) {  // one after the other, as in renegotiations
            server.shp().localKeyRecord = &row.key;
            server.shp().eccSuitesAllowed = true;
            server.shp().sharedList = row.groups;
            server.shp().peerSignatureAlgorithms = row.signatures;
            // Set again for each row, so that the choice is made as for a new session and not
            // bound to the row before.
            server.session().newSession = true;
            ClientHelloOffer offer;
            offer.cipherSuites = hex(row.offer);
            ASSERT_EQ(chooseSuite(*server.protocol, offer), 0);
            EXPECT_EQ(server.shp().negotiatedCipher, row.suite) << isDatagram << ", row " << &row - rows;
        }
    }
}

TEST(ServerHello, FlightFollowsKeyExchangeAndClientAuthentication) {
    // C is the certificate, S the key exchange, R the request for a client certificate and D the
    // end of the flight. C02F adds S because its ephemeral key must be sent. C037 authenticates by
    // a pre-shared key, so both C and R drop out even if a client certificate is wanted.
    const struct {
        std::string_view suite;
        bool asks;
        std::string flight;
    } tests[] = {{"009C", false, "CD"}, {"009C", true, "CRD"}, {"C02F", false, "CSD"}, {"C02F", true, "CSRD"}, {"C037", true, "SD"}};
    for (const auto& test : tests) {
        HelloEnd server(true);
        server.connection->settings.cipherSuite[CipherProtocol::TLSV12] = {0x009C, 0xC02F, 0xC037};
        server.shp().certificateRequested = test.asks;
        auto hello = makeClientHello(test.suite);
        ASSERT_GE(server.runServer(hello), 0);
        EXPECT_EQ(server.protocol->flight, test.flight) << test.suite;
    }
}

TEST(ServerHello, DeflateOnlyWhereItIsSwitchedOn) {
    for (const bool enabled : {false, true}) {
        HelloEnd server(true);
        server.environment->hellos->serverDeflateEnable = enabled;
        auto hello = makeClientHello();
        // Offers deflate first and no compression second, so a server without deflate still has a
        // method to choose.
        hello.compression_methods.setValue(hex("0100"));
        ASSERT_GE(server.runServer(hello), 0);
        EXPECT_EQ(server.shp().pendingCompression, enabled ? 1u : 0u);
        // The session has to record the same method as the pending state, since a resumption goes
        // by the session.
        EXPECT_EQ(server.session().compressionMethod, enabled ? 1u : 0u);
    }
}

TEST(ServerHello, MarksDowngradeAfterTls13Hello) {
    // TLS 1.3 reserves the last eight bytes of the server's random value for this mark. It ends in
    // 01 if TLS 1.2 was chosen and in 00 for TLS 1.1 or 1.0. No mark is expected for SSL 3.0, or
    // if the server did not fall back from TLS 1.3.
    const struct {
        bool fellBack;
        std::uint8_t minor;
        std::string_view end;
    } tests[] = {{true, 3, "444f574e47524401"}, {true, 2, "444f574e47524400"}, {true, 1, "444f574e47524400"}, {true, 0, {}}, {false, 3, {}}};
    for (const auto& test : tests) {
        HelloEnd server(true);
        server.shp().version.minor = test.minor;
        server.shp().fellBackFromTLS13 = test.fellBack;
        server.session().newSession = false;  // in a full handshake, the hello would wait for the rest of its flight
        ASSERT_GT(server.protocol->SendServerHello(0x002F, hex("aabb"), hex("0005ff01000100")), 0);
        const ZVTBuffer random(32, server.shp().serverRandom.data());
        if (!test.end.empty()) {
            EXPECT_TRUE(ZVTASNCBuffer(random).sub(24, 8) == hex(test.end));
        } else {
            // Compares seven bytes, so that a mark with either ending would be noticed.
            EXPECT_FALSE(ZVTASNCBuffer(random).sub(24, 7) == hex("444f574e475244"));
        }
        const ZVTBuffer sent = server.takeSent();
        // The random value follows 5 bytes of record header, 4 of handshake header and 2 of
        // version. Behind it, at 11 + 32 = 43, come the session ID with its length, the suite, the
        // compression method and the extensions.
        EXPECT_TRUE(ZVTASNCBuffer(sent).sub(11, 32) == random);
        EXPECT_TRUE(ZVTASNCBuffer(sent).sub(43, 13) == hex("02aabb002f000005ff01000100"));
    }
}

// ---- Signalling suites and policies ----

TEST(ServerHello, FallbackSignalStopsLowerVersion) {
    // The suite 5600 says that the client has lowered its version after a failed attempt. With
    // 3.2, the server knows a higher version that both might have used, and refuses with alert 86.
    // With 3.3 nothing was lost, and the handshake goes on.
    for (const std::uint8_t minor : {2, 3}) {
        HelloEnd server(true, ProtocolMask::TLSV12 | ProtocolMask::TLSV11);
        server.environment->hellos->fallbackScsvServer = true;
        auto hello = makeClientHello("009C002F5600");
        hello.client_version.set(3, minor);
        EXPECT_EQ(errorOf([&] { return server.runServer(hello); }), minor == 2 ? Code::Engine::badMessage : 0);
        EXPECT_EQ(server.alert(), minor == 2 ? 86 : -1);
    }
}

TEST(ServerHello, RenegotiationSignalStandsForEmptyExtension) {
    HelloEnd server(true);
    server.environment->hellos->renegotiationCriticalServer = true;
    // Plays the part of the extension parser. The server insists on secure renegotiation here, so
    // the hello would be refused if the signal did not lead to this call.
    server.protocol->onExtensions = [&] { server.shp().renegotiation_protected = true; };
    auto hello = makeClientHello("009C00FF");
    ASSERT_GE(server.runServer(hello), 0);
    // The hello has no extensions of its own. This block, of five bytes behind its length, was
    // made from the suite 00FF.
    EXPECT_TRUE(server.protocol->peerExtensions == hex("0005ff01000100"));

    // Once secure renegotiation has been agreed, only the hello of a new connection would have this signal. Here, an attacker may have inserted it.
    EXPECT_EQ(errorOf([&] { return server.runServer(hello); }), Code::Engine::badMessage);
    EXPECT_EQ(server.alert(), 40);
}

TEST(ServerHello, CriticalExtensionsAreInsistedOn) {
    // Each row switches on one requirement. The hello has no extensions and onExtensions does
    // nothing, so the requirement stays unmet, and the code must name the extension in question.
    const struct {
        void (*require)(HelloEnd&);
        int code;
    } tests[] = {
        {[](HelloEnd& server) { server.environment->hellos->renegotiationCriticalServer = true; }, Code::noRenegotiationInfo},
        {[](HelloEnd& server) { server.connection->settings.emsCritical = true; }, ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION},
        {[](HelloEnd& server) { server.connection->settings.etmCritical = true; }, ZVT_ERROR_NO_ENCRYPTTHENMAC_EXTENSION},
        {[](HelloEnd& server) { server.connection->settings.ltsCritical = true; }, ZVT_ERROR_NO_LONG_TERM_SUPPORT_EXTENSION},
    };
    for (const auto& test : tests) {
        HelloEnd server(true);
        test.require(server);
        auto hello = makeClientHello();
        EXPECT_EQ(errorOf([&] { return server.runServer(hello); }), test.code);
        EXPECT_EQ(server.alert(), 40);
    }
}

TEST(ServerHello, EncryptThenMacIsForCbcSuitesAlone) {
    for (const bool cbc : {false, true}) {
        HelloEnd server(true);
        // A block of four bytes with extension 22, encrypt-then-MAC, and no content: the answer
        // that the server would give before it knows the suite.
        server.protocol->ownExtensions = hex("000400160000");
        server.protocol->onExtensions = [&] { server.shp().etmOffered = server.shp().etmNegotiated = server.session().encryptThenMac = true; };
        auto hello = makeClientHello(cbc ? "003C" : "009C");
        // Gives the hello an extension block. Its content does not matter, as HelloProtocol hands
        // it on without reading it.
        hello.extensions.list.addChild(SSLV3SingleExtension());
        ASSERT_GE(server.runServer(hello), 0);
        EXPECT_EQ(server.session().encryptThenMac, cbc);
        EXPECT_EQ(server.shp().etmNegotiated, cbc);
        // 0 is the initial value, so it shows that nothing was pruned. With 009C, which is an AEAD
        // suite, extension 22 has to leave the answer again.
        EXPECT_EQ(server.protocol->prunedExtension, cbc ? 0u : 22u);
    }
}

// ---- Resumption ----

struct Resumption {
    const char* name;
    bool resumed;
    // Changes the server or the session before the session goes into the cache.
    void (*prepare)(HelloEnd&, ZvtSSLSession&);
    // Runs while the hello is processed and acts as the parsed extensions. If null, they have no
    // effect.
    void (*extensions)(HelloEnd&) = nullptr;
};
class ServerResumption : public testing::TestWithParam<Resumption> {};

TEST_P(ServerResumption, TakesOnlyWhatStillFits) {
    const Resumption& test = GetParam();
    HelloEnd server(true);
    ZvtSSLSession cached = makeSession(true);
    test.prepare(server, cached);
    // Asserted because a session that never got into the cache would make each refusal below
    // succeed for the wrong reason.
    ASSERT_TRUE(server.connection->context->sidCacheManager->Insert(cached));
    if (test.extensions != nullptr)
        server.protocol->onExtensions = [&] { test.extensions(server); };

    // Offers 009C, the suite of the cached session, behind another one. A resumption must find it
    // there, while a refused session leaves a free choice.
    auto hello = makeClientHello("002F009C", sid);
    hello.extensions.list.addChild(SSLV3SingleExtension());
    ASSERT_GE(server.runServer(hello), 0);
    const ZvtSSLSession& session = server.session();
    EXPECT_EQ(session.newSession, !test.resumed);
    // A resumed handshake goes from the hello straight to ChangeCipherSpec, the letter F. A full
    // one starts with the certificate.
    EXPECT_EQ(server.protocol->flight.substr(0, 1), test.resumed ? "F" : "C");
    EXPECT_EQ(session.masterSecret.empty(), !test.resumed);
    // A refused session must not lend its ID to the new one, or the client would take the answer
    // for a resumption.
    EXPECT_EQ(session.sessionId == hex(sid), test.resumed);
    if (!test.resumed) {
        EXPECT_TRUE(session.peerCertificate.empty()) << "a refused session says nothing about the client";
    }
}
// The first row changes nothing and resumes, so each later refusal comes from its own change. Most
// rows alter the cached session: minor version 2, for example, makes it one of TLS 1.1, which does
// not fit a TLS 1.2 connection. The rows with a second function set what the current hello asks
// for, such as the name 62 against a cached 61. A refusal here is no error, as the server goes on
// with a full handshake.
INSTANTIATE_TEST_SUITE_P(
    , ServerResumption,
    testing::Values(
        Resumption{"SameSession", true, [](HelloEnd&, ZvtSSLSession&) {}},
        Resumption{"OtherVersion", false, [](HelloEnd&, ZvtSSLSession& cached) { cached.minorVersion = 2; }},
        Resumption{"OtherOwnCertificate", false, [](HelloEnd&, ZvtSSLSession& cached) { cached.localCertificateDigest = hex("01"); }},
        Resumption{"SessionOfAClient", false, [](HelloEnd&, ZvtSSLSession& cached) { cached.isServerSession = false; }},
        Resumption{"RequiredCertificateMissing", false,
                   [](HelloEnd& server, ZvtSSLSession& cached) {
                       server.shp().clientAuthRequired = true;
                       cached.peerCertificate.clear();
                   }},
        Resumption{"MissingCertificateAllowed", true,
                   [](HelloEnd& server, ZvtSSLSession& cached) {
                       // The same lack of a certificate as in the row before, but with the setting
                       // that permits it.
                       server.shp().clientAuthRequired = server.connection->settings.allowUnauthenticatedResume = true;
                       cached.peerCertificate.clear();
                   }},
        Resumption{"SameName", true, [](HelloEnd&, ZvtSSLSession& cached) { cached.serverNameAcknowledged = hex("61"); },
                   [](HelloEnd& server) { server.session().serverNameAcknowledged = hex("61"); }},
        Resumption{"OtherName", false, [](HelloEnd&, ZvtSSLSession& cached) { cached.serverNameAcknowledged = hex("61"); },
                   [](HelloEnd& server) { server.session().serverNameAcknowledged = hex("62"); }},
        Resumption{"RefusedByExtension", false, [](HelloEnd&, ZvtSSLSession&) {}, [](HelloEnd& server) { server.session().newSession = true; }},
        Resumption{"LongTermSupportIsNew", false, [](HelloEnd&, ZvtSSLSession&) {},
                   [](HelloEnd& server) { server.shp().ltsOffered = server.shp().ltsNegotiated = server.session().longTermSupport = true; }}),
    [](const auto& test) { return test.param.name; });

// Unlike the mismatches above, these end the handshake with alert 40. The cached session has suite
// 009C, so a hello with its ID that offers only 002F contradicts it. The same goes for a session
// with an extended master secret if the hello does not offer that extension again.
TEST(ServerSession, SuiteAndExtendedMasterSecretMustReturn) {
    const struct {
        std::string_view suites;
        bool extendedMasterSecret;
        int code;
    } tests[] = {{"002F", false, Code::Engine::noCiphers}, {"009C", true, ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION}};
    for (const auto& test : tests) {
        HelloEnd server(true);
        ZvtSSLSession cached = makeSession(true);
        cached.extendedMasterSecret = test.extendedMasterSecret;
        server.connection->context->sidCacheManager->Insert(cached);
        auto hello = makeClientHello(test.suites, sid);
        int result = 0;
        const int thrown = errorOf([&] { return result = server.runServer(hello); });
        EXPECT_EQ(thrown != 0 ? thrown : result, test.code);
        EXPECT_EQ(server.alert(), 40);
    }
}

TEST(ServerSession, ApplicationCanAskForACertificateInstead) {
    // Static, so that the callback can reach it without a capture.
    static std::string offeredId;
    HelloEnd server(true);
    server.connection->settings.resetSessionTypeCallback = [](int* type, const char* id) {
        EXPECT_EQ(*type, ZVT_SERVER_SESSION);
        offeredId = id;
        *type = ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL;
    };
    ZvtSSLSession cached = makeSession(true);
    // The client of this session has not shown a certificate, which gives the application a reason
    // to ask for one.
    cached.peerCertificate.clear();
    server.connection->context->sidCacheManager->Insert(cached);
    auto hello = makeClientHello("009C", sid);
    ASSERT_GE(server.runServer(hello), 0);
    // The callback gets the session ID as Base64 text: 32 bytes of 0x11 become 43 characters and
    // one sign of padding.
    EXPECT_EQ(offeredId, "ERERERERERERERERERERERERERERERERERERERERERE=");
    // The session was not resumed. A full handshake with a certificate request took its place, and
    // the checks below show that the new session type lasts and that the old session has left the
    // cache.
    EXPECT_EQ(server.protocol->flight, "CRD");
    EXPECT_TRUE(server.shp().clientAuthRequired);
    EXPECT_EQ(server.connection->settings.sessionType, 594u);
    EXPECT_FALSE(server.connection->context->sidCacheManager->Peek(cached));
}

// Runs three hellos through one server. The test itself puts nothing into the cache, so a
// resumption has to come from the session that the engine holds.
TEST(ServerSession, RenegotiationKeepsTheSessionThatRuns) {
    HelloEnd server(true);
    auto first = makeClientHello();
    ASSERT_GE(server.runServer(first), 0);
    const ZVTBuffer id = server.session().sessionId;
    EXPECT_EQ(id.getLength(), 32u);

    auto again = makeClientHello();
    // Asks for the running session by its ID, as a client does that wants to renegotiate without a
    // full handshake.
    again.session_id.setValue(id);
    server.shp().state = 4;
    // The letters add up over handshakes, so the old ones must go before the next hello.
    server.protocol->flight.clear();
    ASSERT_GE(server.runServer(again), 0);
    EXPECT_EQ(server.protocol->flight, "CD") << "an unfinished handshake has no master secret to resume with";

    // Stands in for the key exchange, which HelloProtocol leaves out. With a master secret, the
    // session can be resumed.
    server.session().masterSecret.assign(48, std::string(48, 'm').data());
    // Read anew, because the full handshake just before may have given the session another ID.
    again.session_id.setValue(server.session().sessionId);
    server.shp().state = 4;
    server.protocol->flight.clear();
    ASSERT_GE(server.runServer(again), 0);
    EXPECT_EQ(server.protocol->flight, "F");
}

}  // namespace
