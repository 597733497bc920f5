/*
 * Parses certificates and distinguished names, from generated DER or from text, and checks what
 * the resulting objects give back. Input mostly runs from make through the ZVTASNx509Certificate
 * constructor; the tests then look at fields, at re-encoded bytes, or at the address of the
 * underlying X509 object, which shows whether an earlier parse was reused. Memory objects and the
 * T61 setting act beyond a single object, so the tests confine the former to a scope and put the
 * latter back. Malformed input has to end in ZVTASNException.
 */
#include "cms/asn1/certificate.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "support/pki.h"

namespace {

// Tests depend on these extensions: givesItsPartsAndItsBytes expects three alternative names with
// the DNS name first, and a critical key usage.
ZVTBuffer make(const std::string& subject, pki::KeyKind key = pki::KeyKind::P256) {
    pki::Options options;
    options.key = key;
    options.extensions = {{"subjectAltName", "DNS:a.example,IP:192.0.2.1,email:x@a.example"}, {"keyUsage", "critical,digitalSignature"}};
    return ZVTBuffer(ZVTASNCBuffer(pki::makeLeaf(subject, pki::makeAuthority("/C=DE/CN=Test Root"), options).der()));
}

TEST(Certificate, givesItsPartsAndItsBytes) {
    const ZVTBuffer der = make("/C=DE/O=Test/CN=a.example");
    const ZVTASNx509Certificate certificate(der);
    EXPECT_EQ(ZVTASNUtility::getDEREncoding(certificate).compare(der), 0);
    // The signed part is the first element of the outer sequence, so it starts right after the
    // outer header. Total length minus content length gives the size of that header: 504 bytes
    // with 500 bytes of content put the part at offset 4.
    EXPECT_EQ(ZVTASNUtility::getDEREncoding(certificate.tbsCertificate())
                  .compare(ZVTASNCBuffer(der).sub(der.getLength() - certificate.getContentOctets().getLength(),
                                                  ZVTASNUtility::getDEREncoding(certificate.tbsCertificate()).getLength())),
              0)
        << "the model writes the signed part as it came";
    EXPECT_EQ(ZVTASNUtility::getRFC2253String(certificate.subject()), "CN=a.example,O=Test,C=DE");
    EXPECT_EQ(ZVTASNUtility::getRFC2253String(certificate.issuer()), "CN=Test Root,C=DE");
    // Versions count from zero in the encoding, so 2 stands for X.509 version 3.
    EXPECT_EQ(certificate.tbsCertificate().version->getNumber(), 2);
    EXPECT_TRUE(certificate.signatureAlgorithm().algorithm == ZVTASNOID::VALUE_EC_ecdsa_with_SHA256);
    EXPECT_LT(ZVTVariantTime::compare(certificate.notBefore(), ZVTVariantTime::now()), 0);
    EXPECT_GT(certificate.notAfter().getDays(), ZVTVariantTime::now().getDays() + 9000);
    EXPECT_NE(certificate.getX509(), nullptr);

    const ZVTASNx509Extension* usage = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_KeyUsage);
    ASSERT_NE(usage, nullptr);
    EXPECT_TRUE(usage->critical);
    EXPECT_EQ(ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_TLSFeature), nullptr);

    ZVTASNSequenceOf<ZVTASNGeneralName> names;
    // The extension value is an octet string that itself contains DER, so the names need a second
    // decoding.
    ZVTASNUtility::setDEREncoding(names, ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_SubjectAlternativeName)->extnValue);
    ASSERT_EQ(names.get_child_count(), 3U);
    EXPECT_EQ(ZVTString(*names.begin()->dNSName), "a.example");
}

TEST(Certificate, anEmptyOneIsHarmless) {
    const ZVTASNx509Certificate none;
    EXPECT_FALSE(none.is_present());
    EXPECT_TRUE(none.getDER().empty());
    EXPECT_EQ(none.extensions().get_child_count(), 0U);
    std::ostringstream out;
    none.display(out);
    EXPECT_EQ(out.str(), "no certificate");
    EXPECT_THROW(ZVTASNUtility::getDEREncoding(none), ZVTASNException);
}

