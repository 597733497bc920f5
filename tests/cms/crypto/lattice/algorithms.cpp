/*
 * Holds ML-KEM, ML-DSA and the hash stream beneath them to known answers and to damaged input.
 * Known-answer rows start from a fixed seed; long results are compared by their SHA-256 hash,
 * short secrets directly. Keys pass through their encodings on the way, so a fault in encoding or
 * decoding shows up as well. Refusals surface as error codes from the factory-made algorithm, but
 * as false or an empty optional from the mldsa functions.
 */
#include <gtest/gtest.h>

#include "answers.h"
#include "cms/crypto/lattice/mldsaparts.h"
#include "cms/crypto/lattice/mlkem.h"
#include "cms/crypto/utility.h"
#include "support/bytes.h"

namespace {
using ZVTKRYUtility::digestData_SHA256;

ZVTBuffer withBitChanged(ZVTBuffer bytes, unsigned index) {
    bytes.assignAt(index, bytes[index] ^ 1);
    return bytes;
}
ZVTBuffer resized(ZVTBuffer bytes, int by) {
    // Signed arithmetic lets by be negative: 1568 and -1 give 1567. Going below zero would wrap to
    // a huge unsigned length.
    bytes.resize(static_cast<unsigned>(static_cast<int>(bytes.getLength()) + by));
    return bytes;
}

TEST(Keccak, AStreamGoesOnBeyondItsFirstLength) {
    const ZVTBuffer whole = lattice::shake128({text("seed")}, 300);
    lattice::Stream stream(lattice::shake128, {text("se"), text("ed")}, 8);
    // 300 is a multiple of 3, so at + 2 stays inside the buffer. The third squeeze takes bytes 6
    // to 8 and so crosses the stream's first length of 8.
    for (unsigned at = 0; at < whole.getLength(); at += 3)
        ASSERT_EQ(stream.squeeze(3), unsigned{whole[at]} | unsigned{whole[at + 1]} << 8 | unsigned{whole[at + 2]} << 16);
}

TEST(MLKEM, MeetsTheKnownAnswers) {
    for (const auto& answer : answers::encapsulations) {
        const mlkem::PrivateKey key(hex(answer.seed));
        EXPECT_EQ(digestData_SHA256(key.publicKey().encoding()), hex(answer.publicKeyHash));
        const mlkem::Encapsulation made = mlkem::PublicKey::decode(key.publicKey().encoding()).value().encapsulate(hex(answer.random));
        EXPECT_EQ(digestData_SHA256(made.ciphertext), hex(answer.ciphertextHash));
        EXPECT_EQ(made.sharedSecret, hex(answer.secret));
        EXPECT_EQ(key.decapsulate(made.ciphertext).value(), hex(answer.secret));
        // ML-KEM rejects implicitly: a damaged ciphertext of the right length still yields a
        // secret, just not the sender's.
        EXPECT_EQ(key.decapsulate(withBitChanged(made.ciphertext, 0)).value(), hex(answer.rejection));
        EXPECT_FALSE(key.decapsulate(withBitChanged(made.ciphertext, mlkem::ciphertextLength - 1)).value() == made.sharedSecret);
    }
}

TEST(MLKEM, RefusesWrongLengthsAndCoefficientsFromQOn) {
    const auto make = [] { return ZVTKRYAlgorithmFactory().make_Kyber_KEMAlgorithm(ZVTASNKyberParms(1024)); };
    const auto client = make(), server = make();
    const ZVTBuffer key = client->getPublicKey().getKeyBlob();
    const auto encapsulate = [&](const ZVTBuffer& bytes) {
        return server->encapsulate({ZVTKRYKey::publicKey, ZVTKRYKey::KEM, ZVTKRYKey::rawKEM, bytes});
    };
    // Coefficients take 12 bits each, so the last one shares byte 1534 with its neighbour, whose
    // four bits are kept. 3329 is 0xD01: the 1 goes to the upper half of byte 1534 and 0xD0 to
    // byte 1535.
    const auto withLastCoefficient = [&](unsigned value) {
        ZVTBuffer changed = key;
        changed.assignAt(1534, static_cast<unsigned char>((key[1534] & 0x0F) | value << 4));
        changed.assignAt(1535, static_cast<unsigned char>(value >> 4));
        return changed;
    };
    EXPECT_EQ(errorOf([&] { return encapsulate(withLastCoefficient(3328)); }), 0);
    for (const ZVTBuffer& bad : {withLastCoefficient(3329), resized(key, -1), resized(key, 1), ZVTBuffer()})
        EXPECT_EQ(errorOf([&] { return encapsulate(bad); }), ZVTError::badPeerKey);

    // This has to be the server's last encapsulation, or the secrets compared below would belong
    // to different ciphertexts.
    const ZVTBuffer ciphertext = encapsulate(key);
    // A refused length does not use up the key, since the same client still decapsulates
    // afterwards.
    for (const int by : {-1, 1})
        EXPECT_EQ(errorOf([&] { client->decapsulate(resized(ciphertext, by)); }), ZVTError::badPeerKey);
    client->decapsulate(ciphertext);
    EXPECT_EQ(client->getSharedSecret().getKeyBlob().getLength(), 32U);
    EXPECT_EQ(client->getSharedSecret().getKeyBlob(), server->getSharedSecret().getKeyBlob());
    EXPECT_EQ(errorOf([&] { client->decapsulate(ciphertext); }), ZVTError::badKey) << "a key decapsulates only once";
}

TEST(MLDSA, MeetsTheKnownAnswers) {
    for (const auto& answer : answers::signatures) {
        const mldsa::Parameters& set = mldsa::parameterSets[answer.set];
        SCOPED_TRACE(set.name);
        const mldsa::PrivateKey key = mldsa::PrivateKey::fromSeed(set, hex(answer.seed)).value();
        EXPECT_EQ(digestData_SHA256(key.publicKey().encoding()), hex(answer.publicKeyHash));
        const ZVTBuffer message = hex(answer.message);
        // The randomness must be the same bytes on each run, or the signature would miss its
        // recorded hash.
        const ZVTBuffer signature = mldsa::PrivateKey::decode(set, key.encode()).value().sign(message, lattice::secretBytes(mldsa::randomLength));
        EXPECT_EQ(digestData_SHA256(signature), hex(answer.signatureHash));

        const mldsa::PublicKey publicKey = mldsa::PublicKey::decode(set, key.publicKey().encoding()).value();
        EXPECT_TRUE(publicKey.verify(message, signature));
        EXPECT_FALSE(publicKey.verify(withBitChanged(message, 0), signature));
        for (const ZVTBuffer& bad : {withBitChanged(signature, 0), withBitChanged(signature, 1000), resized(signature, -1), resized(signature, 1)})
            EXPECT_FALSE(publicKey.verify(message, bad));
        EXPECT_FALSE(mldsa::PublicKey::decode(set, resized(publicKey.encoding(), 1)));
    }
}

TEST(MLDSA, HintsHaveOneEncoding) {
    const mldsa::Parameters& set = mldsa::parameterSets[0];
    // Builds the hint at the signature's tail: omega bytes of places, then k running counts of the
    // places used. With 050903 and 02020303, polynomial 0 has places 5 and 9, polynomial 2 has
    // place 3, and the others have none. Places must rise only within one polynomial, so 3 may
    // follow 9.
    const auto decodes = [&](const char* places, const char* ends) {
        ZVTBuffer bytes = lattice::secretBytes(set.signatureLength - set.omega - set.k);
        bytes.append(hex(places));
        bytes.resize(set.signatureLength - set.k);
        bytes.append(hex(ends));
        return mldsa::sigDecode(set, bytes).has_value();
    };
    EXPECT_TRUE(decodes("050903", "02020303"));
    EXPECT_FALSE(decodes("090503", "02020303")) << "out of order";
    EXPECT_FALSE(decodes("050503", "02020303")) << "a place twice";
    EXPECT_FALSE(decodes("050903", "02010303")) << "an end that goes back";
    EXPECT_FALSE(decodes("05090301", "02020303")) << "something in the unused room";
    EXPECT_FALSE(decodes("050903", "020203FF")) << "an end beyond the room";
}

// The library multiplies by a reciprocal instead of dividing. That could be wrong at the borders, which random signatures hardly ever reach.
TEST(MLDSA, RoundsAtTheBordersAsTheDefinitionDoes) {
    constexpr int q = mldsa::Zq::q;
    for (const mldsa::Parameters& set : mldsa::parameterSets) {
        const int gamma2 = static_cast<int>(set.gamma2);
        for (int border = 0; border < q; border += gamma2) {
            mldsa::Vector r(1);
            // Takes the border and both its neighbours. Adding q first keeps the value from going
            // negative: border 0 gives q - 1, 0 and 1.
            for (unsigned i = 0; i < 3; ++i)
                r[0][i] = static_cast<unsigned>(border + q - 1 + static_cast<int>(i)) % q;
            const mldsa::Vector high = highBits(set, r), low = lowBits(set, r);
            for (unsigned i = 0; i < 3; ++i) {
                // A rest of exactly gamma2 stays positive. With gamma2 = 95232, x = 95232 gives
                // high 0 and low 95232, but 95233 gives high 1 and low -95231, stored as q -
                // 95231.
                const int x = static_cast<int>(r[0][i]), rest = x % (2 * gamma2), r0 = rest > gamma2 ? rest - 2 * gamma2 : rest;
                // The topmost multiple counts as 0 and low drops by one to make up for it: x = q -
                // 1 gives high 0 and low -1.
                const bool wraps = x - r0 == q - 1;
                EXPECT_EQ(static_cast<int>(high[0][i]), wraps ? 0 : (x - r0) / (2 * gamma2)) << x;
                EXPECT_EQ(static_cast<int>(low[0][i]), (r0 - wraps + q) % q) << x;
            }
        }
    }
    for (const auto& [value, isSmall] : {std::pair{99, true}, {100, false}, {q - 99, true}, {q - 100, false}}) {
        mldsa::Vector v(2);
        // The last coefficient of the last polynomial is used, so a check that stops early would
        // miss it. Large values count as negative: q - 99 is -99.
        v[1][255] = static_cast<unsigned>(value);
        EXPECT_EQ(mldsa::isNormBelow(v, 100), isSmall) << value;
    }
}
}  // namespace
