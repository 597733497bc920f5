/*
 * Checks the readable text made from a recorded handshake. Helpers build the messages as hex,
 * frame them with a handshake header and join them into one recording, which is decoded and then
 * displayed; the text and the error code of the display come back together. Some tests compare the
 * full text, blank for blank, while others look at the lines of a single extension, at the
 * headings or at how often one occurs. The last ones feed damaged, foreign and overlong
 * recordings.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "codec/display/tls13transcript.h"
#include "codec/tls/hellorandom.h"
#include "codec/tls/support.h"
#include "codec/tls13/codecs.h"

namespace {

// The body length in the header is worked out from the body, so even a damaged body gets a header
// that fits it. The result is hex again, so messages can be joined with a plus sign.
ZVTString framed(unsigned type, const ZVTString& bodyHex) {
    TLSV13Handshake message(type, bytesOf(bodyHex));
    return encoded(message);
}

// Text and failure are kept together because a display that fails may already have printed
// something, and that part is checked too.
struct Shown {
    std::string text;
    int failure;
};

// Only the display runs under thrownBy. Decoding the recording is expected to succeed for any
// input, so an exception there would end the test.
Shown show(const ZVTString& recordedHex, int indent = 1) {
    zvtsslData recorded(bytesOf(recordedHex));
    TLSV13HandshakeTransscriptDissector transcript;
    transcript.decode(recorded);
    std::ostringstream out;
    const int failure = thrownBy([&] { transcript.display(out, indent, " "); });
    return {out.str(), failure};
}

// The search goes on one character behind the last hit, so overlapping hits would count too. The
// part must not be empty.
unsigned countOf(const std::string& text, const std::string& part) {
    unsigned found = 0;
    for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++found;
    return found;
}

const ZVTString random32 = "000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F";
const std::string randomDump =
    " Length: 32\n"
    " 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F     ................\n"
    " 10 11 12 13 14 15 16 17 18 19 1A 1B 1C 1D 1E 1F     ................\n";

// The block has to bring its own two-byte length. An empty string stands for a hello without
// extension block, which is not the same as 0000. The part before it has an empty session id, two
// suites and one compression method.
ZVTString clientHello(const ZVTString& block) {
    return "0303" + random32 + "00" + "000413011302" + "0100" + block;
}
ZVTString serverHello(const ZVTString& random, const ZVTString& block) {
    return "0303" + random + "00" + "C02B" + "00" + block;
}

// Returns the text from the number of extensions on.
std::string extensionLines(const Shown& shown) {
    const std::size_t count = shown.text.find("Extension Count: ");
    // 17 is the length of the text searched for, so the result starts with the count itself, such
    // as "1" and a line break.
    return count == std::string::npos ? "" : shown.text.substr(count + 17);
}

TEST(TLSV13Transcript, clientHelloInFull) {
    // The block length 7 is a header of 4 bytes and 3 bytes of data. The extensions appear twice
    // in the text, first as a dump of the whole block and then by name. A ClientHello adds the
    // number, here 45, to the name.
    const Shown shown = show(framed(1, clientHello("0007"
                                                   "002D0003020100")));
    EXPECT_EQ(shown.failure, 0);
    EXPECT_EQ(shown.text,
              "\n <client_hello>\n"
              " legacy_version \n 03\n 03\n TLSV12\n TLSV12\n"
              " random \n" +
                  randomDump +
                  " legacy_session_id \n Length: 00\n\n"
                  " cipher_suites \n Length: 04\n"
                  " 13 01 13 02                                         ....\n"
                  " tls_aes_128_gcm_sha256,tls_aes_256_gcm_sha384\n\n"
                  " legacy_compression_methods \n Length: 01\n"
                  " 00                                                  .\n\n"
                  " Extensions\n Length: 07\n"
                  " 00 2D 00 03 02 01 00                                .-.....\n"
                  "  Extension Count: 1\n"
                  "  psk_key_exchange_modes 45\n"
                  "   020100\n");
}

TEST(TLSV13Transcript, serverHelloInFull) {
    // Compared with the ClientHello, the name of the extension stands without its number, and the
    // version is a single value instead of a list.
    const Shown shown = show(framed(2, serverHello(random32,
                                                   "0006"
                                                   "002B00020304")));
    EXPECT_EQ(shown.text,
              "\n <server_hello>\n"
              " legacy_version \n 03\n 03\n TLSV12\n TLSV12\n"
              " random \n" +
                  randomDump +
                  "\n legacy_session_id_echo \n Length: 00\n\n"
                  " cipher_suite \n C02B\n tls_ecdhe_ecdsa_with_aes_128_gcm_sha256\n\n"
                  " legacy_compression_methods \n 00\n\n"
                  " Extensions\n Length: 06\n"
                  " 00 2B 00 02 03 04                                   .+....\n"
                  "  Extension Count: 1\n"
                  "  supported_versions\n"
                  "   TLSV13\n");
}

TEST(TLSV13Transcript, contentLinesOfExtensions) {
    const ZVTString retryRandom = hexOf(helloRetryRequestRandom);
    const std::string oneByteDump = "Length: 01\nAB                                                  .\n";
    // The random is used for message type 2 only. The lines begin after the extension count, and
    // failure stays 0 where a row leaves it out.
    struct Case {
        unsigned messageType;
        ZVTString extension, random;
        std::string lines;
        int failure = 0;
    };
    // The message decides how an extension is read. 0033 0002 001D is a plain group under the
    // random of a retry request, but under an ordinary one it is a key share without its length
    // and fails with shortField. The heading is printed before the content is read, so it remains
    // in the text after a failure. In message type 8 a server_name is "Valid" if it is empty and
    // "Invalid" if it has data.
    const Case rows[] = {
        {1, "0000 0006 0004 00 0001 61", "", "server_name 0\n   a\n"},
        {1, "000A 0006 0004 001D 0A0A", "", "supported_groups 10\n   x25519,unknown\n"},
        {1, "000A 0002 0000", "", "supported_groups 10\n   \n"},
        {1, "000B 0002 01 00", "", "ec_point_formats 11\n   uncompressed\n"},
        {1, "000D 0004 0002 0804", "", "signature_algorithms 13\n   rsa_pss_rsae_sha256\n"},
        {1, "0010 000E 000C 02 6832 08 687474702F312E31", "", "application_layer_protocol_negotiation 16\n   h2,http/1.1\n"},
        {1, "002B 0005 04 0304 0303", "", "supported_versions 43\n   TLSV13,TLSV12\n"},
        {1, "0031 0000", "", "post_handshake_auth 49\n   \n"},
        {1, "0033 0007 0005 001D 0001 AB", "", "key_share 51\n   x25519 : " + oneByteDump + "\n"},
        {1, "0029 000D 0007 0001 AB 000000AB 0002 01 AB", "",
         "pre_shared_key 41\n   identity_list: " + oneByteDump + " : 000000AB\n\n   binder_list: " + oneByteDump + "\n"},
        {1, "0029 000C 0006 0000 000000AB 0002 01 AB", "",
         "pre_shared_key 41\n   identity_list: Length: 00\n : 000000ab\n\n   binder_list: " + oneByteDump + "\n"},
        {1, "0029 0004 0000 0000", "", "pre_shared_key 41\n   identity_list:\n   binder_list:\n"},
        {1, "9A9A 0003 0001 AB", "", "unknown 39578\n   TLSV13Extension_PQCKeyShare\n" + oneByteDump + "\n"},
        {1, "002C 0003 0001 AB", "", "cookie 44\n   \n"},
        {1, "9A9A 0001 AB", "", "unknown 39578\n", shortField},
        {2, "0033 0005 0017 0001 AB", random32, "key_share\n   secp256r1 : " + oneByteDump + "\n"},
        {2, "0033 0002 001D", retryRandom, "key_share\n   x25519 : 001d\n\n"},
        {2, "0033 0002 001D", random32, "key_share\n", shortField},
        {2, "0029 0002 0000", random32, "pre_shared_key\n   0000\n"},
        {8, "0000 0000", "", "server_name\n   Valid\n"},
        {8, "0000 0001 00", "", "server_name\n   Invalid\n"},
        {8, "002B 0002 7F1C", "", "supported_versions\n   unknown\n"},
        {8, "0033 0004 0A0A 0000", "", "key_share\n   unknown : Length: 00\n\n"},
        {8, "002C 0001 AB", "", "cookie\n   AB\n"},
    };
    for (const Case& row : rows) {
        SCOPED_TRACE(row.extension);
        const ZVTFastBuffer bytes = bytesOf(row.extension);
        TLSV13HelloExtensions block;
        // A row gives just the extension; adding it to a block and encoding that supplies the
        // block length. For message type 8 this block is the whole body.
        block.list.addEncoded(bytes);
        const ZVTString blockHex = encoded(block);
        const ZVTString body = row.messageType == 1 ? clientHello(blockHex) : row.messageType == 2 ? serverHello(row.random, blockHex) : blockHex;
        const Shown shown = show(framed(row.messageType, body));
        EXPECT_EQ(shown.failure, row.failure);
        // Every row has exactly one extension, so the count is always 1.
        EXPECT_EQ(extensionLines(shown), "1\n  " + row.lines);
    }
}

TEST(TLSV13Transcript, markedRandomAndCookieAreTold) {
    TLSV13Random random;
    random.setValue(bytesOf(random32));
    // The same marked 32 bytes serve as random and as cookie. The lengths nest: 0x20 bytes of
    // cookie, 0x22 with its length and 0x26 with the extension header.
    CryptoMASH().markRandom(random);
    const ZVTString marked = hexOf(random.getValue());
    const Shown shown = show(framed(2, serverHello(marked,
                                                   "0026"
                                                   "002C0022"
                                                   "0020" +
                                                       marked)));
    EXPECT_EQ(shown.failure, 0);
    // Position 0 means that the text starts with these lines; the mark in the random adds the one
    // below the heading. In the cookie the mark replaces the hex digits that would be printed
    // otherwise.
    EXPECT_EQ(shown.text.find("\n <server_hello>\n <PQC_request>\n legacy_version \n"), 0U);
    EXPECT_EQ(extensionLines(shown), "1\n  cookie\n   <pqc_request>\n");
}

TEST(TLSV13Transcript, encryptedExtensionsInFull) {
    // The block length 0x0C covers an empty server_name of 4 bytes and a supported_groups of 8.
    const Shown shown = show(framed(8,
                                    "000C"
                                    "00000000"
                                    "000A00040002001D"));
    // Each extension is first printed as a generic object, with type, length and dump, and only
    // then come the count and the lines by name. The numbers are left out of the names, as in a
    // ServerHello.
    EXPECT_EQ(shown.text,
              "\n <encrypted_extensions> [DecryptedHandshake]\n"
              " Extensions\n"
              "   TLSV13SingleExtension\n"
              "     zvtsslDissector_16Bits\n     0000\n\n"
              "     zvtsslDissector_Length2ByteVector\n     Length: 00\n\n\n"
              "   TLSV13SingleExtension\n"
              "     zvtsslDissector_16Bits\n     000a\n\n"
              "     zvtsslDissector_Length2ByteVector\n     Length: 04\n"
              "     00 02 00 1D                                         ....\n\n\n"
              "  Extension Count: 2\n"
              "  server_name\n   Valid\n"
              "  supported_groups\n   x25519\n");
}

TEST(TLSV13Transcript, protectedMessagesPrintThemselvesAndTheirBody) {
    struct Case {
        unsigned type;
        const char* body;
        std::string header, end;  // the end is what the decoded body prints
    };
    // The bodies are as small as each message allows, mostly with empty fields. The rows for 0 and
    // 14 have an empty end because they have no body, so for them the check of the end is met by
    // any text.
    const Case rows[] = {
        {0, "", "\n <hello_request>\n", ""},
        {4, "00001C20 00000001 00 0000", "\n <new_session_ticket> [DecryptedHandshake]\n",
         " ticket_lifetime\n 00001C20\n ticket_age_add\n 00000001\n ticket_nonce\n Length: 00\n ticket\n Length: 00\n extensions\n Length: 00\n"},
        {11, "00 000000", "\n <certificate> [DecryptedHandshake]\n",
         " certificate_request_context\n Length: 00\n certificate_Enrties \n certificate_entries\n Length: 00\n"},
        {13, "00 0000", "\n <certificate_request> [DecryptedHandshake]\n",
         "  certificate_request_context\n  Length: 00\n  extensions \n  Length: 00\n"},
        {14, "", "\n <server_hello_done> [DecryptedHandshake]\n", ""},
        {15, "0804 0000", "\n <certificate_verify> [DecryptedHandshake]\n", " algorithm\n 0804\n signature \n Length: 00\n"},
        {20, "", "\n <finished> [DecryptedHandshake]\n", " verify_data\n Length: 00\n"},
        {24, "01", "\n <key_update> [DecryptedHandshake]\n", "  request_update: update_requested\n  01\n"},
    };
    for (const Case& row : rows) {
        SCOPED_TRACE(row.type);
        const Shown shown = show(framed(row.type, row.body));
        EXPECT_EQ(shown.failure, 0);
        // The heading is followed at once by the message with its own fields, and the decoded body
        // comes last. The lines between the two are not compared.
        EXPECT_EQ(shown.text.find(row.header + "   msg_type\n"), 0U) << shown.text;
        EXPECT_TRUE(shown.text.ends_with(row.end)) << shown.text;
    }
    // These types give no text at all, neither a heading nor a dump. Some of them have a name,
    // such as 254, so a name alone does not lead to output.
    for (unsigned silent : {3, 5, 7, 12, 16, 21, 25, 100, 254})
        EXPECT_EQ(show(framed(silent, "")).text, "") << silent;
}

TEST(TLSV13Transcript, certificateEntriesPrintTheCertificate) {
    // The list length 7 is made up of 3 bytes of length, 2 of certificate and 2 of an empty
    // extension block. The framing is right, so the entry is dumped before its content causes the
    // failure.
    const Shown shown = show(framed(11, "00 000007 000002 3000 0000"));
    EXPECT_NE(shown.failure, 0);  // the bytes 3000 are no certificate
    EXPECT_NE(shown.text.find("   zvtsslDissector_Composite\n   Length: 02\n   30 00"), std::string::npos) << shown.text;
}

TEST(TLSV13Transcript, everyHelloOfAKindAtEachPlace) {
    const ZVTString hello = framed(1, clientHello(""));
    // A ClientHello does not print just itself: at the place of each one, all of them are printed.
    // Two hellos at two places make four headings.
    EXPECT_EQ(countOf(show(hello + hello + framed(20, "")).text, "<client_hello>"), 4U);
    const Shown retry = show(framed(2, serverHello(hexOf(helloRetryRequestRandom), "")) + framed(2, serverHello(random32, "")));
    // Both messages have type 2 and share that rule, with the heading chosen by the random. Each
    // of the two places prints one retry request and one ServerHello, which makes two of each.
    EXPECT_EQ(countOf(retry.text, "<hello_retry_request>"), 2U);
    EXPECT_EQ(countOf(retry.text, "<server_hello>"), 2U);
}

TEST(TLSV13Transcript, whatCannotBeRead) {
    EXPECT_EQ(show("").text, "");
    // The three length bytes FFFFFF ask for far more than is there, so the remaining bytes are
    // dumped instead of being read as a message.
    EXPECT_EQ(show("FFFFFFFFFF").text, "Indecipherable...\n Length: 05\n FF FF FF FF FF                                      .....\n");
    // Three bytes are less than a handshake header of four. The Finished before them is still
    // shown, and only the rest is dumped.
    const Shown afterMessage = show(framed(20, "AB") + "0B0001");
    EXPECT_TRUE(afterMessage.text.ends_with("Indecipherable...\n Length: 03\n 0B 00 01                                            ...\n"));

    // A hello in SSLv2 format comes first, the messages of the newer format follow.
    const Shown old = show("010301 0003 0000 0010 000004 000102030405060708090A0B0C0D0E0F" + framed(20, ""));
    // The lengths 0003 and 0010 in the old hello cover the bytes 000004 and the 16 bytes behind
    // them. The Finished must be found directly after those.
    EXPECT_EQ(old.failure, 0);
    EXPECT_NE(old.text.find("<finished>"), std::string::npos);

    // After a message with a bad body, the text ends, even if other messages follow.
    const Shown damaged = show(framed(11, "00 000005 00") + framed(20, ""));
    // The entries promise 5 bytes and have one. The heading is already printed by then, while the
    // Finished behind it is never reached.
    EXPECT_EQ(damaged.failure, shortField);
    EXPECT_NE(damaged.text.find("<certificate>"), std::string::npos);
    EXPECT_EQ(damaged.text.find("<finished>"), std::string::npos);
    // A body cut after the version gives no text at all in a ServerHello, but in a ClientHello the
    // heading still appears.
    EXPECT_EQ(show(framed(2, "0303")).text, "");
    EXPECT_EQ(show(framed(1, "0303")).text, "\n <client_hello>\n");

    // One message more than the display takes: of 101 messages, the first 100 are printed and the
    // rest is left out.
    ZVTString many;
    for (int i = 0; i < 101; ++i)
        many += framed(0, "");
    EXPECT_EQ(countOf(show(many).text, "<hello_request>"), 100U);
}

}  // namespace
