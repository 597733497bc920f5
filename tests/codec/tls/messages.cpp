/*
 * Runs the codecs for handshake messages over captured connections and over short messages written
 * by hand. For the captures, messagesOf joins the handshake fragments of one side and splits them
 * into frames, and codecFor then picks the codec for each frame's body, so frame and body are
 * decoded in two steps. The bodies must be used up, come back unchanged when encoded, and end in a
 * message or a refusal when damaged. The remaining tests fix single rules, such as what counts as
 * incomplete, which of two accepted forms is written, and how padding is counted.
 */
#include "codec/tls/handshake.h"

#include "captures.h"
#include "fragments.h"
#include "support.h"

namespace {

// One side of a connection, with what its bytes do not say by themselves: codecFor needs the key
// exchange for message 12 and the version for message 15. The types are listed in the order in
// which they are expected.
struct Capture {
    std::string_view stream;
    bool tls12;
    int keyExchange;
    std::vector<unsigned> types;
};
// Types 13 and 14 are listed although codecFor has no codec for them: their frames are still
// counted, and their bodies are passed over.
const Capture handshakes[] = {
    {captures::tls12Client, true, SSLV3ServerKeyExchange::ECDH, {1, 11, 16, 15}},
    {captures::tls12Server, true, SSLV3ServerKeyExchange::ECDH, {2, 11, 12, 13, 14, 4}},
    {captures::tls10Client, false, SSLV3ServerKeyExchange::DH, {1, 11, 16, 15}},
    {captures::tls10Server, false, SSLV3ServerKeyExchange::DH, {2, 11, 12, 13, 14, 4}},
    {captures::gnutlsClient, true, SSLV3ServerKeyExchange::ECDH, {1, 11, 16}},
    {captures::gnutlsServer, true, SSLV3ServerKeyExchange::ECDH, {2, 11, 12, 13, 14, 4}},
};

// The codec for the body of a message; null for those that have none.
std::unique_ptr<zvtsslDissector> codecFor(unsigned type, const Capture& capture) {
    switch (type) {
        case 1:
            return std::make_unique<SSLV3ClientHello>();
        case 2:
            return std::make_unique<SSLV3ServerHello>();
        case 4:
            return std::make_unique<TLSV10NewSessionTicket>();
        case 11:
            return std::make_unique<SSLV3Certificate>();
        case 12:
            return std::make_unique<SSLV3ServerKeyExchange>(capture.keyExchange);
        case 15:
            // TLS 1.2 puts the signature algorithm in front of the signature. The older codec
            // would take those two bytes for the length.
            if (capture.tls12)
                return std::make_unique<TLSV12CertificateVerify>();
            return std::make_unique<SSLV3CertificateVerify>();
        case 16:
            return std::make_unique<SSLV3ClientKeyExchange>();
        default:
            return nullptr;
    }
}

std::vector<SSLV3Handshake> messagesOf(std::string_view stream) {
    // The fragments are joined before the split, because a message may extend over several records
    // and a record may hold several messages.
    zvtsslData handshake(handshakeBytesIn(bytesOf(stream)));
    std::vector<SSLV3Handshake> messages;
    // Each round either moves behind one message or throws, so the loop ends. An incomplete last
    // message is thrown to the calling test rather than dropped.
    while (handshake.getRemaining() != 0)
        messages.emplace_back().decode(handshake);
    return messages;
}
}  // namespace

TEST(Messages, OfRealPeersDecodeAndEncodeBack) {
    for (const Capture& capture : handshakes) {
        std::vector<unsigned> types;
        for (SSLV3Handshake& message : messagesOf(capture.stream)) {
            // Recorded before the codec is looked up, so that messages without one count too.
            types.push_back(message.hs_msg_type.get());
            const auto codec = codecFor(types.back(), capture);
            if (!codec)
                continue;
            zvtsslData body(message.hs_body.value);
            codec->decode(body);
            // A codec that stops early would not fail by itself; the bytes left over show it.
            EXPECT_EQ(body.getRemaining(), 0u) << "type " << types.back();
            EXPECT_EQ(encoded(*codec), hexOf(message.hs_body.value)) << "type " << types.back();
        }
        // Also catches a stream that yields no messages, for which the loop above would compare
        // nothing.
        EXPECT_EQ(types, capture.types);
    }
}

