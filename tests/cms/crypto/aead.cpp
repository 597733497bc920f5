// The authenticated ciphers use different paths for short and long texts, and for records up to TLS 1.2. All give the same result as the EVP calls.

#include <gtest/gtest.h>
#include <openssl/err.h>

#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

namespace {

constexpr unsigned fullTag = 16;

// Without the last term, the bytes would repeat after 256. With seed 1, byte 0 is 1 and byte 256
// is 2, so blocks that were mixed up show in the result.
ZVTBuffer patterned(unsigned length, unsigned seed) {
    ZVTBuffer bytes;
    for (unsigned i = 0; i < length; ++i)
        bytes.append(static_cast<unsigned char>(seed + i * 7 + i / 251));
    return bytes;
}

// Takes the text by value and encrypts it in place, with room for the tag behind it. This is the
// reference for all comparisons, so it uses a new context each time.
ZVTBuffer sealedByEVP(const EVP_CIPHER* cipher, const ZVTBuffer& key, const ZVTBuffer& nonce, const ZVTBuffer& aad, ZVTBuffer text) {
    const int length = cryptoLength(text.getLength());
    text.resize(text.getLength() + fullTag);
    unsigned char* const bytes = text.getValue();
    const ZVTHandle<EVP_CIPHER_CTX> owned(EVP_CIPHER_CTX_new());
    EVP_CIPHER_CTX* const context = owned.get();
    const bool isCCM = EVP_CIPHER_get_mode(cipher) == EVP_CIPH_CCM_MODE;
    int written = 0;
    // The order matters: the length of the nonce comes before the key and the nonce. CCM also
    // needs the length of the tag before the key, and the length of the text before the additional
    // data, which the other ciphers do not ask for.
    EXPECT_TRUE(EVP_EncryptInit_ex2(context, cipher, nullptr, nullptr, nullptr) &&
                EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_IVLEN, cryptoLength(nonce.getLength()), nullptr) &&
                (!isCCM || EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, fullTag, nullptr)) &&
                EVP_EncryptInit_ex2(context, nullptr, key.getValue(), nonce.getValue(), nullptr) &&
                (!isCCM || EVP_EncryptUpdate(context, nullptr, &written, nullptr, length)) &&
                EVP_EncryptUpdate(context, nullptr, &written, aad.getValue(), cryptoLength(aad.getLength())) &&
                EVP_EncryptUpdate(context, bytes, &written, bytes, length) && EVP_EncryptFinal_ex(context, bytes + length, &written) &&
                EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, fullTag, bytes + length));
    return text;
}

// One sealer and one opener serve all rounds, so whatever a record leaves behind in them would
// spoil a later one.
void compareWithEVP(const EVP_CIPHER* cipher, const ZVTBuffer& key, ZVTKRYAEADEncryptionAlgorithm& sealer, ZVTKRYAEADDecryptionAlgorithm& opener) {
    // Long and short texts alternate, so that the objects have to change their path in both
    // directions.
    for (const unsigned length : {0U, 1U, 64U, 16384U, 193U, 2048U, 2049U, 250U}) {
        const ZVTBuffer text = patterned(length, 1), nonce = patterned(12, length);
        // Adds the length of the text to 11 bytes, which gives the 13 bytes that TLS 1.2
        // authenticates. The other 13 bytes, patterned(13, 4), end in 0x5158 or 20824, which is
        // none of the lengths, so a shortcut for records must not rely on the size alone.
        ZVTBuffer recordHeader = patterned(11, length + 2);
        recordHeader.append(static_cast<unsigned char>(length >> 8));
        recordHeader.append(static_cast<unsigned char>(length));
        for (const ZVTBuffer& aad : {recordHeader, patterned(5, 3), patterned(13, 4)}) {
            SCOPED_TRACE(testing::Message() << EVP_CIPHER_get0_name(cipher) << ", " << length << " bytes behind " << aad.getLength());
            const ZVTBuffer expected = sealedByEVP(cipher, key, nonce, aad, text);
            // The first part of the text may lie outside the record. For 250 bytes, that is 0, 125
            // or all 250. The record holds zeros there, so a sealer that reads the wrong place
            // gives another result.
            for (const unsigned elsewhere : {0U, length / 2, length}) {
                ZVTBuffer record = text;
                record.resize(length + fullTag);
                std::ranges::fill(record.span().first(elsewhere), 0);
                sealer.seal(nonce, record.span(), aad, ZVTASNCBuffer(text).sub(0, elsewhere));
                EXPECT_TRUE(record == expected) << elsewhere;
            }
            // Changes one bit in the first byte and one in the last byte of the tag. For an empty
            // text both are in the tag, at 0 and 15.
            for (const unsigned at : {0U, length + fullTag - 1}) {
                ZVTBuffer forged = expected;
                forged.assignAt(at, forged[at] ^ 1);
                // Empties the queue first, so that an entry found afterwards can only come from
                // open.
                ERR_clear_error();
                EXPECT_FALSE(opener.open(nonce, forged.span(), aad));
                EXPECT_EQ(ERR_peek_error(), 0U);  // the application may use libcrypto's error queue too
            }
            EXPECT_TRUE(opener.process(nonce, expected, aad) == text);
            for (const unsigned elsewhere : {length / 2, length}) {
                // The target starts with another pattern, so bytes that nobody has written are
                // noticed.
                ZVTBuffer record = expected, opened = patterned(length, 9);
                // The head may have another size than was asked for. The rest of the text is
                // therefore taken from the record from head.size() on.
                const std::span<unsigned char> head = opener.placeHead(opened.span(), elsewhere, length);
                EXPECT_TRUE(opener.open(nonce, record.span(), aad, head));
                std::copy(record.getValue() + head.size(), record.getValue() + length, opened.getValue() + head.size());
                EXPECT_TRUE(opened == text) << elsewhere;
            }
        }
    }
}

