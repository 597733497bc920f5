/*
 * Takes keys through their whole life: they are generated, encoded, restored, shared between
 * threads, used and erased. Most tests do the work twice, from both ends or through both forms of
 * a key, and compare the results. errorOf turns a refusal into its error code, with 0 for success,
 * so the tests also fix which side an error blames. Ciphers, compression and the encryption of
 * secrets in memory follow at the end.
 */
#include <gtest/gtest.h>

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <atomic>
#include <thread>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/memoryprobe.h"
#include "cms/crypto/utility.h"
#include "cms/store/datastore.h"
#include "support/bytes.h"
#include "support/pki.h"

namespace {
using namespace ZVTKRYUtility;

// Generating 2048 bits is slow, so all tests share one pair. The static is initialised once even
// if several threads come here first.
const ZVTKRYKeyPair& rsaPair() {
    static const ZVTKRYKeyPair pair = generateKeyPair_RSA(2048);
    return pair;
}
ZVTKRYKeyPair curvePair(std::string_view curve) {
    return generateKeyPair_ECDHE(ZVTASNECParameters(curve));
}
ZVTASNx509Certificate certificate(const pki::Identity& identity) {
    return ZVTASNx509Certificate(text(identity.der()));
}

// What each curve must yield. The lengths are in bytes, and bits is the answer expected from
// getKeySizeInBits, which need not be the number in the curve's name: 512 for secp521r1 and 253
// for x25519.
struct Group {
    std::string_view oid;
    unsigned publicLength, secretLength;
    int bits;
};
// For the first three curves, a public value is the byte 4 and two coordinates, for example 1 + 2
// * 32 = 65. The other two send a single coordinate.
constexpr Group groups[] = {{ZVTASNOID::VALUE_EC_NamedCurve_secp256r1, 65, 32, 256},
                            {ZVTASNOID::VALUE_EC_NamedCurve_secp384r1, 97, 48, 384},
                            {ZVTASNOID::VALUE_EC_NamedCurve_secp521r1, 133, 66, 512},
                            {ZVTASNOID::VALUE_EC_NamedCurve_x25519, 32, 32, 253},
                            {ZVTASNOID::VALUE_EC_NamedCurve_x448, 56, 56, 448}};

// Both ends agree as in a handshake: only the bytes of the public value are transferred.
TEST(Agreement, Curves) {
    for (const Group& group : groups) {
        SCOPED_TRACE(group.oid);
        const ZVTKRYKeyPair own = curvePair(group.oid), peer = curvePair(group.oid);
        ZVTASNSubjectPublicKeyInfo spki = convertPublicKey(own.getPublicKey());
        const ZVTBuffer sent{ZVTASNCBuffer(spki.subjectPublicKey)};
        EXPECT_EQ(sent.getLength(), group.publicLength);
        // This holds for x25519 and x448 too: all curves are labelled with the same algorithm
        // here.
        EXPECT_EQ(spki.algorithm.algorithm.display(), ZVTASNOID::VALUE_EC_ecPublicKey);
        EXPECT_EQ(ZVTASNUtility::getDEREncoding(spki.algorithm),
                  ZVTASNUtility::getDEREncoding(convertPrivateKey(own.getPrivateKey()).privateKeyAlgorithm));
        EXPECT_EQ(own.getPublicKey().getKeySizeInBits(), group.bits);

        // Keeps the own algorithm and replaces only the bits, since a handshake transfers nothing
        // else of the peer's key.
        spki.subjectPublicKey = convertPublicKey(peer.getPublicKey()).subjectPublicKey;
        const ZVTKRYKey secret = generatePublicKeySharedSecret(own.getPrivateKey(), ZVTKRYKey(spki));
        EXPECT_EQ(secret.getKeyBlob().getLength(), group.secretLength);
        EXPECT_TRUE(secret.getKeyBlob().isSensitiveData());
        // The other side uses a private key that was restored from its stored form.
        const ZVTKRYKey restored(convertPrivateKey(peer.getPrivateKey()));
        EXPECT_EQ(generatePublicKeySharedSecret(restored, own.getPublicKey()).getKeyBlob(), secret.getKeyBlob());

        // Any bad value gives the same error, which blames the peer.
        ZVTBuffer compressed(ZVTASNCBuffer(sent).sub(0, (group.publicLength + 1) / 2)), hybrid = sent, offCurve = sent, zero;
        // A compressed point is the byte 2 or 3 and the first coordinate, so 33 bytes of 65 are
        // left. It may well be a point of the curve, but this form is not accepted.
        compressed.assignAt(0, 2);
        // The hybrid form has 6 or 7 in front, depending on whether the second coordinate is odd.
        // The point itself is still right, so only its form can be the reason for the refusal.
        hybrid.assignAt(0, 6 + (sent[sent.getLength() - 1] & 1));
        // One changed bit in the first coordinate moves the point off the curve.
        offCurve.assignAt(5, offCurve[5] ^ 1);
        zero.resize(group.publicLength);
        ZVTBuffer longer = sent;
        longer.append(static_cast<unsigned char>(0));
        // These are wrong for every curve: nothing at all, one byte too few, one too many, and
        // only zeros.
        std::vector<ZVTBuffer> bad = {ZVTBuffer(), ZVTBuffer(ZVTASNCBuffer(sent).sub(0, sent.getLength() - 1)), longer, zero};
        // A value for x25519 or x448 may begin with 4 by chance, but its length is even, so it
        // does not get the cases that are meant for points.
        if (sent[0] == 4 && group.publicLength % 2 == 1) {
            for (const ZVTBuffer& point : {compressed, hybrid, offCurve, hex("00")})
                bad.push_back(point);
        }
        for (const ZVTBuffer& value : bad) {
            EXPECT_EQ(errorOf([&] { return generatePublicKeySharedSecret(own.getPrivateKey(), value); }), ZVTError::badPeerKey) << value.getLength();
            // The same bytes also arrive inside a key structure. That way must not give another
            // error than the bare value.
            spki.subjectPublicKey = value;
            EXPECT_EQ(errorOf([&] { return generatePublicKeySharedSecret(own.getPrivateKey(), ZVTKRYKey(spki)); }), ZVTError::badPeerKey)
                << value.getLength();
        }
    }
    EXPECT_EQ(errorOf([] { return curvePair("1.3.132.0.10"); }), ZVTError::notOffered);
    // Two sound keys on different curves cannot agree either, and again the peer is blamed.
    EXPECT_EQ(
        errorOf([] { return generatePublicKeySharedSecret(curvePair(groups[0].oid).getPrivateKey(), curvePair(groups[1].oid).getPublicKey()); }),
        ZVTError::badPeerKey);
}

// Contexts, and the key that holds a peer's value, are used again and again, in any thread. An earlier use must not affect a later one, even if it
// was refused.
TEST(Agreement, OwesNothingToEarlierOnes) {
    const auto agreeOften = [](const Group& group) {
        ZVTBuffer refused, earlier;
        refused.resize(group.publicLength);
        // Points get their usual first byte and length, so they look right at first. Only the
        // coordinates, both zero, are not on the curve.
        refused.assignAt(0, group.publicLength % 2 == 1 ? 4 : 0);
        for (int round = 0; round < 4; ++round) {
            const ZVTKRYKeyPair own = curvePair(group.oid), peer = curvePair(group.oid);
            const ZVTBuffer ownValue = own.getPublicKey().getPublicValue(), peerValue = peer.getPublicKey().getPublicValue();
            EXPECT_EQ(ownValue.compare(convertPublicKey(own.getPublicKey()).subjectPublicKey), 0);
            const ZVTBuffer secret = generatePublicKeySharedSecret(own.getPrivateKey(), peerValue).getKeyBlob();
            // The refusal stands between the two halves of one agreement. If it left something
            // behind, the second half would give another secret.
            EXPECT_EQ(errorOf([&] { return generatePublicKeySharedSecret(own.getPrivateKey(), refused); }), ZVTError::badPeerKey);
            EXPECT_EQ(generatePublicKeySharedSecret(peer.getPrivateKey(), ownValue).getKeyBlob(), secret);
            // Stores this secret and compares it with that of the round before. The first round
            // compares with an empty buffer.
            EXPECT_NE(secret.compare(std::exchange(earlier, secret)), 0);
        }
    };
    for (const Group& group : groups) {
        // Both threads are joined at the end of each round of the loop, so two of them compete for
        // the contexts of one curve.
        const std::jthread one(agreeOften, group), another(agreeOften, group);
    }
}

TEST(Agreement, DiffieHellman) {
    const ZVTKRYKeyPair own = generateKeyPair_DH(2048);
    ZVTASNSubjectPublicKeyInfo spki = convertPublicKey(own.getPublicKey());
    // The prime has 2048 bits, and a shorter public value gets zeros in front to fill the 256
    // bytes.
    EXPECT_EQ(ZVTASNCBuffer(spki.subjectPublicKey).getLength(), 256u) << "padded to the length of the prime";
    EXPECT_EQ(own.getPublicKey().getKeySizeInBits(), 2048);
    ZVTASNDHParms group;
    ZVTASNUtility::setDEREncoding(group, spki.algorithm.parameters);
    EXPECT_EQ(getZVTASNIntegerBits(group.prime), 2048);
    ZVTASNDHParms fromPrivate;
    ZVTASNUtility::setDEREncoding(fromPrivate, convertPrivateKey(own.getPrivateKey()).privateKeyAlgorithm.parameters);
    EXPECT_EQ(fromPrivate.prime.getValue(), group.prime.getValue());

    // The peer generates its key in the group that was read from the own public key. In another
    // group the two could not agree.
    const ZVTKRYKeyPair peer = getDefaultAlgorithmFactory()->make_DH_PublicKeyGenAlgorithm(group)->generate();
    const ZVTBuffer secret = generatePublicKeySharedSecret(own.getPrivateKey(), peer.getPublicKey()).getKeyBlob();
    EXPECT_EQ(generatePublicKeySharedSecret(peer.getPrivateKey(), own.getPublicKey()).getKeyBlob(), secret);
    EXPECT_EQ(generatePublicKeySharedSecret(peer.getPrivateKey(), own.getPublicKey().getPublicValue()).getKeyBlob(), secret);

    // A prime of this size is odd, so clearing its lowest bit gives the prime minus 1. That is the
    // first value at the upper end that must be refused.
    ZVTBuffer last = group.prime.getUnsigned();
    last.assignAt(255, last[255] & 0xFE);
    // Valid values lie between 2 and the prime minus 2. The list has an empty value, 0, 1, the
    // prime minus 1, the prime itself and a number of 257 bytes.
    for (const ZVTBuffer& value : {ZVTBuffer(), hex("00"), hex("01"), last, group.prime.getUnsigned(), hex(std::string(514, 'f'))}) {
        spki.subjectPublicKey = value;
        EXPECT_EQ(errorOf([&] { return generatePublicKeySharedSecret(own.getPrivateKey(), ZVTKRYKey(spki)); }), ZVTError::badPeerKey)
            << value.getLength();
    }
    spki.subjectPublicKey = hex("02");
    EXPECT_EQ(errorOf([&] { return generatePublicKeySharedSecret(own.getPrivateKey(), ZVTKRYKey(spki)); }), 0) << "short values are valid";
    // All powers of 1 are 1, so such a group could give only one secret.
    group.base = 1;
    EXPECT_EQ(errorOf([&] { return getDefaultAlgorithmFactory()->make_DH_PublicKeyGenAlgorithm(group); }), ZVTError::badPeerKey);
}

// Runs many small agreements, because only 1 secret in 256 has leading zeros.
TEST(Agreement, SecretsOfDiffieHellmanHaveNoLeadingZeros) {
    // 512 bits keep the 3000 agreements fast. The size serves this test only.
    const ZVTKRYKeyPair own = generateKeyPair_DH(512);
    ZVTASNDHParms group;
    ZVTASNUtility::setDEREncoding(group, convertPublicKey(own.getPublicKey()).algorithm.parameters);
    auto maker = getDefaultAlgorithmFactory()->make_DH_PublicKeyGenAlgorithm(group);
    unsigned shorter = 0;
    for (int i = 0; i < 3000; ++i) {
        const ZVTKRYKey secret = generatePublicKeySharedSecret(own.getPrivateKey(), maker->generate().getPublicKey());
        ASSERT_NE(secret.getKeyBlob()[0], 0);
        // A full secret has 64 bytes. About 3000 / 256, or 12, should be shorter, so a run without
        // any is very unlikely.
        shorter += secret.getKeyBlob().getLength() < 64;
    }
    EXPECT_GT(shorter, 0u);
}

TEST(RSA, PaddingTurnsOnTheKey) {
    const ZVTKRYKey &publicKey = rsaPair().getPublicKey(), &privateKey = rsaPair().getPrivateKey();
    EXPECT_EQ(privateKey.getFormat(), 4);
    EXPECT_EQ(publicKey.getKeySizeInBits(), 2048);
    // Two bytes of version and 46 others make the 48 bytes of a TLS premaster secret.
    const ZVTBuffer premaster = hex("0303" + std::string(92, '7'));
    const ZVTBuffer sent = encryptData_RSAPKCS(publicKey, premaster);
    EXPECT_EQ(decryptData_RSAPKCS(privateKey, sent), premaster);
    // Decrypts without removing the padding, so the whole block can be seen: 0, 2, random bytes,
    // another 0, and the 48 bytes of the secret from 256 - 48 = 208 on.
    const ZVTBuffer block = decryptData_RSA(privateKey, sent);
    ASSERT_EQ(block.getLength(), 256u) << "the leading zero is part of the block";
    EXPECT_EQ(ZVTASNCBuffer(block).sub(0, 2), hex("0002"));
    EXPECT_EQ(ZVTASNCBuffer(block).sub(208, 48), premaster);
    EXPECT_TRUE(block.isSensitiveData());

    // TLS 1.0 signs the bare MD5 || SHA-1, as block type 1 and without a DigestInfo.
    const ZVTBuffer digests = hex(std::string(72, '5'));
    // The same function signs if it gets a private key, and the one for decryption then verifies
    // with the public key.
    const ZVTBuffer signature = encryptData_RSAPKCS(privateKey, digests);
    EXPECT_EQ(decryptData_RSAPKCS(publicKey, signature), digests);
    ZVTBuffer forged = signature;
    // One changed bit turns the block into noise, in which the padding is no longer found.
    forged.assignAt(9, forged[9] ^ 1);
    EXPECT_EQ(errorOf([&] { return decryptData_RSAPKCS(publicKey, forged); }), ZVTError::badPadding);
    EXPECT_EQ(errorOf([&] { return decryptData_RSA(privateKey, hex(std::string(512, 'f'))); }), ZVTError::cryptoFailed) << "above the modulus";
    // A key that is empty or of another kind is refused as a bad key.
    EXPECT_EQ(errorOf([&] { return encryptData_RSAPKCS(ZVTKRYKey(), premaster); }), ZVTError::badKey);
    EXPECT_EQ(errorOf([&] { return encryptData_RSAPKCS(curvePair(groups[0].oid).getPublicKey(), premaster); }), ZVTError::badKey);
}

// Made once with openssl dsaparam, because groups take long to find.
ZVTKRYKeyPair dsaPair() {
    ZVTASNPrivateKeyInfo info;
    ZVTASNUtility::setDEREncoding(
        info, decodeData_BASE64(
                  text("MIIBWwIBADCCATQGByqGSM44BAEwggEnAoGBAK2ip3WOx/UGooScf3gM2cK6/eSg2Ml8llpiixPGB/6ouAXjZj32EkRw3MnoH8LPSAmcwmE5mcUJNaTADncF"
                       "QiSZP7doIMK5xse93NvqOlBFjygExkeF0FfJubiJjbno4NJMzamwex9Bme/sDmxcINR3nva9zKDGkgV+N8EFH359Ah0Apjp/ZmHVisLhl3bUVyCSQUkWjj9K"
                       "G9Wbhmwj6wKBgQCoDBpawiOf+/VQ6zMRkz86RCK4y8Cr0QxFn1nu8ART9XGvopS882B034W0e9Y1cmRhP8HpB7q1PoMfOiL/3KUlCZ+ikitVl4qeH4Vxjztw"
                       "Aifk+5hg/bBTPc5gF1qu/ET8veW0qCWq/JCJ7RzxkV9tOz7A3UDes6sMZ9TeVgPLUgQeAhwulSkv9zf+8puijEkcRNF5NcPiluVDJxMNFwbc")));
    const ZVTKRYKey privateKey(info);
    // The new handle gives back a reference of its own, so one must be added first. Otherwise both
    // keys would release the same one.
    EVP_PKEY_up_ref(privateKey.getHandle());
    const ZVTKRYKey publicKey(ZVTKRYKey::publicKey, ZVTHandle<EVP_PKEY>(privateKey.getHandle()));
    // Encoding the public key and reading it back leaves only the public part in the first key of
    // the pair.
    return {ZVTKRYKey(convertPublicKey(publicKey)), privateKey};
}

TEST(Signatures, EveryCombination) {
    const ZVTKRYAlgorithmFactory& factory = *getDefaultAlgorithmFactory();
    const ZVTKRYKeyPair pairs[] = {rsaPair(), dsaPair(), curvePair(groups[1].oid)};
    const ZVTBuffer data = hex("00112233");
    // The numbers are those of TLS 1.2: 1 to 3 stand for RSA, DSA and ECDSA, in the order of
    // pairs, and the hashes run from 1 for MD5 to 6 for SHA-512.
    for (int signature : {1, 2, 3}) {
        // The other pair is the next one in the circle, so its key never fits the signature: 1
        // meets DSA, 2 meets the curve and 3 meets RSA.
        const ZVTKRYKeyPair &pair = pairs[signature - 1], &other = pairs[signature % 3];
        for (int hash = 1; hash <= 6; ++hash) {
            SCOPED_TRACE(testing::Message() << "hash " << hash << ", signature " << signature);
            auto signer = factory.make_SignatureAlgorithm(hash, signature, pair.getPrivateKey());
            auto verifier = factory.make_VerificationAlgorithm(hash, signature, pair.getPublicKey());
            // MD5 is offered with RSA only. Elsewhere the answer is a null pointer instead of an
            // error.
            EXPECT_EQ(signer == nullptr, hash == 1 && signature != 1);
            if (!signer)
                continue;
            const ZVTBuffer value = signer->sign(data);
            EXPECT_TRUE(verifier->verify(data, value));
            EXPECT_FALSE(verifier->verify(hex("00112234"), value));
            EXPECT_FALSE(verifier->verify(data, {}));
            // A DER sequence with a single integer. DSA and ECDSA need two, so this is well formed
            // but not a signature.
            EXPECT_FALSE(verifier->verify(data, hex("3003020101")));
            // Verifies with another hash than the one that signed: SHA-512, or SHA-256 if it was
            // SHA-512 itself.
            EXPECT_FALSE(factory.make_VerificationAlgorithm(hash == 6 ? 4 : 6, signature, pair.getPublicKey())->verify(data, value));
            EXPECT_EQ(errorOf([&] { return factory.make_VerificationAlgorithm(hash, signature, other.getPublicKey()); }), ZVTError::badKey);
        }
    }
    // Numbers just beyond the known ones give null as well, first for the hash, then for the
    // signature.
    EXPECT_EQ(factory.make_SignatureAlgorithm(7, 1, rsaPair().getPrivateKey()), nullptr);
    EXPECT_EQ(factory.make_SignatureAlgorithm(4, 4, rsaPair().getPrivateKey()), nullptr);
}

TEST(Signatures, PSSWithBothKindsOfRSAKey) {
    const pki::Identity identity = pki::makeAuthority("PSS", {.key = pki::KeyKind::RSAPSS});
    const ZVTKRYKey pssPublic(certificate(identity).subjectPublicKeyInfo());
    unsigned char* der = nullptr;
    PKCS8_PRIV_KEY_INFO* info = EVP_PKEY2PKCS8(identity.key.get());
    // As der is null, libcrypto allocates the buffer for the encoding. It has to be freed with
    // OPENSSL_free once it is decoded.
    const int length = i2d_PKCS8_PRIV_KEY_INFO(info, &der);
    ZVTASNPrivateKeyInfo decoded;
    ZVTASNUtility::setDEREncoding(decoded, ZVTASNCBuffer(der, static_cast<unsigned>(length)));
    OPENSSL_free(der);
    PKCS8_PRIV_KEY_INFO_free(info);
    const ZVTKRYKey pssPrivate(decoded);

    const ZVTASNRSASSAPssParms parms(ZVTASNOID::VALUE_SHA384DigestAlgorithm, 48), shorter(ZVTASNOID::VALUE_SHA384DigestAlgorithm, 20);
    // PSS works with an ordinary RSA key and with one that is marked for PSS alone.
    for (const ZVTKRYKeyPair& pair : {rsaPair(), ZVTKRYKeyPair(pssPublic, pssPrivate)}) {
        EXPECT_TRUE(checkKeyPair(pair));
        const ZVTBuffer signature = signData_RSASSAPSS(pair.getPrivateKey(), parms, text("hello"));
        EXPECT_TRUE(verifyData_RSASSAPSS(pair.getPublicKey(), parms, text("hello"), signature));
        EXPECT_FALSE(verifyData_RSASSAPSS(pair.getPublicKey(), shorter, text("hello"), signature)) << "the salt length counts";
        EXPECT_FALSE(verifyData_RSASSAPSS(pair.getPublicKey(), parms, text("hullo"), signature));
    }
    // The mark binds the key: it must neither sign nor encrypt with the older padding.
    EXPECT_EQ(getDefaultAlgorithmFactory()->make_SignatureAlgorithm(4, 1, pssPrivate), nullptr);
    EXPECT_EQ(errorOf([&] { return encryptData_RSAPKCS(pssPublic, text("x")); }), ZVTError::badKey);
}

// A key keeps a context for each way of signing, and all threads copy it. One way of signing must not affect another.
TEST(Signatures, OneKeySignsInManyWaysByTurns) {
    // A key converted anew has no contexts yet, so both threads start to fill them at the same
    // time.
    const ZVTKRYKey &publicKey = rsaPair().getPublicKey(), privateKey(convertPrivateKey(rsaPair().getPrivateKey()));
    const auto signInAllWays = [&](const std::string& message) {
        const ZVTKRYAlgorithmFactory& factory = *getDefaultAlgorithmFactory();
        for (const auto& [number, oid] : {std::pair{4, ZVTASNOID::VALUE_SHA256DigestAlgorithm}, {5, ZVTASNOID::VALUE_SHA384DigestAlgorithm}}) {
            // Each round signs once with PSS and once with the older padding. Hash and salt length
            // change in between, so a setting left in a shared context would make a verification
            // fail.
            for (const int saltLength : {20, 32}) {
                const ZVTASNRSASSAPssParms parms(oid, saltLength);
                EXPECT_TRUE(verifyData_RSASSAPSS(publicKey, parms, text(message), signData_RSASSAPSS(privateKey, parms, text(message))));
                const ZVTBuffer signature = factory.make_SignatureAlgorithm(number, 1, privateKey)->sign(text(message));
                EXPECT_TRUE(factory.make_VerificationAlgorithm(number, 1, publicKey)->verify(text(message), signature));
            }
        }
    };
    const std::jthread one(signInAllWays, "one"), another(signInAllWays, "another");
}

TEST(Keys, PairsAndUnknownOnes) {
    const ZVTKRYKeyPair curve = curvePair(groups[0].oid), other = curvePair(groups[0].oid);
    EXPECT_TRUE(checkKeyPair(curve));
    EXPECT_FALSE(checkKeyPair({curve.getPublicKey(), other.getPrivateKey()}));
    EXPECT_FALSE(checkKeyPair({rsaPair().getPublicKey(), curve.getPrivateKey()})) << "a key of another kind is a wrong key";

    ZVTASNSubjectPublicKeyInfo spki;
    // An algorithm that nobody knows is no error yet. The key keeps its encoding and returns it
    // byte for byte, and only its use is refused.
    spki.algorithm = ZVTASNAlgorithmID("1.2.3.4");
    spki.subjectPublicKey = hex("010203");
    const ZVTKRYKey unknown(spki);
    EXPECT_EQ(unknown.getAlgorithm(), 0);
    EXPECT_EQ(unknown.getKeySizeInBits(), 0);
    EXPECT_EQ(ZVTASNUtility::getDEREncoding(convertPublicKey(unknown)), ZVTASNUtility::getDEREncoding(spki));
    EXPECT_EQ(errorOf([&] { return checkKeyPair({unknown, curve.getPrivateKey()}); }), ZVTError::badKey);
    EXPECT_TRUE(ZVTKRYKey().empty());
    // A byte of 1 and 1024 bytes of zeros: 1 + 8192 bits.
    EXPECT_EQ(getZVTASNIntegerBits(ZVTASNInteger::fromUnsigned(hex("01" + std::string(2048, '0')))), 8193);
}

TEST(Keys, TruncatedEncodings) {
    for (const ZVTKRYKeyPair& pair : {curvePair(groups[0].oid), curvePair(groups[3].oid), rsaPair()}) {
        for (const ZVTKRYKey& key : {pair.getPublicKey(), pair.getPrivateKey()}) {
            const ZVTBuffer& der = key.getKeyBlob();
            // The full encoding must work first, or the failures below would prove nothing.
            ASSERT_NE(ZVTKRYKey(key.getType(), key.getAlgorithm(), key.getFormat(), der).getHandle(), nullptr);
            // Cuts the encoding at every possible place, from nothing to one byte too few. Each
            // time the handle must be null.
            for (unsigned length = 0; length < der.getLength(); ++length)
                ASSERT_EQ(ZVTKRYKey(key.getType(), key.getAlgorithm(), key.getFormat(), ZVTASNCBuffer(der).sub(0, length)).getHandle(), nullptr)
                    << length;
        }
    }
}

// A key is decoded when it is first used. Several threads may do that at the same time.
TEST(Keys, SharedByThreads) {
    const ZVTKRYKeyPair pair = curvePair(groups[0].oid);
    // Nobody has used this key yet, so the four threads meet at its first decoding.
    const ZVTKRYKey fresh(convertPublicKey(pair.getPublicKey()));
    std::atomic<int> verified = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            const ZVTBuffer signature = signData_ECDSAWithSHA256(pair.getPrivateKey(), pair.getPrivateKey().getKeyBlob());
            verified += verifyData_ECDSAWithSHA256(fresh, pair.getPrivateKey().getKeyBlob(), signature);
        });
    }
    // All threads must be done before the count is read and the keys they refer to go away.
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(verified, 4);
}

