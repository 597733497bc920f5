// Published test vectors: one row for each algorithm, with the document that has it.

#include <gtest/gtest.h>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "support/bytes.h"

namespace {
using Factory = ZVTKRYAlgorithmFactory;
// Runs digests, HMACs, key derivation, ciphers, key agreement and Base64 on fixed inputs and
// compares the results with known ones, mostly as hexadecimal text. The table tests loop over
// rows, get their algorithm objects from the one constant factory and use each object several
// times, so that state left over from an earlier use shows up as a wrong result. Beside the known
// answers stand inputs that must be refused, together with the error that is expected for them.
const Factory factory;

// The digits come out in upper case, so the expected results in the tables are written that way,
// while inputs may be in lower case.
ZVTString toHex(ZVTASNCBuffer bytes) {
    return ZVTUtility::binaryToHexString(bytes);
}
ZVTKRYKey secret(int algorithm, std::string_view digits) {
    return ZVTKRYKey(ZVTKRYKey::secretKey, algorithm, ZVTKRYKey::raw, hex(digits));
}

TEST(Vectors, DigestsAndHMACs) {
    struct Row {
        const char* name;
        // Pointers to the factory's methods let one loop test each algorithm. The second one takes
        // the HMAC key.
        Made<ZVTKRYDigestAlgorithm> (Factory::*digest)() const;
        Made<ZVTKRYDigestAlgorithm> (Factory::*keyed)(ZVTASNCBuffer) const;
        const char *ofAbc, *ofJefe;  // FIPS 180, RFC 1321; "what do ya want for nothing?" of RFC 2202 and 4231
    };
    const Row rows[] = {
        {"MD5", &Factory::make_MD5_DigestAlgorithm, &Factory::make_MD5_KeyedDigestAlgorithm, "900150983CD24FB0D6963F7D28E17F72",
         "750C783E6AB0B503EAA86E310A5DB738"},
        {"SHA1", &Factory::make_SHA1_DigestAlgorithm, &Factory::make_SHA1_KeyedDigestAlgorithm, "A9993E364706816ABA3E25717850C26C9CD0D89D",
         "EFFCDF6AE5EB2FA2D27416D5F184DF9C259A7C79"},
        {"SHA256", &Factory::make_SHA256_DigestAlgorithm, &Factory::make_SHA256_KeyedDigestAlgorithm,
         "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD", "5BDCC146BF60754E6A042426089575C75A003F089D2739839DEC58B964EC3843"},
        {"SHA384", &Factory::make_SHA384_DigestAlgorithm, &Factory::make_SHA384_KeyedDigestAlgorithm,
         "CB00753F45A35E8BB5A03D699AC65007272C32AB0EDED1631A8B605A43FF5BED8086072BA1E7CC2358BAECA134C825A7",
         "AF45D2E376484031617F78D2B58A6B1B9C7EF464F5A01B47E42EC3736322445E8E2240CA5E69E2C78B3239ECFAB21649"},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.name);
        auto digest = (factory.*row.digest)();
        digest->update(text("left over"));
        // init() must drop what was fed before. Without that, the digest would cover "left
        // overabc" instead of "abc".
        digest->init();
        digest->update(text("a"));
        // An empty update must change nothing. The three updates "a", "" and "bc" together give
        // the digest of "abc".
        digest->update({});
        digest->update(text("bc"));
        EXPECT_EQ(toHex(digest->finish()), row.ofAbc);
        EXPECT_EQ(toHex(digest->process(text("abc"))), row.ofAbc) << "ready for the next value";
        auto mac = (factory.*row.keyed)(text("Jefe"));
        // The second round starts without init(), so finish() has to put the object back to the
        // state just after keying.
        for (int i = 0; i < 2; ++i) {
            mac->update(text("what do ya want for nothing?"));
            EXPECT_EQ(toHex(mac->finish()), row.ofJefe);
        }
    }
    // RFC 4231, case 6: a key longer than a block
    EXPECT_EQ(toHex(ZVTKRYUtility::hmacData_SHA256(hex(std::string(262, 'a')), text("Test Using Larger Than Block-Size Key - Hash Key First"))),
              "60E431591EE0B67F0D8A26AACBF5B77F8E0BC6213728C5140546040F0EE37F54");
    // An empty key is valid.
    EXPECT_EQ(toHex(ZVTKRYUtility::hmacData_SHA256({}, ZVTASNCBuffer())), "B613679A0814D9EC772F95D778C35FC5FF1697C493715653C6C712144292C5AD");
}