TEST(Certificate, aRememberedOneIsNotReadAnew) {
    const ZVTBuffer der = make("/CN=known.example");
    const ZVTASNx509Certificate first(der), again(der);
    EXPECT_NE(first.getX509(), again.getX509());
    {
        const ZVTASNx509Certificate::Memory memory;
        {
            const ZVTASNx509Certificate::Memory other;
            // The inner Memory ends right after this call, yet the entry is still found below:
            // entries outlive one Memory as long as another exists.
            first.remember();
        }
        EXPECT_EQ(ZVTASNx509Certificate(der).getX509(), first.getX509());
    }
    // first still holds its X509 object, so a new parse cannot happen to land on the same address.
    EXPECT_NE(ZVTASNx509Certificate(der).getX509(), first.getX509()) << "certificates are remembered only while a Memory exists";
    first.remember();

    // A certificate that differs in a single byte must not be mistaken for the remembered one.
    ZVTBuffer other = der;
    const auto name = std::search(other.span().begin(), other.span().end(), std::begin("known"), std::end("known") - 1);
    ASSERT_NE(name, other.span().end());
    *name = 'K';
    // Changing k to K keeps the length, so the DER structure still holds. The signature no longer
    // matches, but reading does not verify it.
    EXPECT_EQ(ZVTASNUtility::getRFC2253String(ZVTASNx509Certificate(other).subject()), "CN=Known.example");
}

TEST(Certificate, theMemoryHoldsOrdinaryOnesAndForgets) {
    const ZVTASNx509Certificate::Memory memory;
    const auto isRemembered = [](const ZVTASNx509Certificate& certificate) {
        return ZVTASNx509Certificate(certificate.getDER()).getX509() == certificate.getX509();
    };
    std::string manyNames;
    for (int i = 0; i < 400; ++i)
        manyNames += "/O=a";
    const ZVTASNx509Certificate huge(make(manyNames)), first(make("/CN=0"));
    huge.remember();
    EXPECT_FALSE(isRemembered(huge)) << "its many names would take too much memory";
    first.remember();
    // Without this check the last expectation would also pass if nothing had ever been remembered.
    ASSERT_TRUE(isRemembered(first));
    for (int i = 1; i < 200; ++i)
        ZVTASNx509Certificate(make("/CN=" + std::to_string(i))).remember();
    EXPECT_FALSE(isRemembered(first));
}

TEST(Certificate, damageEndsInAnException) {
    const ZVTBuffer der = make("/CN=a.example");
    for (unsigned length = 0; length < der.getLength(); ++length)
        EXPECT_THROW(ZVTASNx509Certificate(ZVTASNCBuffer(der).sub(0, length)), ZVTASNException) << length;
    ZVTBuffer longer = der;
    longer.append(static_cast<unsigned char>(0));
    EXPECT_THROW(ZVTASNx509Certificate{ZVTASNCBuffer(longer)}, ZVTASNException);

    int accepted = 0;
    for (unsigned position = 0; position < der.getLength(); ++position) {
        // The masks hit different parts of an encoding: 0x20 turns the sequence tag 0x30 into 0x10
        // and swaps the case of a letter, 0x80 turns a short length into a long one, and 0xFF
        // inverts the whole byte.
        for (const int change : {0x01, 0x20, 0x80, 0xFF}) {
            ZVTBuffer damaged = der;
            damaged.assignAt(position, static_cast<unsigned char>(der[position] ^ change));
            try {
                const ZVTASNx509Certificate certificate{ZVTASNCBuffer(damaged)};
                std::ostringstream out;
                certificate.display(out);  // whatever was accepted must be usable
                ++accepted;
            } catch (const ZVTASNException&) {
            }
        }
    }
    // A change inside the signature bits, for example, leaves the structure intact. If nothing
    // were accepted, the display call would have gone untested.
    EXPECT_GT(accepted, 0);
}

TEST(Certificate, saysWhatKeyItHolds) {
    // The last column is the size of the public key itself. An RSA key is a DER sequence of 4
    // header bytes, 261 for the modulus and 5 for the exponent, 270 in all; a P-256 key is an
    // uncompressed point of 1 + 2 * 32 = 65 bytes.
    const std::tuple<pki::KeyKind, std::string_view, std::string, unsigned> cases[] = {
        {pki::KeyKind::RSA, ZVTASNOID::VALUE_RSA, "2048", 270},
        {pki::KeyKind::P256, ZVTASNOID::VALUE_EC_ecPublicKey, "256", 65},
        {pki::KeyKind::P521, ZVTASNOID::VALUE_EC_ecPublicKey, "512", 133}};
    for (const auto& [kind, algorithm, bits, length] : cases) {
        const auto data = ZVTASNUtility::getSpkiData(ZVTASNx509Certificate(make("/CN=a", kind)).subjectPublicKeyInfo());
        ASSERT_EQ(data.size(), 3U);
        EXPECT_EQ(data[0].id, 664);
        EXPECT_EQ(data[0].value.compare(ZVTASNCBuffer(algorithm)), 0);
        EXPECT_EQ(ZVTString(ZVTASNCBuffer(data[1].value)), bits);
        EXPECT_EQ(data[2].value.getLength(), length);
    }
}