// In the encoding of the key, 7 bytes stand before the private value: 2 for the sequence, 3 for
// the version and 2 for the header of the 32 bytes that follow.
TEST(Keys, LeaveNothingBehind) {
    const pki::Identity identity = pki::makeAuthority("Owner");
    const ZVTKRYKey original = std::make_unique<ZVTDBDataStore>(text(identity.keyPEM() + identity.certificatePEM()), ZVTPasswordEncryptor())
                                   ->getKeyCertItems()[0]
                                   .privateKey;
    // The private value of a P-256 key is near the beginning of its encoding.
    const ZVTBuffer scalar(ZVTASNCBuffer(convertPrivateKey(original).privateKey).sub(7, 32));
    // Starts after original and scalar exist. Both are destroyed after the probe, so their own
    // arrays are not recorded, and only copies made below can be found.
    const MemoryProbe probe;
    // The key is read once in the clear and once encrypted with a password, since each way makes
    // other copies in between.
    for (const std::string& password : {std::string(), std::string("secret")}) {
        const auto store =
            std::make_unique<ZVTDBDataStore>(text(identity.keyPEM(password) + identity.certificatePEM()), ZVTPasswordEncryptor(text(password)));
        ZVTKRYKey key = store->getKeyCertItems()[0].privateKey;
        ASSERT_EQ(key.getKeyBlob(), original.getKeyBlob());
        ZVTKRYKey copy(convertPrivateKey(key));
        // Overwrites both keys with an empty one, so their content is released while the probe
        // still watches.
        copy = key = ZVTKRYKey();
    }
    EXPECT_FALSE(probe.hasSeen(std::string(scalar.getValue(), scalar.getValue() + scalar.getLength())));
}

