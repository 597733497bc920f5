/*
 * Checks whole handshake bodies: which input each codec accepts, how much it has read when it
 * fails, and what it writes afterwards. Several codecs do not simply repeat what they were given,
 * because versions, the random of a retry request and missing extension blocks are put right on
 * encoding. The last two tests cover the class names that objects answer for and the names printed
 * for numbers.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "codec/tls/hellorandom.h"
#include "codec/tls/support.h"
#include "codec/tls13/codecs.h"

namespace {

TEST(TLSV13Version, theLegacyOneGoesOutAsItMust) {
    TLSV13LegacyProtocolVersion legacy;
    zvtsslData in(bytesOf("0301"));
    legacy.decode(in);
    EXPECT_EQ(legacy.getValue(), 0x0301U);
    // Any version is accepted on reading and kept, but encoding always writes 0303. It also stores
    // that value in the object, so the version received must be read before the object is encoded.
    EXPECT_EQ(encoded(legacy), "0303");
    EXPECT_EQ(legacy.getValue(), 0x0303U);
}

// Version and a random of 32 bytes. The blank after the version puts the random at index 5, which
// the substr calls below depend on.
constexpr const char* helloStart = "0303 000102030405060708090A0B0C0D0E0F101112131415161718191A1B1C1D1E1F";

TEST(TLSV13ClientHello, readsWhatPeersMaySend) {
    struct Case {
        const char* rest;
        int failure;
        int suites;
        unsigned extensions;
    };
    // The rest holds session id, suites, compression methods and an optional extension block. A
    // failure keeps what was read before it: a suite length of 5 gives two whole suites and then
    // fails on the single byte 13, so two are still counted. In the last row the extension
    // promises one byte that is missing, and it does not get into the list.
    constexpr Case rows[] = {
        {"00 0002 1301 01 00", 0, 1, 0},  // no extension block
        {"00 0000 00 0000", 0, 0, 0},
        {"00 0004 1301 0A0A 01 00 0004 0031 0000 FF", 0, 2, 1},  // a byte behind the end
        {"00 0005 1301 1302 13 01 00", shortField, 2, 0},
        {"05 00", shortField, 0, 0},
        {"00 0002 1301 01 00 0004 0031 0001", shortField, 1, 0},
    };
    for (const Case& row : rows) {
        SCOPED_TRACE(row.rest);
        zvtsslData in(bytesOf(std::string(helloStart) + row.rest));
        TLSV13ClientHello hello;
        EXPECT_EQ(thrownBy([&] { hello.decode(in); }), row.failure);
        const ZVTString suites = hello.cipher_suites.getTypeString();
        // The suites are counted by the commas between their names. An empty string needs its own
        // case, since no comma would otherwise count as one suite.
        EXPECT_EQ(suites.empty() ? 0 : std::ranges::count(suites, ',') + 1, row.suites);
        EXPECT_EQ(hello.extensions.list.count(), row.extensions);
    }
    // The first 60 characters hold the version but not all 32 bytes of the random. The position
    // stays at 2, so the version is consumed and nothing of the random is.
    zvtsslData shortRandom(bytesOf(std::string(helloStart).substr(0, 60)));
    TLSV13ClientHello hello;
    EXPECT_EQ(thrownBy([&] { hello.decode(shortRandom); }), shortField);
    EXPECT_EQ(shortRandom.getPosition(), 2U);
}

TEST(TLSV13ClientHello, writesTheRawSuites) {
    TLSV13ClientHello hello;
    EXPECT_EQ(thrownBy([&] { encoded(hello); }), sizeError);  // no random yet
    hello.random.setValue(bytesOf(std::string(helloStart).substr(5)));
    // Has no effect on the output, which starts with 0303 as shown below. The extension block is
    // written as 0000 even though no extension was added.
    hello.legacy_version.set(3, 1);
    hello.cipher_suites.setValue(bytesOf("1301 1302"));
    hello.legacy_compression_methods.setValue(bytesOf("00"));
    EXPECT_EQ(encoded(hello), withoutBlanks(std::string(helloStart) + "00 0004 1301 1302 01 00 0000"));
}

TEST(TLSV13HelloRetryRequest, isToldByItsRandomAlone) {
    TLSV13HelloRetryRequest retry;
    // Even a random of the wrong length does no harm here, because encoding a retry request writes
    // the fixed random instead of this value.
    retry.random.setValue(bytesOf("00"));
    retry.cipher_suite.set(0x1301);
    const ZVTString bytes = encoded(retry);
    EXPECT_EQ(bytes, "0303" + hexOf(helloRetryRequestRandom) + "00" + "1301" + "00" + "0000");
    zvtsslData in(bytesOf(bytes));
    TLSV13ServerHello hello;
    hello.decode(in);
    EXPECT_TRUE(hello.isHelloRetryRequest());

    // The reverse case: an object of the retry class that has read an ordinary random does not
    // count as a retry request. The class says nothing about what was received, so callers must
    // ask after decoding.
    zvtsslData other(bytesOf(std::string(helloStart) + "00 1301 00"));
    TLSV13HelloRetryRequest received;
    received.decode(other);
    EXPECT_FALSE(received.isHelloRetryRequest());
}

TEST(TLSV13Certificate, encodesItsEntries) {
    struct Case {
        const char* received;
        int failure;
        unsigned entries;
        const char* written;
    };
    // Every entry is a three-byte length, the certificate and an extension block. In the second
    // row 000005 covers 3 + 2 bytes, and the added block raises it to 000007 on writing. In the
    // fourth row the second entry has just half of its block length, so one entry stays. In the
    // fifth the whole list is shorter than its length says, and no entry is read.
    constexpr Case rows[] = {
        {"00 000000", 0, 0, "00000000"},
        {"01 AB 000005 000002 3000", 0, 1, "01AB00000700000230000000"},  // adds the missing extension block of the last entry
        {"00 00000A 000000 0000 000000 0000", 0, 2, "0000000A00000000000000000000"},
        {"00 000009 000000 0000 000000 00", shortField, 1, nullptr},
        {"00 00000A 000000 0000", shortField, 0, nullptr},
        {"00 0000", shortField, 0, nullptr},
    };
    for (const Case& row : rows) {
        SCOPED_TRACE(row.received);
        zvtsslData in(bytesOf(row.received));
        TLSV13Certificate certificate;
        EXPECT_EQ(thrownBy([&] { certificate.decode(in); }), row.failure);
        EXPECT_EQ(certificate.certificate_entries.list.count(), row.entries);
        certificate.certificate_entries.setValue(bytesOf("FFFF"));  // has no effect, because the list of entries is written
        if (row.written != nullptr) {
            EXPECT_EQ(encoded(certificate), row.written);
        }
    }
}

TEST(TLSV13PQCMessages, areTwoWholeOnesInARow) {
    // The first message is 00 000005 with one empty entry, the second is 01 AA 000000 with a
    // context and no entries. The FF must stay unread, which shows that each message ends where
    // its own lengths say.
    zvtsslData certificates(bytesOf("00 000005 000000 0000 01 AA 000000 FF"));
    TLSV13PQCCertificate pair;
    pair.decode(certificates);
    EXPECT_EQ(pair.PQCcertificate.certificate_entries.list.count(), 1U);
    EXPECT_EQ(pair.certificate.certificate_request_context.length, 1U);
    EXPECT_EQ(certificates.getRemaining(), 1U);
    // One complete certificate is not enough; the second is required.
    zvtsslData half(bytesOf("00 000000"));
    TLSV13PQCCertificate incomplete;
    EXPECT_EQ(thrownBy([&] { incomplete.decode(half); }), shortField);

    // FE01 with its one-byte signature fills the PQC part, because that one comes first, and 0403
    // with two bytes fills the other. Both are written in the same order.
    zvtsslData signatures(bytesOf("FE01 0001 AA 0403 0002 BBCC"));
    TLSV13PQCCertificateVerify verify;
    verify.decode(signatures);
    EXPECT_EQ(verify.PQCverifyData.algorithm.get(), 0xFE01U);
    EXPECT_EQ(encoded(verify), "FE010001AA04030002BBCC");
}

TEST(TLSV13Messages, answerForTheRightKinds) {
    struct Case {
        // The unique_ptr makes a Case movable but not copyable. An initializer list would have to
        // copy its rows, so they are added one by one.
        std::unique_ptr<zvtsslDissector> object;
        const char* name;
        std::vector<const char*> kinds, notKinds;
    };
    const char* const composite = "zvtsslDissector_Composite";
    std::vector<Case> rows;
    // The unnamed first argument only tells the compiler what T is; the row gets a new object made
    // from that type.
    const auto add = [&rows]<class T>(T, const char* name, std::vector<const char*> kinds, std::vector<const char*> notKinds) {
        rows.push_back({std::make_unique<T>(), name, std::move(kinds), std::move(notKinds)});
    };
    add(TLSV13HelloRetryRequest(), "TLSV13HelloRetryRequest", {composite}, {"TLSV13ServerHello", ""});
    // Some classes have no name of their own and answer with that of a base, as here and for
    // CertificateEntry. Asking such an object for its C++ name gives false, so isKindOf cannot
    // replace a dynamic_cast.
    add(TLSV13Random(), "zvtsslDissector_Opaque", {}, {"TLSV13Random"});
    add(TLSV13LegacyProtocolVersion(), "TLSV13LegacyProtocolVersion", {"TLSV13Version", "SSLVersion"}, {composite});
    add(TLSV13Certificate::CertificateEntry(), composite, {}, {"CertificateEntry"});
    add(TLSV13Certificate::CertificateEntries(), "CertificateEntries", {"zvtsslDissector_Length3ByteVector"}, {composite});
    add(TLSV13EncryptedExtensions(), "TLSV13EncryptedExtensions", {"TLSV13HelloExtensions"}, {"SSLV3ExtensionList"});
    add(TLSV13ExtensionList(), "TLSV13ExtensionList", {"SSLV3ExtensionList"}, {"TLSV13HelloExtensions"});
    add(TLSV13Handshake(), "TLSV13Handshake", {"SSLV3Handshake", composite}, {"SSLV3Alert"});
    // This one belongs to the older extension classes and is not a TLSV13SingleExtension, although
    // its name suggests it.
    add(TLSV13Extension_SNI(), "TLSV13Extension_SNI", {"SSLV3Extension_SNI"}, {"TLSV13SingleExtension"});
    add(TLSV13Extension_Signature_Schemes_Certificate(), "TLSV13Extension_Signature_Schemes_Certificate", {"TLSV13SingleExtension"},
        {"TLSV13Extension_Signature_Schemes"});
    add(TLSV13Extension_KeyShare_Entry(), "zvtsslDissector", {}, {composite});
    for (const Case& row : rows) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(row.object->getClassName(), row.name);
        EXPECT_TRUE(row.object->isKindOf(row.name));
        EXPECT_TRUE(row.object->isKindOf("zvtsslDissector"));
        for (const char* kind : row.kinds)
            EXPECT_TRUE(row.object->isKindOf(kind)) << kind;
        for (const char* kind : row.notKinds)
            EXPECT_FALSE(row.object->isKindOf(kind)) << kind;
    }
}

TEST(TLSV13Names, differFromTheOlderOnesWhereTheProtocolDoes) {
    EXPECT_EQ(TLSV13Handshake::getTypeString(4), "new_session_ticket");
    EXPECT_EQ(TLSV13Handshake::getTypeString(6), "unknown");
    EXPECT_EQ(TLSV13Handshake::getTypeString(254), "message_hash");
    EXPECT_EQ(TLSV13SingleExtension::getTypeString(10), "supported_groups");
    // A number without a name gives "unknown", and this holds for 0x9A9A too, although there is a
    // codec for it.
    EXPECT_EQ(TLSV13SingleExtension::getTypeString(0x9A9A), "unknown");
    EXPECT_EQ(TLSV13Extension_SNI().getTypeString(), "server_name");
    EXPECT_EQ(TLSV13SingleCipherSuite::getTypeString(0x1305), "tls_aes_128_ccm_8_sha256");
    EXPECT_EQ(TLSV13SingleCipherSuite::getTypeString(0x00FF), "tls_ri_scsv");
    EXPECT_EQ(TLSV13SingleCipherSuite::getTypeString(0x1306), "unknown");
    EXPECT_EQ(TLSV13KeyUpdate::getTypeString(2), "unknown");
    EXPECT_EQ(TLSV13Version::getTypeString(0x0304), "TLSV13");
    EXPECT_EQ(TLSV13Extension_Signature_Schemes::Signature_Scheme::getTypeString(0x0807), "ed25519");
    EXPECT_EQ(TLSV13Extension_Supported_Groups_Named_Group::getTypeString(260), "ffdhe8192");
    // An empty list gives an empty string, not "unknown". The suite count in the ClientHello test
    // relies on that.
    EXPECT_EQ(TLSV13CipherSuites().getTypeString(), "");
}

}  // namespace
