#include "codec/tls/records.h"

#include <sstream>

#include "support.h"

namespace {
constexpr int needMore = ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, valueError = ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE,
              shortField = ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT;
}

TEST(Records, TellHowMuchIsMissingAndDecodeAgain) {
    SSLV3Record record;
    EXPECT_EQ(record.missingBytes, 5u);
    zvtsslData data(bytesOf("160301"));
    EXPECT_EQ(decodeError(record, data), needMore);
    EXPECT_EQ(record.missingBytes, 2u);
    data.append(bytesOf("0005 010203"));
    EXPECT_EQ(decodeError(record, data), needMore);
    EXPECT_EQ(record.missingBytes, 2u);
    EXPECT_EQ(data.getPosition(), 0u);
    data.append(bytesOf("0405"));
    record.decode(data);
    EXPECT_EQ(record.missingBytes, 0u);
    EXPECT_EQ(hexOf(record.fragment.value), "0102030405");
    EXPECT_EQ(encoded(record), "16030100050102030405");
}

TEST(Records, RefuseOtherProtocols) {
    for (const char* bytes : {"1702010000", "1303010000", "1903010000", "802E010301"}) {
        zvtsslData data(bytesOf(bytes));
        SSLV3RecordHeader header;
        EXPECT_EQ(decodeError(header, data), valueError) << bytes;
        EXPECT_EQ(data.getPosition(), 0u);
    }
}

TEST(Records, MacInputHoldsSequenceHeaderAndFragment) {
    SSLV3Record record;
    record.sequenceNumber.set(0, 5);
    record.contentType.set(23);
    record.version.set(3, 3);
    record.length.set(2);
    record.fragment.setValue(bytesOf("AABB"));
    zvtsslData data(bytesOf("FF"));
    record.encodeMacInput(data);
    EXPECT_EQ(hexOf(data.getBuffer()), "00000000000000051703030002AABB");
}

TEST(Versions, CompareWithoutBranches) {
    for (unsigned a = 0x2FE; a < 0x305; ++a)
        for (unsigned b = 0x2FE; b < 0x305; ++b) {
            const SensitiveSSLVersion left(a >> 8, a);
            const SSLVersion right(b >> 8, b);
            EXPECT_EQ(left.isLessThan(right), a < b);
            EXPECT_EQ(left.isGreaterThan(right), a > b);
            EXPECT_EQ(left.isGreaterOrEqual(right), a >= b);
            EXPECT_EQ(left.isLessOrEqual(right), a <= b);
            EXPECT_EQ(left.isEqual(right), a == b);
            EXPECT_EQ(left.isNotEqual(right), a != b);
        }
    EXPECT_EQ(SSLVersion(3, 4).getTypeString(), "unknown");
}

TEST(Bodies, AcceptExactlyOneMessage) {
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
        zvtsslData first(bytesOf(c.bytes)), second(bytesOf(c.bytes));
        SSLV3ChangeCipherSpec changeCipherSpec;
        SSLV3Alert alert;
        EXPECT_EQ(decodeError(changeCipherSpec, first), c.changeCipherSpec) << c.bytes;
        EXPECT_EQ(decodeError(alert, second), c.alert) << c.bytes;
    }
    SSLV3Alert unknown(0, 40);
    zvtsslData out;
    EXPECT_EQ(thrownBy([&] { unknown.encode(out); }), valueError);
    EXPECT_EQ(out.getLength(), 0u);
}

TEST(Bodies, AlertsPrintTheirNames) {
    std::ostringstream out;
    SSLV3Alert(2, 40).display(out, 0, " ");
    EXPECT_NE(out.str().find("\nAlertLevel::fatal : AlertDescription::handshake_failure\n"), std::string::npos);
    EXPECT_EQ(SSLV3Alert::AlertDescription::getTypeString(116), "unknown");
}

TEST(Bodies, HeartbeatsNeedSixteenBytesOfPadding) {
    const std::string padding(32, '0');
    const struct {
        std::string bytes;
        int error;
    } cases[] = {{"010003616263" + padding, 0},
                 {"010003616263" + padding.substr(2), valueError},
                 {"030000" + padding, valueError},
                 {"0100056162", shortField}};
    for (const auto& c : cases) {
        zvtsslData data(bytesOf(c.bytes));
        SSLV3HeartBeat heartbeat;
        EXPECT_EQ(decodeError(heartbeat, data), c.error) << c.bytes;
        if (c.error == 0) {
            EXPECT_EQ(encoded(heartbeat), c.bytes);
        }
    }
}

TEST(Names, ComeFromTheTables) {
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x002F), "tls_rsa_with_aes_128_cbc_sha");
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x00B9), "tls_rsa_psk_with_null_sha384");
    EXPECT_EQ(nameOf(NameTable::cipherSuites, 0x1301), "unknown");
    EXPECT_EQ(nameOf(NameTable::cipherKinds, 0x060040), "ssl_ck_des_64_cbc_with_md5");
    EXPECT_EQ(nameOf(NameTable::extensionTypes, 0xFF01), "renegotiation_info");
    EXPECT_EQ(nameOf(NameTable::namedCurves, 29), "unknown");
    EXPECT_EQ(nameOf(NameTable::dtlsHandshakeTypes, 3), "hello_verify_request");
    EXPECT_EQ(nameOf(NameTable::dtlsHandshakeTypes, 21), "unknown");
}