TEST(Keys, OfCertificates) {
    // The row for P521 expects 512 bits, as for generated keys.
    struct {
        pki::KeyKind kind;
        int algorithm, bits;
    } constexpr rows[] = {{pki::KeyKind::RSA, ZVTKRYKey::RSA, 2048},
                          {pki::KeyKind::RSAPSS, ZVTKRYKey::RSA, 2048},
                          {pki::KeyKind::P256, ZVTKRYKey::EC, 256},
                          {pki::KeyKind::P384, ZVTKRYKey::EC, 384},
                          {pki::KeyKind::P521, ZVTKRYKey::EC, 512}};
    const pki::Identity root = pki::makeAuthority("Root");
    for (const auto& row : rows) {
        const ZVTASNx509Certificate leaf = certificate(pki::makeLeaf("leaf", root, {.key = row.kind}));
        const ZVTKRYKey key(leaf.subjectPublicKeyInfo());
        EXPECT_EQ(key.getAlgorithm(), row.algorithm);
        EXPECT_EQ(key.getKeySizeInBits(), row.bits);
        EXPECT_TRUE(isSignedBy(leaf, certificate(root)));
        EXPECT_FALSE(isSelfSigned(leaf));
    }
    EXPECT_TRUE(isSelfSigned(certificate(root)));
    EXPECT_FALSE(isSelfSigned(certificate(pki::makeAuthority("Root", {.breakSignature = true}))))
        << "issuer and subject are equal, but the signature is wrong";
    // Issuer and subject match here too, but the other authority has a key of its own. Equal names
    // are not enough.
    EXPECT_FALSE(isSignedBy(certificate(root), certificate(pki::makeAuthority("Root"))));
}