TEST(Vectors, HKDF) {  // RFC 5869, cases 1 and 3
    const ZVTBuffer ikm = hex("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b");
    // The salt comes first, then the input key. The result has the 32 bytes of one SHA-256 value.
    const ZVTBuffer prk = ZVTKRYUtility::HKDF_Extract_HMACSHA256(hex("000102030405060708090a0b0c"), ikm);
    EXPECT_EQ(toHex(prk), "077709362C2E32DF0DDC3F0DC47BBA6390B6C73BB50F9C3122EC844AD7C2B3E5");
    // 42 bytes need two HMAC blocks of 32 bytes, and 10 bytes of the second one are used. This
    // covers both the chaining of blocks and the cut at the end.
    const ZVTBuffer okm = ZVTKRYUtility::HKDF_Expand_HMACSHA256(prk, hex("f0f1f2f3f4f5f6f7f8f9"), 42);
    EXPECT_EQ(toHex(okm), "3CB25F25FAACD57A90434F64D0362F2A2D2D0A90CF1A5A4C5DB02D56ECC4C5BF34007208D5B887185865");
    // Derived keys are secret, so the buffer has to carry the mark for sensitive data.
    EXPECT_TRUE(okm.isSensitiveData());
    // An absent salt counts as 32 zero bytes. HMAC pads a short key with zeros, so an empty key
    // gives the same result.
    EXPECT_EQ(toHex(ZVTKRYUtility::HKDF_Extract_HMACSHA256({}, ikm)), "19EF24A32C717B167F33A91D6F648BDF96596776AFDB6377AC434C1C293CCB04");
    // HKDF numbers its blocks with one byte from 1 to 255, which limits the output to 255 * 32 =
    // 8160 bytes. One byte more must be refused instead of letting the counter wrap.
    EXPECT_EQ(errorOf([&] { return ZVTKRYUtility::HKDF_Expand_HMACSHA256(prk, {}, 255 * 32 + 1); }), ZVTError::badArgument);
}