TEST(Messages, SurviveAnyDamage) {
    for (const Capture& capture : handshakes)
        for (const SSLV3Handshake& message : messagesOf(capture.stream)) {
            const unsigned type = message.hs_msg_type.get();
            if (!codecFor(type, capture))
                continue;
            // Only the body is damaged, and each attempt gets a new codec, so that nothing left
            // from a failed decode affects the next one.
            tryDamaged(message.hs_body.value, [&](zvtsslData& data) { codecFor(type, capture)->decode(data); });
        }
}

TEST(Messages, ClientHelloShowsWhatTheClientOffered) {
    auto messages = messagesOf(captures::tls12Client);
    zvtsslData body(messages.at(0).hs_body.value);
    SSLV3ClientHello hello;
    hello.decode(body);
    EXPECT_EQ(hello.client_version.getTypeString(), "TLSV12");
    // Stops the test here if the count differs, since the next lines index both suites.
    ASSERT_EQ(hello.cipher_suites.suites().size(), 2u);
    EXPECT_EQ(hello.cipher_suites.suites().at(0).get(), 0xC02Bu);
    EXPECT_EQ(hello.cipher_suites.suites().at(1).get(), 0x00FFu);

    // Filled only if the extension is found, so a missing one fails the comparisons at the end.
    std::vector<ZVTString> hosts, protocols;
    for (unsigned i = 0; i < hello.extensions.list.count(); ++i) {
        SSLV3SingleExtension& extension = hello.extensions.list.at(i);
        if (extension.extension_type.get() == SSLV3Extension_SNI::type) {
            // The list keeps an extension as a type with raw data; assign hands it to the codec
            // that knows its contents.
            SSLV3Extension_SNI names;
            names.assign(extension);
            hosts = names.serverNameList.hostNames;
        } else if (extension.extension_type.get() == SSLV3Extension_ALPN::type) {
            SSLV3Extension_ALPN offer;
            offer.assign(extension);
            protocols = offer.protocolNames;
        }
    }
    EXPECT_EQ(hosts, std::vector<ZVTString>{"example.org"});
    EXPECT_EQ(protocols, (std::vector<ZVTString>{"h2", "http/1.1"}));
}

TEST(Messages, FrameWaitsForTheRest) {
    SSLV3Handshake message;
    zvtsslData data(bytesOf("010000"));
    // A frame starts with one byte of type and three of length, so three bytes do not even
    // complete the header. The error is needMore and not shortField, because more input can still
    // complete the message.
    EXPECT_EQ(decodeError(message, data), needMore);
    data.append(bytesOf("0A 010203040506"));
    // The header now says 0x0A, 10 bytes, and 6 of them are there. The position stays at 0, so the
    // next attempt starts at the header again.
    EXPECT_EQ(decodeError(message, data), needMore);
    EXPECT_EQ(data.getPosition(), 0u);
    data.append(bytesOf("0708090A"));
    message.decode(data);
    EXPECT_EQ(encoded(message), "0100000A0102030405060708090A");
}

TEST(Messages, HelloWithoutAndWithAnEmptyExtensionBlock) {
    // Version, 32 bytes of random, an empty session id, 4 bytes with two cipher suites, and one
    // compression method.
    const std::string hello = "0301" + std::string(64, 'A') + "000004002F00350100";
    for (const char* block : {"", "0000"}) {
        zvtsslData data(bytesOf(hello + block));
        SSLV3ClientHello message;
        message.decode(data);
        EXPECT_EQ(data.getRemaining(), 0u);
        EXPECT_EQ(message.extensions.list.count(), 0u);
        // Both inputs are written without a block, so an empty one does not come back.
        EXPECT_EQ(encoded(message), hello);
    }
    zvtsslData odd(bytesOf("0003 002F 00"));
    SSLV3CipherSuites suites;
    // Of the 3 bytes announced, two make the suite 002F and one is left over. The suite read
    // before the failure stays in the list.
    EXPECT_EQ(decodeError(suites, odd), shortField);
    EXPECT_EQ(suites.suites().size(), 1u);
}