TEST(Ciphers, RefuseKeysThatFitNone) {
    ZVTKRYAlgorithmFactory factory;
    const auto key = [](int algorithm, const std::string& digits) { return ZVTKRYKey(ZVTKRYKey::secretKey, algorithm, ZVTKRYKey::raw, hex(digits)); };
    // 34 digits are 17 bytes, and AES takes 16, 24 or 32.
    EXPECT_EQ(errorOf([&] { return factory.make_EncryptionAlgorithm(key(ZVTKRYKey::AES, std::string(34, '1'))); }), ZVTError::badKey);
    EXPECT_EQ(errorOf([&] { return factory.make_AESGCM_EncryptionAlgorithm(key(ZVTKRYKey::AES, "")); }), ZVTError::badKey);
    EXPECT_EQ(errorOf([&] { return factory.make_EncryptionAlgorithm(ZVTKRYKey()); }), ZVTError::badKey);
    // The key is right this time, but a single byte is no full block and update adds no padding.
    EXPECT_EQ(errorOf([&] { return factory.make_EncryptionAlgorithm(key(ZVTKRYKey::AES, std::string(32, '1')))->update(hex("00")); }),
              ZVTError::cryptoFailed);

    const ZVTKRYKey weak = key(ZVTKRYKey::TDEA,
                               "0123456789abcdef"
                               "1032547698badcfe"
                               "0022446688aaccee");  // equals the first part, except for the parity bits that DES ignores
    // Such a key is accepted until the check is turned on.
    EXPECT_NE(factory.make_EncryptionAlgorithm(weak), nullptr);
    factory.setTDEAKeyCheck(true);
    EXPECT_EQ(errorOf([&] { return factory.make_EncryptionAlgorithm(weak); }), ZVTError::badKey);
    // Here the third part begins with 11 instead of 01. That bit is not a parity bit, so the parts
    // really differ.
    EXPECT_NE(factory.make_EncryptionAlgorithm(key(ZVTKRYKey::TDEA,
                                                   "0123456789abcdef"
                                                   "1032547698badcfe"
                                                   "1123456789abcdef")),
              nullptr);
}

