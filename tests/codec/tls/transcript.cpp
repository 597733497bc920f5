/*
 * Checks the text printed for a whole run of handshake messages. The input comes from captured
 * streams through transcriptOf or is written by hand, and displayed decodes it with one dissector
 * and returns the output. Several tests put a short, unusual message in front of a
 * server_hello_done: if that name appears, the dissector found the right end of the message before
 * it.
 */
#include "codec/display/transcript.h"

#include <sstream>

#include "captures.h"
#include "fragments.h"
#include "support.h"

namespace {
// The handshake messages of both sides, the client's first hello in front.
ZVTFastBuffer transcriptOf(std::initializer_list<std::string_view> streams) {
    ZVTFastBuffer transcript;
    // Streams are added whole, one after the other. The server's hello therefore stands behind all
    // the client's messages, not where it was on the wire.
    for (const std::string_view stream : streams)
        transcript.append(handshakeBytesIn(bytesOf(stream)));
    return transcript;
}

std::string displayed(ZVTFastBuffer transcript) {
    zvtsslData data(std::move(transcript));
    SSLV3HandshakeTransscriptDissector dissector;
    dissector.decode(data);
    std::ostringstream out;
    // The indent of 1 is why the expected lines below begin with a blank.
    dissector.display(out, 1, " ");
    return out.str();
}

unsigned occurrences(const std::string& text, const std::string& part) {
    unsigned found = 0;
    // Goes on one character behind each match, so that matches sharing a line break are both
    // counted.
    for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++found;
    return found;
}
}  // namespace

TEST(Transcript, NamesWhatTheHellosSay) {
    const std::string text = displayed(transcriptOf({captures::tls10Client, captures::tls10Server}));
    for (const char* line : {"\n <client_hello>\n client_version \n 03\n 01\n TLSV10\n TLSV10\n random \n", "\n <server_hello>\n server_version \n",
                             "\n cipher_suite \n 0033\n", "  session_ticket 35\n   \n", "\n <server_key_exchange>\n", "\n <certificate_verify>\n",
                             "\n <client_key_exchange>\n"})
        EXPECT_EQ(occurrences(text, line), 1u) << line;
    // Client and server each sent one.
    EXPECT_EQ(occurrences(text, "\n <certificate>\n"), 2u);
    EXPECT_NE(text.find("Subject[CN=b]\n   Issuer[CN=b]\n"), std::string::npos);
    // The server's stream holds a message of type 13, which the text is expected not to name.
    EXPECT_EQ(text.find("certificate_request"), std::string::npos);
}

TEST(Transcript, PrintsEveryHelloAtEachPlaceOfOne) {
    const std::string hello = "0100002D 0303" + std::string(64, 'A') + "00 0004 C02F 00FF 01 00 0000";
    const std::string text = displayed(bytesOf(hello + hello + "FFFFFFFFFF"));
    // Two hellos, both printed at each of the two places, make 4.
    EXPECT_EQ(occurrences(text, "<client_hello>"), 4u);
    EXPECT_EQ(occurrences(text, "\n tls_ecdhe_rsa_with_aes_128_gcm_sha256,tls_ri_scsv\n\n"), 4u);
    EXPECT_EQ(occurrences(text, "\n  Extension Count: 0\n"), 4u);
    // Read as a header, FF FFFFFF announces far more than the one byte behind it. The rest is
    // dumped instead of ending the display with an error.
    EXPECT_NE(text.find("Indecipherable...\n Length: 05\n FF FF FF FF FF"), std::string::npos);
}

TEST(Transcript, StartsWithASSLv2Hello) {
    // This hello has no frame: behind the 01 comes the version. Taken for a frame, 030100 would be
    // a length of 196864 bytes.
    const std::string text = displayed(bytesOf("01 0301 0003 0000 0010 000035" + std::string(32, '5') + "0E000000"));
    // rfind from position 0 matches only at the very start of the text.
    EXPECT_EQ(text.rfind(" msg \n 01\n SSLV2ClientHello\n", 0), 0u);
    EXPECT_NE(text.find("\n <server_hello_done>\n"), std::string::npos);
}

TEST(Transcript, GoesOnBehindAnEmptyAcknowledgementOfTheServerName) {
    // The extension block has 4 bytes: type 0000 and length 0000, so there is no name list to
    // decode.
    const std::string text = displayed(bytesOf("0200002C 0303" + std::string(64, 'A') + "00 C02F 00 0004 0000 0000 0E000000"));
    EXPECT_NE(text.find("\n  server_name\n   \n"), std::string::npos) << text;
    EXPECT_NE(text.find("<server_hello_done>"), std::string::npos);
}

TEST(Transcript, GoesOnBehindAKeyExchangeThatIsOnlyAHint) {
    // The body of 5 bytes is a length of 3 and the hint, with no key exchange values behind it.
    EXPECT_NE(displayed(bytesOf("0C000005 0003616263 0E000000")).find("<server_hello_done>"), std::string::npos);
}
