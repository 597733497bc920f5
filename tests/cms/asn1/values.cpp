/*
 * Checks the single value types of the ASN.1 model: integers, bit strings, object identifiers,
 * times, and the parameters of PSS and Diffie-Hellman. Most tests take a table of values, compare
 * the DER with known hex and turn it back into the value, while bad input must raise a particular
 * error code, which errorOf picks up. For object identifiers libcrypto serves as an independent
 * second opinion. Values that were never set raise noValue instead of passing for zero.
 */
#include "cms/asn1/values.h"

#include <limits>

#include <gtest/gtest.h>
#include <openssl/objects.h>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/utility.h"
#include "support/bytes.h"

namespace {

std::string written(const ZVTASNObject& object) {
    return ZVTUtility::binaryToHexString(ZVTASNUtility::getDEREncoding(object));
}

TEST(Integer, takesTheShortestForm) {
    // Integers are two's complement in as few bytes as possible. 127 fits into 7F, but 128 needs
    // 0080 because 80 alone means -128; likewise -129 needs FF7F.
    const std::pair<std::int64_t, const char*> cases[] = {{0, "020100"},
                                                          {127, "02017F"},
                                                          {128, "02020080"},
                                                          {-1, "0201FF"},
                                                          {-128, "020180"},
                                                          {-129, "0202FF7F"},
                                                          {16384, "02024000"},
                                                          {4102444800, "020500F4865700"},
                                                          {std::numeric_limits<std::int64_t>::min(), "02088000000000000000"}};
    for (const auto& [number, encoding] : cases) {
        ZVTASNInteger integer = number;
        EXPECT_EQ(written(integer), encoding);
        EXPECT_EQ(integer.getNumber(), number);
    }
    // The largest unsigned number needs a zero byte in front, nine bytes in all. It can be stored
    // and written, but getNumber returns a signed 64-bit value and refuses it.
    EXPECT_EQ(written(ZVTASNInteger(std::uint64_t{0xFFFFFFFFFFFFFFFF})), "020900FFFFFFFFFFFFFFFF");
    EXPECT_EQ(errorOf([] { (void)ZVTASNInteger(std::uint64_t{0xFFFFFFFFFFFFFFFF}).getNumber(); }), ZVTError::integerTooLarge);
    EXPECT_EQ(errorOf([] { (void)ZVTASNInteger().getNumber(); }), ZVTError::noValue);
}

TEST(Integer, keepsTheSignOfWireNumbers) {
    // The explicit length is needed because the bytes contain zeros. The two leading zeros are
    // dropped, then one is put back since 80 has its top bit set; getUnsigned leaves that one out
    // again.
    const auto number = ZVTASNInteger::fromUnsigned(ZVTASNCBuffer("\x00\x00\x80\x01", 4));
    EXPECT_EQ(written(number), "0203008001");
    EXPECT_EQ(ZVTUtility::binaryToHexString(number.getUnsigned()), "8001");
    // No bytes at all count as the number zero.
    EXPECT_EQ(written(ZVTASNInteger::fromUnsigned({})), "020100");
}

TEST(BitString, knowsHowManyBitsCount) {
    ZVTASNXKeyUsage usage;  // digitalSignature and decipherOnly
    ZVTASNUtility::setDEREncoding(usage, ZVTASNCBuffer("\x03\x03\x07\x80\x80", 5));
    // The first content byte says that 7 bits at the end are unused, so two bytes hold 16 - 7 = 9
    // bits.
    EXPECT_EQ(usage.getBits(), 9U);
    // Bit 0 is the top bit of the first byte but becomes the lowest bit of the number. The two 80
    // bytes are thus bits 0 and 8, giving 1 + 256 = 257.
    EXPECT_EQ(usage.getNumber(), 1U | 1U << 8);
    EXPECT_EQ(written(usage), "0303078080");
    // One unused bit is impossible without a byte to hold it, and the count of unused bits may not
    // exceed 7.
    for (const std::string_view bad : {"\x03\x00", "\x03\x01\x01", "\x03\x02\x08\x80"})
        EXPECT_EQ(errorOf([&] { ZVTASNUtility::setDEREncoding(usage, ZVTASNCBuffer(bad)); }), ZVTError::badDER);
}

TEST(ObjectID, dottedTextGoesBothWays) {
    // The first two numbers share one value, 40 times the first plus the second: 1.39 gives 79 or
    // 4F, and 2.999 gives 1079, written in groups of 7 bits as 88 37. The last two rows exceed 64
    // bits; they have no hex here and rely on the comparison with libcrypto.
    const std::pair<const char*, const char*> cases[] = {{"0.0", "060100"},
                                                         {"1.39", "06014F"},
                                                         {"2.0", "060150"},
                                                         {"2.47", "06017F"},
                                                         {"2.999.3", "0603883703"},
                                                         {"0.9.2342.19200300.100.1.25", "060A0992268993F22C640119"},
                                                         {"1.2.840.113549.1.1.11", "06092A864886F70D01010B"},
                                                         {"2.25.246072618671044616557060985973334240389.1", nullptr},
                                                         {"2.25.340282366920938463463374607431768211455", nullptr}};
    for (const auto& [dotted, encoding] : cases) {
        const ZVTASNObjectID id(dotted);
        EXPECT_TRUE(encoding == nullptr || written(id) == encoding) << written(id);
        EXPECT_EQ(id.display(), dotted);
        EXPECT_TRUE(id == dotted);
        char text[200];
        const ZVTBuffer der = ZVTASNUtility::getDEREncoding(id);
        // d2i_ASN1_OBJECT advances the pointer it is given, so it gets a separate variable.
        const unsigned char* at = der.getValue();
        ASN1_OBJECT* object = d2i_ASN1_OBJECT(nullptr, &at, der.getLength());
        ASSERT_NE(object, nullptr);
        // The final 1 asks for digits even where libcrypto knows a name.
        OBJ_obj2txt(text, sizeof text, object, 1);
        ASN1_OBJECT_free(object);
        EXPECT_STREQ(text, dotted);
    }
    // The first number may be at most 2, and below 2 the second at most 39. Leading zeros are
    // refused, so that an identifier has just one dotted form.
    for (const char* bad : {"", "1", "1.", ".1", "1..2", "3.1", "1.40", "1.2.x", "1.2.-3", "1.02", "1 2"})
        EXPECT_EQ(errorOf([&] { ZVTASNObjectID id(bad); }), ZVTError::badDottedText) << bad;
    ZVTASNObjectID id;
    // These are an identifier without content, a number whose last byte announces another one, and
    // a number padded with a leading 80. The first needs its length spelled out because it ends in
    // a zero byte.
    for (const std::string_view bad : {std::string_view("\x06\x00", 2), std::string_view("\x06\x01\x80"), std::string_view("\x06\x03\x2A\x80\x01")})
        EXPECT_EQ(errorOf([&] { ZVTASNUtility::setDEREncoding(id, ZVTASNCBuffer(bad)); }), ZVTError::badDER);
}

// Compares the constants with libcrypto's names for the same numbers.
TEST(ObjectID, constantsAreWhatTheirNamesSay) {
    using namespace ZVTASNOID;
    // A wrong digit in a constant would lead to another name or to none, so the names reveal it. A
    // new constant that libcrypto knows can be checked by adding a row.
    const std::pair<std::string_view, int> cases[] = {
        {VALUE_RSA, NID_rsaEncryption},
        {VALUE_RSASSAPSSSignature, NID_rsassaPss},
        {VALUE_MGF1, NID_mgf1},
        {VALUE_DSA, NID_dsa},
        {VALUE_DSA_NEW, NID_dsa_2},
        {VALUE_DiffieHellman, NID_dhKeyAgreement},
        {VALUE_EC_ecPublicKey, NID_X9_62_id_ecPublicKey},
        {VALUE_EC_NamedCurve_secp256r1, NID_X9_62_prime256v1},
        {VALUE_EC_NamedCurve_secp384r1, NID_secp384r1},
        {VALUE_EC_NamedCurve_secp521r1, NID_secp521r1},
        {VALUE_EC_NamedCurve_x25519, NID_X25519},
        {VALUE_EC_NamedCurve_x448, NID_X448},
        {VALUE_MD5WithRSASignature, NID_md5WithRSAEncryption},
        {VALUE_SHA1WithRSASignature, NID_sha1WithRSAEncryption},
        {VALUE_SHA224WithRSASignature, NID_sha224WithRSAEncryption},
        {VALUE_SHA256WithRSASignature, NID_sha256WithRSAEncryption},
        {VALUE_SHA384WithRSASignature, NID_sha384WithRSAEncryption},
        {VALUE_SHA512WithRSASignature, NID_sha512WithRSAEncryption},
        {VALUE_SHA3_256WithRSASignature, NID_RSA_SHA3_256},
        {VALUE_SHA3_384WithRSASignature, NID_RSA_SHA3_384},
        {VALUE_SHA3_512WithRSASignature, NID_RSA_SHA3_512},
        {VALUE_OIW_SHA1WithRSASignature, NID_sha1WithRSA},
        {VALUE_SHA1WithDSASignature, NID_dsaWithSHA1},
        {VALUE_SHA224WithDSASignature, NID_dsa_with_SHA224},
        {VALUE_SHA256WithDSASignature, NID_dsa_with_SHA256},
        {VALUE_SHA384WithDSASignature, NID_dsa_with_SHA384},
        {VALUE_SHA512WithDSASignature, NID_dsa_with_SHA512},
        {VALUE_SHA3_224WithDSASignature, NID_dsa_with_SHA3_224},
        {VALUE_SHA3_256WithDSASignature, NID_dsa_with_SHA3_256},
        {VALUE_SHA3_384WithDSASignature, NID_dsa_with_SHA3_384},
        {VALUE_SHA3_512WithDSASignature, NID_dsa_with_SHA3_512},
        {VALUE_OIW_SHA1WithDSASignature, NID_dsaWithSHA1_2},
        {VALUE_EC_ecdsa_with_SHA1, NID_ecdsa_with_SHA1},
        {VALUE_EC_ecdsa_with_SHA224, NID_ecdsa_with_SHA224},
        {VALUE_EC_ecdsa_with_SHA256, NID_ecdsa_with_SHA256},
        {VALUE_EC_ecdsa_with_SHA384, NID_ecdsa_with_SHA384},
        {VALUE_EC_ecdsa_with_SHA512, NID_ecdsa_with_SHA512},
        {VALUE_EC_ecdsa_with_SHA3_256, NID_ecdsa_with_SHA3_256},
        {VALUE_EC_ecdsa_with_SHA3_384, NID_ecdsa_with_SHA3_384},
        {VALUE_EC_ecdsa_with_SHA3_512, NID_ecdsa_with_SHA3_512},
        {VALUE_SHA1DigestAlgorithm, NID_sha1},
        {VALUE_SHA256DigestAlgorithm, NID_sha256},
        {VALUE_SHA384DigestAlgorithm, NID_sha384},
        {VALUE_SHA512DigestAlgorithm, NID_sha512},
        {VALUE_CommonName, NID_commonName},
        {VALUE_EmailAddress, NID_pkcs9_emailAddress},
        {VALUE_KeyUsage, NID_key_usage},
        {VALUE_SubjectAlternativeName, NID_subject_alt_name},
        {VALUE_BasicConstraints, NID_basic_constraints},
        {VALUE_CRLDistributionPoints, NID_crl_distribution_points},
        {VALUE_CertificatePolicies, NID_certificate_policies},
        {VALUE_AuthorityInfoAccess, NID_info_access},
        {VALUE_PKIX_AD_OCSP, NID_ad_OCSP},
        {VALUE_TLSFeature, NID_tlsfeature},
        {VALUE_on_dnsSRV, NID_SRVName},
        {VALUE_ExtendedKeyUsage, NID_ext_key_usage},
        {VALUE_ExtendedKeyUsage_anyExtendedKeyUsage, NID_anyExtendedKeyUsage},
        {VALUE_ExtendedKeyUsage_serverAuth, NID_server_auth},
        {VALUE_ExtendedKeyUsage_clientAuth, NID_client_auth},
        {VALUE_ExtendedKeyUsage_codeSigning, NID_code_sign},
        {VALUE_ExtendedKeyUsage_emailProtection, NID_email_protect},
        {VALUE_ExtendedKeyUsage_timeStamping, NID_time_stamp},
        {VALUE_ExtendedKeyUsage_ocspSigning, NID_OCSP_sign},
    };
    // OBJ_nid2ln gives the long name, so display_name has to answer commonName and not CN.
    for (const auto& [constant, number] : cases)
        EXPECT_EQ(ZVTASNObjectID(constant).display_name(), OBJ_nid2ln(number)) << constant;
    // Without a known name, display_name falls back to the identifier's own text.
    EXPECT_EQ(ZVTASNObjectID(VALUE_ZVT_DSAParms).display_name(), VALUE_ZVT_DSAParms);
}

TEST(Time, yearsOfTwoAndFourDigits) {
    // Fills just one of the two alternatives and returns the time as text in UTC. An error may
    // arise while setting or while converting; both happen inside the lambda, so errorOf sees
    // either.
    const auto seconds = [](std::string_view text, bool utc) {
        ZVTASNTime time;
        if (utc)
            time.utcTime = ZVTASNCBuffer(text);
        else
            time.generalTime = ZVTASNCBuffer(text);
        return time.getTime().get_value();
    };
    // Two-digit years from 50 on belong to the 1900s and those below to the 2000s, so 31 is 2031
    // and 50 is 1950. Years from 2050 on need the four-digit form.
    EXPECT_EQ(seconds("310504120000Z", true), "2031-05-04 12:00:00 UTC");
    EXPECT_EQ(seconds("500101000000Z", true), "1950-01-01 00:00:00 UTC");
    // Half past midnight at one hour ahead of UTC is 23:30 on the day before, so the date changes
    // too.
    EXPECT_EQ(seconds("310504003000+0100", true), "2031-05-03 23:30:00 UTC");
    EXPECT_EQ(seconds("20500101000000Z", false), "2050-01-01 00:00:00 UTC");
    EXPECT_EQ(seconds("99991231235959Z", false), "9999-12-31 23:59:59 UTC");
    for (const char* bad : {"", "310532120000Z", "nonsense"})
        EXPECT_EQ(errorOf([&] { seconds(bad, true); }), ZVTError::badDER) << bad;
    EXPECT_EQ(errorOf([] { (void)ZVTASNTime().getTime(); }), ZVTError::noValue);
}

TEST(Time, countsBeyond2038AndStaysInItsRange) {
    ZVTVariantTime time = ZVTVariantTime::fromSeconds(0);
    // 30000 days are 2592000000 seconds, more than a signed 32-bit count can hold.
    time.add_days(30000);
    EXPECT_EQ(time.get_numvalue(), "20520220000000");
    EXPECT_DOUBLE_EQ(time.getDays(), 30000);
    EXPECT_GT(ZVTVariantTime::compare(time, ZVTVariantTime::now()), 0);
    // A default-constructed time lies before even this one, which is about 1965 years before 1970.
    EXPECT_LT(ZVTVariantTime::compare(ZVTVariantTime(), ZVTVariantTime::fromSeconds(-62000000000)), 0);
    // Adding stops at the end of the range instead of overflowing: upwards at the last second of
    // 9999, downwards at the value of a default-constructed time.
    time.add_seconds(std::numeric_limits<std::int64_t>::max());
    EXPECT_EQ(time.get_numvalue(), "99991231235959");
    time.add_seconds(std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(ZVTVariantTime::compare(time, ZVTVariantTime()), 0);
    EXPECT_EQ(ZVTVariantTime::fromSeconds(-1).get_value(), "1969-12-31 23:59:59 UTC");
}

TEST(PSS, parametersHaveTheirDefaults) {
    ZVTString hash, mask;
    int salt = 0;
    // An empty sequence means that every parameter has its default: SHA-1 as hash, SHA-1 for the
    // mask, and 20 bytes of salt. Writing these values therefore yields the empty sequence again.
    ZVTASNUtility::decodePSSParams(ZVTASNCBuffer("\x30\x00", 2), hash, mask, salt);
    EXPECT_EQ(hash + mask + std::to_string(salt), "SHA1SHA120");
    EXPECT_EQ(written(ZVTASNRSASSAPssParms(ZVTASNOID::VALUE_SHA1DigestAlgorithm, 20)), "3000");

    const ZVTASNRSASSAPssParms parameters(ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32);
    // A0 holds the hash, A1 the mask function with a hash of its own, and A2 the salt length 0x20,
    // which is 32. The constructor takes one hash and uses it for both.
    EXPECT_EQ(written(parameters), "3034A00F300D06096086480165030402010500A11C301A06092A864886F70D010108300D06096086480165030402010500A203020120");
    ZVTASNUtility::decodePSSParams(ZVTASNUtility::getDEREncoding(parameters), hash, mask, salt);
    EXPECT_EQ(hash + mask + std::to_string(salt), "SHA256SHA25632");
}

TEST(DHParms, dropsTheThirdNumber) {
    ZVTASNDHParms parameters;
    // The input holds 23, 5 and 8. The third number is accepted but not kept, so the content
    // shrinks from 9 bytes to 6 and the written form differs from what was read.
    ZVTASNUtility::setDEREncoding(parameters, ZVTASNCBuffer("\x30\x09\x02\x01\x17\x02\x01\x05\x02\x01\x08", 11));
    EXPECT_EQ(written(parameters), "3006020117020105");
}

}  // namespace