TEST(Ciphers, CBCWithPadding) {
    const ZVTKRYKey key(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, hex(std::string(64, '3')));
    const ZVTBuffer iv = hex(std::string(32, '9'));
    for (unsigned length : {0u, 1u, 15u, 16u, 17u}) {
        ZVTBuffer data;
        data.resize(length);
        const ZVTBuffer sealed = encryptData_AESCBC(key, iv, data);
        // There is at least one byte of padding, so full blocks grow by a whole block: 15 bytes
        // become 16, but 16 become 32.
        EXPECT_EQ(sealed.getLength(), length / 16 * 16 + 16);
        EXPECT_EQ(decryptData_AESCBC(key, iv, sealed), data);
        // Without its last byte, the text no longer consists of whole blocks. This is reported
        // like wrong padding.
        EXPECT_EQ(errorOf([&] { return decryptData_AESCBC(key, iv, ZVTASNCBuffer(sealed).sub(0, sealed.getLength() - 1)); }), ZVTError::badPadding);
    }
}

TEST(Compression, StateRunsOn) {
    auto deflate = getDefaultAlgorithmFactory()->make_deflate_CompressionAlgorithm();
    auto inflate = getDefaultAlgorithmFactory()->make_deflate_DecompressionAlgorithm();
    ZVTBuffer zeros;
    zeros.resize(16384);
    const ZVTBuffer random = generateRandomData(16384);
    // All records pass through one pair of streams, so each packed record must be unpacked exactly
    // once and in the same order. The list has data that cannot shrink, data that shrinks well, a
    // repetition and an empty record.
    for (const ZVTBuffer& record : {random, zeros, random, ZVTBuffer(), hex("01")}) {
        const ZVTBuffer packed = deflate->update(record);
        EXPECT_EQ(inflate->update(packed, 16384), record);
    }
    // The limit is one byte below the real length, so the output must be refused instead of cut
    // off.
    EXPECT_EQ(errorOf([&] { return inflate->update(deflate->update(zeros), 16383); }), ZVTError::outOfRange);
    EXPECT_EQ(errorOf([&] { return getDefaultAlgorithmFactory()->make_deflate_DecompressionAlgorithm()->update(hex("ffff"), 100); }),
              ZVTError::cryptoFailed);
}

