/*
 * Checks the contents of change cipher spec, alert and heartbeat records, and the tables that give
 * numbers their names. The bodies are decoded from whole buffers, and bytes left behind a message
 * count as an error. Refusals are told apart by code: shortField for input that ends too early,
 * valueError for contents that are not allowed.
 */
#include "codec/tls/records.h"

#include <sstream>

#include "support.h"

TEST(Bodies, AcceptExactlyOneMessage) {
    // Each row goes through both codecs. 01 is a whole change cipher spec but half an alert; 0101
    // is one byte too many for the first and a complete alert for the second. The last row holds
    // two alerts, and the second is refused rather than ignored.
    const struct {
        const char* bytes;
        int changeCipherSpec, alert;
    } cases[] = {
        {"", shortField, shortField},
        {"01", 0, shortField},
        {"02", valueError, shortField},
        {"0101", valueError, 0},
        {"0228", valueError, 0},
        {"0328", valueError, valueError},
        {"01000100", valueError, valueError},
    };
    for (const auto& c : cases) {
        // Decoding moves the position, so each codec needs data of its own.
        zvtsslData first(bytesOf(c.bytes)), second(bytesOf(c.bytes));
        SSLV3ChangeCipherSpec changeCipherSpec;
        SSLV3Alert alert;
        EXPECT_EQ(decodeError(changeCipherSpec, first), c.changeCipherSpec) << c.bytes;
        EXPECT_EQ(decodeError(alert, second), c.alert) << c.bytes;
    }
    // A level of 0 can be constructed, but encoding refuses it before it writes anything.
    SSLV3Alert unknown(0, 40);
    zvtsslData out;
    EXPECT_EQ(thrownBy([&] { unknown.encode(out); }), valueError);
    EXPECT_EQ(out.getLength(), 0u);
}

TEST(Bodies, HeartbeatsHoldWhatTheySay) {
    const std::string padding(32, '0');
    // Type, two-byte length, payload, then padding. The digits make 16 bytes of padding; the
    // fourth row has 15 and is refused. In the last row 0x4000 = 16384 bytes of payload are
    // announced, more than follow.
    const struct {
        std::string bytes;
        int failure;
    } cases[] = {
        {"010003616263" + padding, 0},    {"020000" + padding, 0}, {"030000" + padding, valueError}, {"020000" + padding.substr(2), valueError},
        {"014000" + padding, shortField},
    };
    for (const auto& c : cases) {
        zvtsslData in(bytesOf(c.bytes));
        SSLV3HeartBeat heartBeat;
        EXPECT_EQ(decodeError(heartBeat, in), c.failure) << c.bytes;
        if (c.failure == 0) {
            EXPECT_EQ(encoded(heartBeat), c.bytes);
        }
    }
    SSLV3HeartBeat exact;
    // With the length of the padding fixed, even one further byte is refused.
    exact.padding.setExpectedLength(SSLV3HeartBeat::leastPadding);
    zvtsslData tooLong(bytesOf("020000" + padding + "00"));
    EXPECT_EQ(decodeError(exact, tooLong), valueError);
}

TEST(Bodies, AlertsPrintTheirNames) {
    std::ostringstream out;
    SSLV3Alert(2, 40).display(out, 0, " ");
    // The line breaks at both ends make sure that the names fill a whole line.
    EXPECT_NE(out.str().find("\nAlertLevel::fatal : AlertDescription::handshake_failure\n"), std::string::npos);
    EXPECT_EQ(SSLV3Alert::AlertDescription::getTypeString(116), "unknown");
}

TEST(Names, ComeFromTheTables) {
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x002F), "tls_rsa_with_aes_128_cbc_sha");
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x00B9), "tls_rsa_psk_with_null_sha384");
    // A number without an entry gives a name too and not an exception, so display code can print
    // whatever a peer sends.
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x1301), "unknown");
    EXPECT_EQ(nameOf(NameTable::cipherKinds, 0x060040), "ssl_ck_des_64_cbc_with_md5");
    EXPECT_EQ(nameOf(NameTable::extensionTypes, 0xFF01), "renegotiation_info");
    EXPECT_EQ(SSLVersion(3, 4).getTypeString(), "unknown");
    EXPECT_EQ(nameOf(NameTable::namedCurves, 29), "unknown");
    EXPECT_EQ(nameOf(NameTable::dtlsHandshakeTypes, 3), "hello_verify_request");
    EXPECT_EQ(nameOf(NameTable::dtlsHandshakeTypes, 21), "unknown");
}