TEST(Messages, SSLv2Hello) {
    // The three lengths stand together in front of the data: 3 bytes of cipher specs, no session
    // id, and a challenge of 0x10 = 16 bytes.
    const std::string hello = withoutBlanks("01 0301 0003 0000 0010 000035") + std::string(32, '5');
    zvtsslData data(bytesOf(hello));
    SSLV2ClientHello message;
    message.decode(data);
    ASSERT_EQ(message.cipher_specs.specs().size(), 1u);
    EXPECT_EQ(message.cipher_specs.specs()[0].getTypeString(), "tls_rsa_with_aes_256_cbc_sha");
    EXPECT_EQ(message.count(), 7u);
    // Taken from the length field earlier in the message.
    EXPECT_EQ(message.challenge.expectedLength, 16u);
    EXPECT_EQ(encoded(message), hello);
    tryDamaged(bytesOf(hello), [](zvtsslData& damaged) { SSLV2ClientHello().decode(damaged); });
}

TEST(Messages, CertificateListsMustFillTheirLength) {
    // An entry is a three-byte length and its data. In the second row 3 + 3 fill the 6 bytes
    // announced. In the third the certificate wants 3 bytes where the list has 2 left. The fourth
    // holds one empty certificate, which counts, unlike the empty list in the first row.
    const struct {
        const char* bytes;
        int error;
        unsigned certificates;
    } cases[] = {
        {"000000", 0, 0}, {"000006000003AABBCC", 0, 1}, {"000005000003AABB", shortField, 0}, {"000003000000", 0, 1}, {"000006AABB", shortField, 0}};
    for (const auto& c : cases) {
        zvtsslData data(bytesOf(c.bytes));
        SSLV3Certificate message;
        EXPECT_EQ(decodeError(message, data), c.error) << c.bytes;
        // Compared after failures too: a certificate that was cut off must not stay in the list.
        EXPECT_EQ(message.certificate_list.count(), c.certificates) << c.bytes;
        if (c.error == 0) {
            EXPECT_EQ(encoded(message), c.bytes);
        }
    }
}

TEST(Messages, CertificateStatusInBothForms) {
    // The usual form has a total and then responses with their own lengths: 0x0B = 3 + 2 + 3 + 3.
    // The other form has no total. In the second row 30030A cannot be a length within 5 bytes, so
    // the 5 belongs to a single response; in the third, bytes behind a total of 0 make that 0 an
    // empty first response.
    const struct {
        const char *bytes, *written;
        int error;
        std::vector<const char*> responses;
    } cases[] = {
        {"02 00000B 000002AABB 000003C1C2C3", "02 00000B 000002AABB 000003C1C2C3", 0, {"AABB", "C1C2C3"}},
        {"02 000005 30030A0106", "02 000008 000005 30030A0106", 0, {"30030A0106"}},
        {"02 000000 000002AABB", "02 000008 000000 000002AABB", 0, {"", "AABB"}},
        {"02 000000", "02 000000", 0, {}},
        {"02 000006 000003AABB", "", shortField, {}},
        {"03 000000", "", valueError, {}},
    };
    for (const auto& c : cases) {
        zvtsslData data(bytesOf(c.bytes));
        TLSV10CertificateStatus status;
        ASSERT_EQ(decodeError(status, data), c.error) << c.bytes;
        if (c.error != 0)
            continue;
        ASSERT_EQ(status.responses.count(), c.responses.size()) << c.bytes;
        for (unsigned i = 0; i < status.responses.count(); ++i)
            EXPECT_EQ(hexOf(status.responses.at(i).value), c.responses[i]);
        // Writing uses the form with a total, so input without one comes back 3 bytes longer.
        EXPECT_EQ(encoded(status), withoutBlanks(c.written));
    }
}