TEST(Secrets, Passwords) {
    ZVTPasswordEncryptor password;
    EXPECT_FALSE(password.hasPassword());
    password.setPassword({});
    EXPECT_TRUE(password.hasPassword()) << "an empty password is a password";
    password.setPassword(text("secret"));
    // The copy must keep its password when the original is cleared.
    const ZVTPasswordEncryptor copy = password;
    password.clear();
    EXPECT_FALSE(password.hasPassword());
    EXPECT_TRUE(password.getPassword().empty());
    EXPECT_EQ(copy.getPassword(), text("secret"));
    EXPECT_TRUE(copy.getPassword().isSensitiveData());
}

TEST(Secrets, SealedMemory) {
    // Two objects made from the same key text can read each other's data, and the third cannot.
    const ZVTMemoryEncryptor here(text("key")), there(text("key")), stranger(text("other"));
    const ZVTBuffer sealed = here.encrypt(text("session"));
    EXPECT_FALSE(sealed == here.encrypt(text("session"))) << "a fresh nonce each time";
    EXPECT_EQ(there.decrypt(sealed), text("session"));
    EXPECT_EQ(errorOf([&] { return stranger.decrypt(sealed); }), ZVTError::badPadding);
    // Too short to hold what encrypt adds to a text. It gives the same error as a wrong key.
    EXPECT_EQ(errorOf([&] { return here.decrypt(text("short")); }), ZVTError::badPadding);
    EXPECT_EQ(errorOf([&] { return ZVTMemoryEncryptor().encrypt(sealed); }), ZVTError::badKey);
}

TEST(LaterSteps, SayThatTheyAreMissing) {
    ZVTKRYAlgorithmFactory factory;
    // A missing algorithm is answered with null, but an implementation that cannot be attached is
    // an error.
    EXPECT_EQ(factory.make_Kyber_KEMAlgorithm(ZVTASNKyberParms(768)), nullptr);
    for (auto kind : {ZVTKRYAttachInfo::BSAFE, ZVTKRYAttachInfo::NCIPHER, ZVTKRYAttachInfo::RAINBOW})
        EXPECT_EQ(errorOf([&] { return factory.attachImpl(kind); }), ZVTError::notSupported);
    EXPECT_EQ(factory.attachImpl(ZVTKRYAttachInfo::QOR), &factory);
    EXPECT_FALSE(factory.isFips());
    EXPECT_EQ(factory.getLastImplHandlerMap()["AES-GCM"], "default");
    EXPECT_EQ(factory.getLastImplHandlerMap()["RC4"], "legacy");
}
}  // namespace