TEST(AuthenticatedCiphers, everyWayGivesTheSameRecord) {
    const ZVTKRYAlgorithmFactory factory;
    const ZVTBuffer bytes = patterned(32, 5);
    const ZVTKRYKey aes(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, bytes);
    const ZVTKRYKey chacha(ZVTKRYKey::secretKey, ZVTKRYKey::ChaCha20, ZVTKRYKey::raw, bytes);
    // The algorithms are temporaries, which live until the call has returned.
    compareWithEVP(EVP_aes_256_gcm(), bytes, *factory.make_AESGCM_EncryptionAlgorithm(aes), *factory.make_AESGCM_DecryptionAlgorithm(aes));
    compareWithEVP(EVP_aes_256_ccm(), bytes, *factory.make_AESCCM_EncryptionAlgorithm(aes, fullTag),
                   *factory.make_AESCCM_DecryptionAlgorithm(aes, fullTag));
    compareWithEVP(EVP_chacha20_poly1305(), bytes, *factory.make_CHACHA20POLY1305_EncryptionAlgorithm(chacha),
                   *factory.make_CHACHA20POLY1305_DecryptionAlgorithm(chacha));
}

// For short records, the provider keeps the fixed part of the nonce. A long record overwrites it, and the next record may have another fixed part.
// Each record must still be sealed with its own nonce.
TEST(AuthenticatedCiphers, recordsOfMixedLengthsKeepTheirNonces) {
    const ZVTKRYAlgorithmFactory factory;
    const ZVTBuffer bytes = patterned(32, 5);
    const ZVTKRYKey key(ZVTKRYKey::secretKey, ZVTKRYKey::ChaCha20, ZVTKRYKey::raw, bytes);
    const auto sealer = factory.make_CHACHA20POLY1305_EncryptionAlgorithm(key);
    const auto opener = factory.make_CHACHA20POLY1305_DecryptionAlgorithm(key);
    // The fixed part changes from 1 to 2 and back, once between two short records and once after a
    // longer one.
    constexpr struct {
        unsigned length, fixedPart;
    } records[] = {{64, 1}, {64, 1}, {0, 1}, {1024, 1}, {4096, 1}, {64, 1}, {64, 2}, {300, 2}, {64, 1}};
    unsigned char sequence = 0;
    for (const auto& [length, fixedPart] : records) {
        // Built like the data of a TLS 1.2 record: eight bytes of sequence number, the type, the
        // version and the length. A length of 300 becomes 1 and 44.
        const unsigned char header[] = {
            0, 0, 0, 0, 0, 0, 0, ++sequence, 23, 3, 3, static_cast<unsigned char>(length >> 8), static_cast<unsigned char>(length)};
        const ZVTBuffer aad(sizeof header, header), text = patterned(length, sequence);
        ZVTBuffer nonce = patterned(12, fixedPart);
        // As in TLS, the sequence number goes into the end of the nonce, so records with the same
        // fixed part still differ. The nine records fit into one byte.
        nonce.span().back() ^= sequence;
        const ZVTBuffer expected = sealedByEVP(EVP_chacha20_poly1305(), bytes, nonce, aad, text);
        EXPECT_TRUE(sealer->process(nonce, text, aad) == expected) << +sequence;
        EXPECT_TRUE(opener->process(nonce, expected, aad) == text) << +sequence;
    }
}

}  // namespace