TEST(Vectors, StreamAndCBCCiphers) {
    struct Row {
        int algorithm;
        // All four are hexadecimal. The iv is empty for RC4, which has none, and the plaintexts of
        // the block ciphers fill whole blocks because the expected results contain no padding.
        const char *key, *iv, *plain, *cipher;
    };
    constexpr Row rows[] = {
        // SP 800-38A, F.2.1 and F.2.5
        {ZVTKRYKey::AES, "2b7e151628aed2a6abf7158809cf4f3c", "000102030405060708090a0b0c0d0e0f",
         "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51", "7649ABAC8119B246CEE98E9B12E9197D5086CB9B507219EE95DB113A917678B2"},
        {ZVTKRYKey::AES, "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4", "000102030405060708090a0b0c0d0e0f",
         "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51", "F58C4C04D6E5F1BA779EABFB5F7BFBD69CFC4E967EDB808D679F777BC6702C7D"},
        // SP 800-67: "The qufc"
        {ZVTKRYKey::TDEA, "0123456789abcdef23456789abcdef01456789abcdef0123", "0000000000000000", "5468652071756663", "A826FD8CE53B855F"},
        // FIPS 81
        {ZVTKRYKey::DES, "0123456789abcdef", "1234567890abcdef", "4e6f77206973207468652074696d6520666f7220616c6c20",
         "E5C7CDDE872BF27C43E934008C389C0F683788499A7C05F6"},
        // RFC 2268
        {ZVTKRYKey::RC2, "88bca90e90875a7f0f79c384627bafb2", "0000000000000000", "0000000000000000", "2269552AB0F85CA6"},
        // RFC 6229
        {ZVTKRYKey::RC4, "0102030405060708090a0b0c0d0e0f10", "", "00000000000000000000000000000000", "9AC7CC9A609D1EF7B2932899CDE41B97"},
        {ZVTKRYKey::RC4, "0102030405", "", "00000000000000000000000000000000", "B2396305F03DC027CCC3524A0A1118A8"},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.cipher);
        const ZVTKRYKey key = secret(row.algorithm, row.key);
        const ZVTBuffer plain = hex(row.plain);
        // Cuts the text at a multiple of 8 bytes, the block size of DES, TDEA and RC2: 32 bytes
        // are cut at 16, 24 at 8 and 16 at 8. A text of 8 bytes stays whole, and the second update
        // is then empty. AES needs a multiple of 16, which its 32-byte rows get.
        const unsigned half = plain.getLength() >= 16 ? 8 * (plain.getLength() / 16) : plain.getLength();
        // Encryption and decryption each have an object of their own, made from the same key and
        // iv.
        auto encrypt = factory.make_EncryptionAlgorithm(key, hex(row.iv));
        auto decrypt = factory.make_DecryptionAlgorithm(key, hex(row.iv));
        ASSERT_TRUE(encrypt && decrypt);
        // Updates continue one another, if the text is cut between two blocks. In contrast, processInPlace starts anew each time.
        if (half % 16 == 0 || row.algorithm != ZVTKRYKey::AES) {
            // The second part must be chained to the last cipher block of the first one, or for
            // RC4 go on in the key stream. If update() began again with the iv, the second half
            // would come out wrong.
            ZVTBuffer parts = encrypt->update(ZVTASNCBuffer(plain).sub(0, half));
            parts.append(encrypt->update(ZVTASNCBuffer(plain).sub(half, plain.getLength() - half)));
            EXPECT_EQ(toHex(parts), row.cipher);
        }
        // The encrypting object may already have been moved on by the updates above, and in the
        // second round both objects have been used. The results must be the same nevertheless.
        for (int i = 0; i < 2; ++i) {
            // A copy is taken because the data is overwritten, first with the ciphertext and then
            // with the plaintext again.
            ZVTBuffer data = plain;
            encrypt->processInPlace(data.span());
            EXPECT_EQ(toHex(data), row.cipher);
            decrypt->processInPlace(data.span());
            EXPECT_EQ(toHex(data), toHex(plain));
        }
    }
}

