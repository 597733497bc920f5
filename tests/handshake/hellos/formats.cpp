/*
 * Checks the formats that the hellos rest on: what a cipher suite number means, the hello in SSLv2
 * format and the NextProtocol message. The suite tests call the decoder directly and compare the
 * CipherSpec that it fills. The other tests send from a client end and compare bytes, or place a
 * record in a server end and look at result, alert, transcript and negotiated values. One test
 * goes through the whole receive path instead, with input that keeps being interrupted.
 */
#include "engine/protocolmanager.h"
#include "handshake/hellos/end.h"
#include "state/environment/hellos.h"

namespace {

// ---- The meaning of a suite ----

TEST(CipherSuites, DecodeByVersion) {
    // 0 means that the suite is accepted, -1 that it is refused. So 0xFEFE exists for SSL 3.0
    // alone, and 0xC013 is taken by the TLS 1.2 decoder but not by the one for TLS 1.0.
    const struct {
        std::uint32_t suite;
        int ssl30, tls10, tls12;
    } tests[] = {{0xFEFE, 0, -1, -1}, {0x002F, 0, 0, 0}, {0xC013, -1, -1, 0}, {0x0007, -1, -1, -1}, {0x0033, -1, -1, -1}, {0x1301, -1, -1, -1}};
    HelloEnd end(false);
    for (const auto& test : tests) {
        CipherSpec spec;
        // The qualified names switch off virtual dispatch, so one object can answer for three
        // levels of its class hierarchy.
        EXPECT_EQ(end.protocol->SSLV3Protocol::DecodeCipherSuite(test.suite, spec), test.ssl30) << std::hex << test.suite;
        EXPECT_EQ(end.protocol->TLSV10Protocol::DecodeCipherSuite(test.suite, spec), test.tls10) << std::hex << test.suite;
        EXPECT_EQ(end.protocol->TLSV12Protocol::DecodeCipherSuite(test.suite, spec), test.tls12) << std::hex << test.suite;
    }
}

// Each row stands for a kind of suite. 0x002F, for example, has a 20-byte hash and 16 bytes each
// for key, IV and block. AEAD rows have no hash but a tag, which is 8 bytes long for 0xC0A0 and 16
// for the others. Their IV size counts only the part that comes from the key block: 4 bytes for
// GCM and CCM, 12 for ChaCha20.
TEST(CipherSuites, ParametersFollowTheTable) {
    using S = CipherSpec;
    // suite, kea, cipher, hash, prf, suite hash, type, strength, sizes of hash, key, IV, block, tag
    constexpr std::uint32_t tests[][13] = {
        {0x0003, S::RSA, S::RC4, S::MD5, 1, 0, S::stream, S::export40, 16, 5, 0, 0, 0},
        {0x0064, S::RSA, S::RC4, S::SHA1, 1, 0, S::stream, S::export56, 20, 7, 0, 0, 0},
        {0x002F, S::RSA, S::AES_CBC, S::SHA1, 1, 0, S::block, S::full, 20, 16, 16, 16, 0},
        {0x009D, S::RSA, S::AES_GCM, 0, 2, 2, S::aead, S::full, 0, 32, 4, 0, 16},
        {0xC0A0, S::RSA, S::AES_CCM, 0, 1, 1, S::aead, S::full, 0, 16, 4, 0, 8},
        {0xC010, S::ECDHE_RSA, S::noCipher, S::SHA1, 1, 1, S::stream, S::nullCipher, 20, 0, 0, 0, 0},
        {0xC012, S::ECDHE_RSA, S::TDEA, S::SHA1, 1, 1, S::block, S::full, 20, 24, 8, 8, 0},
        {0xC024, S::ECDHE_ECDSA, S::AES_CBC, S::SHA384, 2, 2, S::block, S::full, 48, 32, 16, 16, 0},
        {0xCCA8, S::ECDHE_RSA, S::ChaCha20Poly1305, 0, 1, 1, S::aead, S::full, 0, 32, 12, 0, 16},
        {0xD001, S::ECDHE_PSK, S::AES_GCM, 0, 1, 1, S::aead, S::full, 0, 16, 4, 0, 16},
    };
    HelloEnd end(false);
    for (const auto& test : tests) {
        CipherSpec spec;
        ASSERT_EQ(end.protocol->DecodeCipherSuite(test[0], spec), 0);
        // Same order as the columns above. The comparison runs over as many values as stand here,
        // so a new column needs an entry here too or it goes unchecked.
        const std::uint32_t found[] = {test[0],         spec.Kea,         spec.Cipher_Alg, spec.Hash_Alg,  spec.Prf_Hash,
                                       spec.Suite_Hash, spec.Cipher_Type, spec.Strength,   spec.Hash_Size, spec.Key_Size,
                                       spec.IV_Size,    spec.Block_Size,  spec.Tag_Size};
        EXPECT_TRUE(std::equal(std::begin(found), std::end(found), test)) << std::hex << test[0];
    }
}

TEST(CipherSuites, EveryAllowedSuiteDecodes) {
    HelloEnd end(false);
    NameList names;
    CipherSuite::setAllowed(CipherProtocol::TLSV12, names);
    CipherSuite suites;
    suites.setCipherString(CipherProtocol::TLSV12, names);
    // Without this, an empty list would let the loop pass without testing anything.
    ASSERT_GT(suites[CipherProtocol::TLSV12].size(), 40u);
    for (const std::uint32_t suite : suites[CipherProtocol::TLSV12]) {
        CipherSpec spec;
        EXPECT_EQ(end.protocol->DecodeCipherSuite(suite, spec), 0) << std::hex << suite;
    }
}

// ---- The hello in SSLv2 format ----

TEST(V2Hello, HoldsSignalsAndOldSuites) {
    // Two protocols are enabled, so the hello has to merge two suite lists.
    HelloEnd client(false, ProtocolMask::TLSV10 | ProtocolMask::SSLV3);
    client.connection->settings.cipherSuite[CipherProtocol::TLSV10] = {0x002F};
    client.connection->settings.cipherSuite[CipherProtocol::SSLV30] = {0x000A, 0x002F};
    client.environment->hellos->fallbackScsvClient = true;
    ASSERT_GT(client.protocol->SendV2ClientHello(), 0);
    const ZVTBuffer sent = client.takeSent();
    const ZVTASNCBuffer view = sent;
    // Behind the two header bytes follow type, version 3.1 and three lengths: 12 for suites, 0 for
    // the session ID, 16 for the challenge. Suites take three bytes each. The two signals 00FF and
    // 5600 come first, then 002F from the TLS 1.0 list and 000A from the SSL 3.0 list; 002F is not
    // repeated. The length 0x25 is 9 + 12 + 16 = 37.
    EXPECT_TRUE(view.sub(0, view.getLength() - 16) == hex("8025010301000c000000100000ff00560000002f00000a"));
    const ZVTBuffer random(32, client.shp().clientRandom.data());
    // The challenge has just 16 bytes, so it fills the right half of the random value and zeros
    // fill the left.
    EXPECT_TRUE(ZVTASNCBuffer(random).sub(0, 16) == hex("00000000000000000000000000000000"));
    EXPECT_TRUE(ZVTASNCBuffer(random).sub(16, 16) == view.sub(view.getLength() - 16, 16));
    EXPECT_TRUE(client.shp().handshakeBuffer == view.sub(2, view.getLength() - 2)) << "the transcript starts behind the record header";
    EXPECT_TRUE((client.shp().helloVersion == ProtocolVersion{3, 1}));
}

TEST(V2Hello, GivesWayToACachedSession) {
    HelloEnd client(false, ProtocolMask::TLSV10);
    ZvtSSLSession cached = makeSession(false);
    // makeSession() describes TLS 1.2 with 009C, which a client limited to TLS 1.0 could not
    // offer.
    cached.minorVersion = 1;
    cached.cipherSpec = hex("00002F");
    client.connection->context->sidCacheManager->Insert(cached);
    ASSERT_GT(client.protocol->SendV2ClientHello(), 0);
    // Decoding skips a five-byte record header, so this also shows that an ordinary hello was
    // sent.
    EXPECT_TRUE(client.takeSentHello<SSLV3ClientHello>().session_id.value == cached.sessionId);
}

// The messages start behind the record header. "cut off" announces a challenge of 16 bytes but has
// two, and "long session" announces 33 bytes of session ID where 32 are the limit.
TEST(V2Hello, IsTakenByAServer) {
    const struct {
        const char* name;
        std::string_view message;
        int alert;
        int result;
    } tests[] = {
        {"ordinary", "01030300060000001000002f00009c000102030405060708090a0b0c0d0e0f", -1, 0},
        {"with a session", "01030300060002001000002f00009caabb000102030405060708090a0b0c0d0e0f", -1, 0},
        {"no suites", "010303000000000010000102030405060708090a0b0c0d0e0f", 50, Code::Engine::badPeer},
        {"cut off", "01030300060000001000002f00009c0001", 50, Code::Engine::badPeer},
        {"short", "010303", 50, Code::Engine::badPeer},
        {"long session", "0103030003002100010000 2f", 50, Code::Engine::badPeer},
    };
    for (const auto& test : tests) {
        HelloEnd server(true);
        server.giveRecord(0x80, hex(test.message));
        const int result = server.protocol->RcvClientHello();
        // A success may be any number from 0 up, so those are all taken as 0.
        EXPECT_EQ(result < 0 ? result : 0, test.result) << test.name;
        EXPECT_EQ(server.alert(), test.alert) << test.name;
        if (test.result == 0) {
            EXPECT_EQ(server.shp().negotiatedCipher, 0x002Fu) << "a hello in SSLv2 format gets an old suite, whatever else it offers";
            EXPECT_TRUE(ZVTBuffer(32, server.shp().clientRandom.data()) == hex("00000000000000000000000000000000000102030405060708090a0b0c0d0e0f"));
        }
    }
}

TEST(V2Hello, ArrivesByteByByte) {
    const struct {
        std::string_view record;
        std::string flight;
        int alert;
    } tests[] = {{"801f01030300060000001000002f00009c000102030405060708090a0b0c0d0e0f", "CD", -1},
                 {"800304000100", "", 10},     // a message that only SSLv2 has
                 {"80050100020000", "", 40}};  // SSLv2 is all that this client can do
    for (const auto& test : tests) {
        HelloEnd server(true);
        server.environment->useIoEvents = server.environment->useIoEventsHandshake = true;
        // Clears the 3.3 from the constructor, since here the first record has to tell the
        // version.
        server.shp().version = {};
        server.shp().protocolManager->useProtocol(server.protocol);
        server.giveInput(hex(test.record));
        unsigned events = 0;
        // The size counts hex digits, two for each byte, so the limit is four interruptions per
        // byte. It ends the test if the server waits for input that will not come.
        for (int result = Code::wantRead; result == Code::wantRead && events < 2 * test.record.size(); events += result == Code::wantRead) {
            try {
                // With events switched on, an interrupted read may surface as an exception. Its
                // code is treated like a returned one, and the next round calls again.
                result = server.protocol->Receive(nullptr, 0);
            } catch (const ZVTSSLIOEventException& event) {
                result = event.getCode();
            }
        }
        EXPECT_GT(events, 4u);
        EXPECT_EQ(server.protocol->flight, test.flight) << test.record;
        EXPECT_EQ(server.alert(), test.alert) << test.record;
    }
}

// ---- NextProtocol ----

TEST(NextProtocol, IsPaddedToBlocks) {
    // The body holds a length byte, the name, another length byte and the padding, and fills
    // blocks of 32 bytes: 1 + 6 + 1 + 24 = 32 for "spdy/3". A name of 30 bytes already fills a
    // block with its length bytes and still gets 32 bytes of padding, not none.
    const struct {
        std::string name;
        unsigned bodyLength, padding;
    } tests[] = {{"spdy/3", 32, 24}, {"", 32, 30}, {std::string(30, 'x'), 64, 32}, {std::string(31, 'x'), 64, 31}};
    for (const auto& test : tests) {
        HelloEnd client(false), server(true);
        client.shp().selectedNextProtocol = ZVTBuffer(text(test.name));
        EXPECT_EQ(client.protocol->SendNextProtocol(true), 0);
        const ZVTBuffer sent = client.takeSent();
        const ZVTASNCBuffer message = ZVTASNCBuffer(sent).sub(5, sent.getLength() - 5);
        EXPECT_EQ(message.getLength(), 4 + test.bodyLength);
        // Behind four bytes of header, one length byte and the name stands the length of the
        // padding.
        EXPECT_EQ(message[5 + test.name.size()], test.padding);
        EXPECT_TRUE(client.shp().handshakeBuffer == message);

        server.giveRecord(22, message);
        EXPECT_GT(server.protocol->RcvNextProtocol(), 0);
        ASSERT_TRUE(server.shp().selectedNextProtocol);
        EXPECT_TRUE(*server.shp().selectedNextProtocol == text(test.name));
        EXPECT_TRUE(server.shp().handshakeBuffer == message);
    }
}

TEST(NextProtocol, MalformedOneLeavesTheChoiceAlone) {
    HelloEnd server(true);
    // The body has two bytes, and the first announces a name of five.
    server.giveRecord(22, hex("4300000205aa"));
    EXPECT_EQ(errorOf([&] { return server.protocol->RcvNextProtocol(); }), Code::Engine::badMessage);
    EXPECT_FALSE(server.shp().selectedNextProtocol);
}

}  // namespace