TEST(Name, textGoesInAndOut) {
    // The texts cover a name part with two attributes, escaped punctuation, leading and trailing
    // spaces, hex pairs such as \0A, and a type without a short name, whose value is given as #
    // and the hex of its DER.
    for (const char* text : {"", "CN=a", "CN=a.example,OU=x+UID=7,O=Test,ST=B,L=C,C=DE", R"(CN=a\, b\+c\"\\\<\>\;=#)", R"(CN=\ a b\ ,O=\#x)",
                             R"(CN=a\00b\0A,C=DE)", "1.2.3.4=#04020102,CN=\xC3\xA4", "EMAIL=a@b,POSTALCODE=1,STREET=s,DC=example,DC=org"}) {
        const ZVTASNx500Name name = ZVTASNUtility::parseRFC2253Name(text);
        EXPECT_EQ(ZVTASNUtility::getRFC2253String(name), text);
        ZVTASNx500Name again;
        ZVTASNUtility::setDEREncoding(again, ZVTASNUtility::getDEREncoding(name));
        EXPECT_TRUE(again == name);
    }
    // Among these are an unknown type, a lone backslash, an unclosed quote, half a hex byte, DER
    // that stops after its tag, and a cut UTF-8 sequence.
    for (const char* bad : {"a", "=a", "CN=a,", "XX=a", "CN=a\\", "CN=\"a", "CN=#0", "CN=#04", "CN=#xy", "CN=\xC3"})
        EXPECT_THROW(ZVTASNUtility::parseRFC2253Name(bad), ZVTASNException) << bad;
}

TEST(Name, aValueIsFoundByItsWholeType) {
    const ZVTString text = R"(CN=x\,C=FR,DC=org,O=\ A "&" B,C=DE,C=IT,PC=7)";
    // A plain search for C= would stop at the escaped text inside CN or at the end of DC=. Of the
    // two real C entries the first one wins.
    EXPECT_EQ(ZVTASNUtility::parseRFC2253String(text, "C="), "DE");
    EXPECT_EQ(ZVTASNUtility::parseRFC2253String(text, "CN="), "x,C=FR");
    EXPECT_EQ(ZVTASNUtility::parseRFC2253String(text, "PC="), "7");
    EXPECT_EQ(ZVTASNUtility::parseRFC2253String(text, "OU="), "");
}

TEST(Name, equalityIsThatOfPathBuilding) {
    // Case, repeated spaces and a space at the end do not count, but the order of the parts does,
    // and a space between words cannot be dropped.
    const auto name = ZVTASNUtility::parseRFC2253Name("CN=Test  Root,C=DE");
    EXPECT_TRUE(name == ZVTASNUtility::parseRFC2253Name("cn=test root ,c=de"));
    EXPECT_FALSE(name == ZVTASNUtility::parseRFC2253Name("C=DE,CN=Test Root"));
    EXPECT_FALSE(name == ZVTASNUtility::parseRFC2253Name("CN=TestRoot,C=DE"));
}

TEST(Name, teletexIsLatin1UnlessSaidOtherwise) {
    ZVTASNDirectoryString string;
    string = ZVTASNCBuffer("M\xFCller", 6);
    string.setType(20);
    ZVTASNx500Name name;
    ZVTASNAttribute* attribute = name.add_child()->add_child();
    attribute->type = ZVTASNOID::VALUE_CommonName;
    attribute->values = ZVTASNUtility::getDEREncoding(string);
    EXPECT_EQ(ZVTASNUtility::getRFC2253String(name), "CN=M\xC3\xBCller");
    ZVTCMSGlobal::setT61asLatin1(false);
    // With the setting off the value is not interpreted but shown as its DER: tag 0x14, which is
    // type 20, then length 6 and the raw bytes.
    EXPECT_EQ(ZVTASNUtility::getRFC2253String(name), "CN=#14064DFC6C6C6572");
    // The setting is global, so it has to be put back for the tests that run afterwards.
    ZVTCMSGlobal::setT61asLatin1(true);
}

}  // namespace