TEST(Vectors, AuthenticatedCiphers) {
    struct Row {
        const char* name;
        int algorithm, tagLength;
        // The last field holds the ciphertext with the tag directly behind it. In the CCM row, 24
        // bytes of text and a tag of 8 make 32 bytes.
        const char *key, *nonce, *aad, *plain, *sealed;
    };
    constexpr Row rows[] = {
        // The GCM specification, cases 2, 4 and 16
        {"GCM", ZVTKRYKey::AES, 16, "00000000000000000000000000000000", "000000000000000000000000", "", "00000000000000000000000000000000",
         "0388DACE60B6A392F328C2B971B2FE78AB6E47D42CEC13BDF53A67B21257BDDF"},
        {"GCM", ZVTKRYKey::AES, 16, "feffe9928665731c6d6a8f9467308308", "cafebabefacedbaddecaf888", "feedfacedeadbeeffeedfacedeadbeefabaddad2",
         "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39",
         "42831EC2217774244B7221B784D0D49CE3AA212F2C02A4E035C17E2329ACA12E21D514B25466931C7D8F6A5AAC84AA051BA30B396A0AAC973D58E091"
         "5BC94FBC3221A5DB94FAE95AE7121A47"},
        {"GCM", ZVTKRYKey::AES, 16, "feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308", "cafebabefacedbaddecaf888",
         "feedfacedeadbeeffeedfacedeadbeefabaddad2",
         "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39",
         "522DC1F099567D07F47F37A32A84427D643A8CDCBFE5C0C97598A2BD2555D1AA8CB08E48590DBB3DA7B08B1056828838C5F61E6393BA7A0ABCC9F662"
         "76FC6ECE0F4E1768CDDF8853BB2D551B"},
        // SP 800-38C, example 3
        {"CCM", ZVTKRYKey::AES, 8, "404142434445464748494a4b4c4d4e4f", "101112131415161718191a1b", "000102030405060708090a0b0c0d0e0f10111213",
         "202122232425262728292a2b2c2d2e2f3031323334353637", "E3B201A9F5B71A7A9B1CEAECCD97E70B6176AAD9A4428AA5484392FBC1B09951"},
        // RFC 8439, 2.8.2
        {"ChaCha", ZVTKRYKey::ChaCha20, 16, "808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f", "070000004041424344454647",
         "50515253c0c1c2c3c4c5c6c7",
         "4c616469657320616e642047656e746c656d656e206f662074686520636c617373206f66202739393a204966204920636f756c64206f6666657220796f75206f6e6c79206f6"
         "e652074"
         "697020666f7220746865206675747572652c2073756e73637265656e20776f756c642062652069742e",
         "D31A8D34648E60DB7B86AFBC53EF7EC2A4ADED51296E08FEA9E2B5A736EE62D63DBEA45E8CA9671282FAFB69DA92728B1A71DE0A9E060B2905D6A5B67ECD3B3692DDBD7F2D7"
         "78B8C98"
         "03AEE328091B58FAB324E4FAD675945585808B4831D7BC3FF4DEF08E4B7A9DE576D26586CEC64B61161AE10B594F09E26A7E902ECBD0600691"},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.sealed);
        const ZVTKRYKey key = secret(row.algorithm, row.key);
        const bool ccm = std::string_view(row.name) == "CCM";
        // CCM is given the tag length, as it also enters the computation. The makers for GCM and
        // ChaCha20 take none, so the 16 in those rows must match the length that they use.
        auto sealer = ccm                               ? factory.make_AESCCM_EncryptionAlgorithm(key, row.tagLength)
                      : row.algorithm == ZVTKRYKey::AES ? factory.make_AESGCM_EncryptionAlgorithm(key)
                                                        : factory.make_CHACHA20POLY1305_EncryptionAlgorithm(key);
        auto opener = ccm                               ? factory.make_AESCCM_DecryptionAlgorithm(key, row.tagLength)
                      : row.algorithm == ZVTKRYKey::AES ? factory.make_AESGCM_DecryptionAlgorithm(key)
                                                        : factory.make_CHACHA20POLY1305_DecryptionAlgorithm(key);
        const ZVTBuffer nonce = hex(row.nonce), aad = hex(row.aad);
        const unsigned tag = static_cast<unsigned>(row.tagLength);
        // The same nonce is used again on purpose: equal input has to give an equal record, which
        // shows that neither object carries anything over. Outside of known-answer tests, a nonce
        // must not be repeated under one key.
        for (int round = 0; round < 2; ++round) {
            ZVTBuffer record = hex(row.plain);
            const unsigned length = record.getLength();
            // Sealing works in place, so the caller must first make room for the tag. The text of
            // 60 bytes in the GCM rows grows to 76.
            record.resize(length + tag);
            sealer->seal(nonce, record.span(), aad);
            EXPECT_EQ(toHex(record), row.sealed);
            ASSERT_TRUE(opener->open(nonce, record.span(), aad));
            // After opening, the plaintext stands at the front. The place of the tag is still part
            // of the buffer and has to be cut off before the comparison.
            record.truncate(length);
            EXPECT_EQ(record.compare(hex(row.plain)), 0);
        }
        // Any change is detected, and no plaintext remains. Afterwards the object still works.
        for (unsigned at : {0u, hex(row.sealed).getLength() - 1}) {
            ZVTBuffer forged = hex(row.sealed);
            // Flips one bit, first at the start of the ciphertext and then in the last byte of the
            // tag.
            forged.assignAt(at, forged[at] ^ 1);
            EXPECT_FALSE(opener->open(nonce, forged.span(), aad));
            // The whole buffer must be zero, the place of the tag included. Each byte takes two
            // digits, hence the factor 2.
            EXPECT_EQ(forged.compare(hex(std::string(forged.getLength() * 2, '0'))), 0);
        }
        // Here the record is intact and the additional data is wrong. Where open() returns false,
        // process() throws.
        EXPECT_EQ(errorOf([&] { return opener->process(nonce, hex(row.sealed), text("other")); }), ZVTError::badPadding);
        // A single byte is shorter than any tag in the table. It must give the same error as a
        // wrong tag, and the length of the text must not be computed as a negative number.
        EXPECT_EQ(errorOf([&] { return opener->process(nonce, hex("00"), aad); }), ZVTError::badPadding);
        EXPECT_EQ(opener->process(nonce, hex(row.sealed), aad).compare(hex(row.plain)), 0);
        // Records may be empty.
        EXPECT_EQ(opener->process(nonce, sealer->process(nonce, {}, aad), aad).getLength(), 0u);
        // Without plaintext the record consists of the tag alone, so the change of byte 0 hits the
        // tag. An empty text must still be authenticated.
        ZVTBuffer empty = sealer->process(nonce, {}, aad);
        empty.assignAt(0, empty[0] ^ 1);
        EXPECT_FALSE(opener->open(nonce, empty.span(), aad));
    }
}