TEST(KeyExchange, DiffieHellmanValuesBecomeAKeyAndBack) {
    // Prime, generator and public value, each behind a two-byte length. Nothing follows them, and
    // the missing signature is read as empty rather than refused.
    zvtsslData data(bytesOf("0001 17 0001 05 0002 000B"));
    SSLV3ServerKeyExchange message(SSLV3ServerKeyExchange::DH);
    message.decode(data);
    EXPECT_TRUE(message.signature.value.empty());
    const auto key = message.dh_exchange->params.getPublicKeyInfo();
    // The leading zero byte is kept, otherwise the value could not be written back with its length
    // of 2.
    EXPECT_EQ(hexOf(key.subjectPublicKey), "000B");
    RSADHServerKeyExchange copy;
    copy.params.setDHParams(key);
    EXPECT_EQ(encoded(copy),
              "000117000105"
              "0002000B");
    // Without values there is nothing to make a key of, and the call throws.
    EXPECT_NE(thrownBy([] { ServerRSADHParams().getPublicKeyInfo(); }), 0);
}

TEST(Tickets, OfOurOwnKeepTheirLayout) {
    zvtNewSessionTicket message;
    message.lifetime_hint.set(300);
    message.ticket.setKeyName(bytesOf("000102030405060708090A0B0C0D0E0F"));  // 16 bytes, 15 are kept
    // One buffer serves three fields, cut from 100 to 32 and then to 16 bytes. The total size
    // below shows that fields set earlier keep their length.
    ZVTFastBuffer filler;
    filler.resize(100);
    message.ticket.encrypted_state.setValue(filler);
    filler.truncate(32);
    message.ticket.mac.setValue(filler);
    filler.truncate(16);
    message.ticket.iv.setValue(filler);
    const std::string whole = encoded(message);
    // 4 bytes of lifetime, 2 of length and 0xAC = 172 of ticket: name 16, a four-byte number, IV 1
    // + 16, state 2 + 100, MAC 1 + 32.
    EXPECT_EQ(whole.size(), 2 * 178u);
    EXPECT_EQ(whole.substr(0, 12), "0000012C00AC");
    EXPECT_EQ(whole.substr(12, 42),
              "0F000102030405060708090A0B0C0D0E"
              "0000000110");

    // The FF shows that encodeForMac does not add its output behind what the buffer already holds.
    zvtsslData mac(bytesOf("FF"));
    message.ticket.encodeForMac(mac);
    // The MAC covers the ticket up to its own field: 172 - 33 = 139 bytes.
    EXPECT_EQ(hexOf(mac.getBuffer()), whole.substr(12, 2 * 139));

    zvtNewSessionTicket::myticket bare;  // clients return the ticket without its lifetime and length
    zvtsslData data(bytesOf(whole.substr(12)));
    bare.decode(data);
    // The full name of 16 bytes has to match although 15 are stored.
    EXPECT_TRUE(bare.matchesKeyName(bytesOf("000102030405060708090A0B0C0D0E0F")));
    EXPECT_FALSE(bare.matchesKeyName(bytesOf("01")));
    tryDamaged(bytesOf(whole), [](zvtsslData& damaged) { zvtNewSessionTicket().decode(damaged); });
}

TEST(Tickets, NextProtocolFillsUpToABlock) {
    SSLV3Handshake_NP message;
    message.selected_protocol.setValue(bytesOf("6832"));
    // 1 + 2 bytes of protocol and 1 of padding length leave 28 = 0x1C bytes of padding up to 32.
    EXPECT_EQ(encoded(message),
              "43000020"
              "026832"
              "1C" +
                  std::string(56, '0'));
    // 30 bytes with their two length bytes already make 32, so another 32 of padding follow and
    // the length becomes 0x40.
    message.selected_protocol.setValue(bytesOf(std::string(60, '6')));
    EXPECT_EQ(encoded(message).substr(0, 8), "43000040");  // a full block of padding rather than none
    zvtsslData other(bytesOf("14000003017800"));
    EXPECT_EQ(decodeError(message, other), valueError);
}