TEST(Vectors, X25519) {  // RFC 7748, 6.1
    ZVTASNPrivateKeyInfo own;
    own.version = 0;
    // The key is described as an EC key with x25519 as its named curve. The parameters are a
    // DER-encoded object identifier.
    own.privateKeyAlgorithm =
        ZVTASNAlgorithmID(ZVTASNOID::VALUE_EC_ecPublicKey, ZVTASNUtility::getDEREncoding(ZVTASNObjectID(ZVTASNOID::VALUE_EC_NamedCurve_x25519)));
    // The private key is an OCTET STRING of its own inside the field, so the 32 bytes are encoded
    // once more. The public key below goes in as it is.
    own.privateKey = ZVTASNUtility::getDEREncoding(ZVTASNOctetString(hex("5dafade0eaed6963904de9d7bc9a6208e7f665b912b9747ce6c2049c571ebee6")));
    ZVTASNSubjectPublicKeyInfo peer;
    // Both sides must name the same curve for the agreement to work.
    peer.algorithm = own.privateKeyAlgorithm;
    peer.subjectPublicKey = hex("8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a");
    // Takes the own private key first and the peer's public key second.
    const ZVTKRYKey shared = ZVTKRYUtility::generatePublicKeySharedSecret(ZVTKRYKey(own), ZVTKRYKey(peer));
    EXPECT_EQ(toHex(shared.getKeyBlob()), "4A5D9D5BA4CE2DE1728E3BF480350F25E07E21C947D19E3376F09B3C1E161742");
}

TEST(Vectors, SelfTest) {
    // Passes the factory used by the tests above, so the self-test judges the same algorithms.
    EXPECT_TRUE(ZVTKRYUtility::selftestKRY(factory));
}

TEST(Vectors, Base64) {  // RFC 4648, and what must not pass
    struct {
        // The rows cover each possible rest of a division by three: one byte left over gives "==",
        // two give "=", and none gives no padding.
        const char *plain, *encoded;
    } constexpr rows[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}};
    for (const auto& row : rows) {
        EXPECT_EQ(ZVTString(ZVTASNCBuffer(ZVTKRYUtility::encodeData_BASE64(text(row.plain)))), row.encoded);
        EXPECT_EQ(ZVTString(ZVTASNCBuffer(ZVTKRYUtility::decodeData_BASE64(text(row.encoded)))), row.plain);
    }
    // Line breaks are skipped, both CR LF and a single LF, even at the end.
    EXPECT_EQ(ZVTString(ZVTASNCBuffer(ZVTKRYUtility::decodeData_BASE64(text("Zm9v\r\nYmFy\n")))), "foobar");
    // The cases are, in order: a lone digit, which has 6 of the 8 bits of a byte; missing padding;
    // text after the padding; a lone digit with padding; a foreign character at the end; the "-"
    // of the URL alphabet; padding at the front; and bytes outside ASCII.
    for (const char* bad : {"Z", "Zg=", "Zg==Zg==", "Z===", "Zm9v!", "Zm9v-AAA", "=Zg=", "Zm\xC3\xB6v"})
        EXPECT_EQ(errorOf([&] { return ZVTKRYUtility::decodeData_BASE64(text(bad)); }), ZVTError::cryptoFailed) << bad;
}
}  // namespace
