// The library beside engines and random methods that the application, its other libraries and openssl.cnf set for the whole process.

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/bn.h>
#include <openssl/engine.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <set>

#include "cms/asn1/oid.h"
#include "cms/crypto/fips.h"
#include "cms/crypto/utility.h"
#include "peers/programs.h"
#include "support/bytes.h"

namespace {

// Returns the 2048-bit prime of a standard Diffie-Hellman group as 256 bytes, highest byte first.
// With a null argument libcrypto allocates the number, so it has to be freed here.
ZVTBuffer knownPrime() {
    const std::unique_ptr<BIGNUM, decltype(&BN_free)> prime(BN_get_rfc3526_prime_2048(nullptr), BN_free);
    ZVTBuffer bytes;
    bytes.resize(static_cast<unsigned>(BN_num_bytes(prime.get())));
    BN_bn2bin(prime.get(), bytes.getValue());
    return bytes;
}

#ifndef OPENSSL_NO_ENGINE  // libcrypto 4 has no engines
constexpr int claimedKinds[] = {EVP_PKEY_RSA, EVP_PKEY_RSA_PSS, EVP_PKEY_DSA,  EVP_PKEY_DH,      EVP_PKEY_DHX,
                                EVP_PKEY_EC,  EVP_PKEY_X25519,  EVP_PKEY_X448, EVP_PKEY_ED25519, EVP_PKEY_ED448};

// Libcrypto asks in two ways. Without a method pointer it wants the list of kinds, and the result
// is their number. With one it wants the method for a single kind: EVP_PKEY_EC gets the useless
// method and 1, while a kind outside the list gets null and 0.
int claimAll(ENGINE*, EVP_PKEY_METHOD** method, const int** kinds, int kind) {
    // No function is ever set in this method, so a key operation that ends up here cannot succeed.
    static EVP_PKEY_METHOD* const useless = EVP_PKEY_meth_new(NID_undef, 0);
    if (method == nullptr) {
        *kinds = claimedKinds;
        return std::size(claimedKinds);
    }
    *method = std::ranges::count(claimedKinds, kind) != 0 ? useless : nullptr;
    return *method != nullptr;
}

// These two functions claim one cipher and one digest.
int claimCipher(ENGINE*, const EVP_CIPHER** cipher, const int** kinds, int) {
    static constexpr int claimed[] = {NID_aes_128_cbc};
    // The block and the key have 16 bytes as in real AES-128, but there is no function that sets a
    // key or encrypts.
    static const EVP_CIPHER* const useless = EVP_CIPHER_meth_new(claimed[0], 16, 16);
    if (cipher == nullptr)
        *kinds = claimed;
    else
        *cipher = useless;
    // The 1 answers both questions: it is the number of claimed ciphers when the list is wanted,
    // and success when the cipher is.
    return 1;
}
int claimDigest(ENGINE*, const EVP_MD** digest, const int** kinds, int) {
    static constexpr int claimed[] = {NID_sha256};
    // This digest has a type but no functions to start, update or finish it.
    static const EVP_MD* const useless = EVP_MD_meth_new(claimed[0], NID_undef);
    if (digest == nullptr)
        *kinds = claimed;
    else
        *digest = useless;
    return 1;
}

// An engine that claims algorithms, but can do nothing with them. So whatever the library gave to it would fail.
class GreedyEngine {
public:
    // The two appetites are separate so that a test can let the engine claim either key operations
    // or ciphers and digests, and a failure points to one of them.
    enum Appetite { keys, algorithms };
    explicit GreedyEngine(Appetite appetite) {
        if (appetite == keys)
            EXPECT_EQ(ENGINE_set_default_pkey_meths(engine()), 1);
        else
            EXPECT_TRUE(ENGINE_set_default_ciphers(engine()) && ENGINE_set_default_digests(engine()));
    }
    // Clears all three registrations, whichever the constructor made, because removing one that
    // does not exist does no harm. The engine object itself remains for the next GreedyEngine.
    ~GreedyEngine() {
        ENGINE_unregister_pkey_meths(engine());
        ENGINE_unregister_ciphers(engine());
        ENGINE_unregister_digests(engine());
    }
    GreedyEngine(const GreedyEngine&) = delete;
    GreedyEngine& operator=(const GreedyEngine&) = delete;

private:
    static ENGINE* engine() {
        // Made once for the process and never freed, since the destructor above only takes it out
        // of the tables.
        static ENGINE* const made = [] {
            ENGINE* const fresh = ENGINE_new();
            EXPECT_TRUE(ENGINE_set_id(fresh, "greedy") && ENGINE_set_name(fresh, "greedy") && ENGINE_set_pkey_meths(fresh, claimAll) &&
                        ENGINE_set_ciphers(fresh, claimCipher) && ENGINE_set_digests(fresh, claimDigest));
            return fresh;
        }();
        return made;
    }
};

void expectHandshakes(const Environment& client, const Environment& server, const char* when) {
    SCOPED_TRACE(when);
    for (const Version* version : {&TLS12, &TLS13}) {
        SCOPED_TRACE(version->name);
        // Exactly one version is switched on for both ends, so each handshake must use it. In the
        // first round TLS 1.2 is 1 and TLS 1.3 is 0, although the environments of the caller allow
        // both.
        const Settings alone = {{ZVT_PROTOCOL_TLSV12, version == &TLS12}, {ZVT_PROTOCOL_TLSV13, version == &TLS13}};
        const auto [one, other] = socketPair();
        Connection clientEnd(client, one, alone), serverEnd(server, other, alone);
        EXPECT_EQ(shakeHands(clientEnd, serverEnd), std::pair(0, 0));
    }
}

TEST(Engines, getNoKeyOfTheLibrary) {
    const Authority& authority = Authority::get();
    const Settings bothVersions = {{ZVT_PROTOCOL_TLSV12, 1}, {ZVT_PROTOCOL_TLSV13, 1}};
    for (const std::string* keyring : {&authority.rsaServer, &authority.p256Server}) {
        const Environment client(ZVT_CLIENT_SESSION, authority.trust, bothVersions), server(ZVT_SERVER_SESSION, *keyring, bothVersions);
        expectHandshakes(client, server, "before there is an engine");
        // The order matters: client and server were made and used before this line, so they show
        // whether existing environments turn to a new default engine. The engine goes at the end
        // of each round, so the next keyring starts without one again.
        const GreedyEngine engine(GreedyEngine::keys);
        expectHandshakes(client, server, "when the environments are older than the engine");
        expectHandshakes(Environment(ZVT_CLIENT_SESSION, authority.trust, bothVersions), Environment(ZVT_SERVER_SESSION, *keyring, bothVersions),
                         "when the engine is older");
    }
}

TEST(Engines, computeNothingForTheLibrary) {
    ZVTKRYAlgorithmFactory ordinary, fips;
    std::vector<const ZVTKRYAlgorithmFactory*> factories = {&ordinary};
    // Attaching throws when the FIPS provider is absent. The test then goes on with the ordinary
    // factory alone.
    try {
        factories.push_back(fips.attachImpl(ZVTKRYAttachInfo::QORFIPS));
    } catch (const ZVTException&) {
        std::cout << "without the FIPS provider, which libcrypto lacks here\n";
    }
    const ZVTBuffer block = hex("000102030405060708090a0b0c0d0e0f");
    const ZVTKRYKey key(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, block);
    const GreedyEngine engine(GreedyEngine::algorithms);
    for (const ZVTKRYAlgorithmFactory* factory : factories) {
        // The block is both key and plaintext. The fixed results show that the right values are
        // computed, not merely that no call fails.
        EXPECT_EQ(factory->make_EncryptionAlgorithm(key)->update(block), hex("0a940bb5416ef045f1c39458c653ea5a"));
        EXPECT_EQ(ZVTKRYUtility::digestData_SHA256(block, factory), hex("be45cb2605bf36bebde684841a28f0fd43c69850a3dce5fedba69928ee3a8991"));
    }
}

#endif

// Fills both the bytes and the pseudorandom slot of the method. The 1 reports success, so
// libcrypto has no reason to look for another source.
int answerOneByte(unsigned char* bytes, int count) {
    std::fill_n(bytes, count, 0x42);
    return 1;
}

// Replaces libcrypto's random generator with one whose bytes are all the same.
class DullGenerator {
public:
    DullGenerator() { EXPECT_EQ(RAND_set_rand_method(&s_method), 1); }
    // Null brings back libcrypto's default generator for the tests that follow.
    ~DullGenerator() { RAND_set_rand_method(nullptr); }
    DullGenerator(const DullGenerator&) = delete;
    DullGenerator& operator=(const DullGenerator&) = delete;

private:
    // The last function reports the state of the generator, and its 1 means that it is seeded.
    static constexpr RAND_METHOD s_method = {nullptr, answerOneByte, nullptr, nullptr, answerOneByte, [] { return 1; }};
};

TEST(RandomMethods, makeNoBytesAndNoKeysOfTheLibrary) {
    const DullGenerator generator;
    std::set<std::string> seen;
    // False if the same bytes have been seen before. If random data came from the dull generator,
    // the first call would store 32 bytes of 0x42 and the second would find them there.
    const auto isNew = [&](const ZVTBuffer& bytes) { return seen.emplace(bytes.getValue(), bytes.getValue() + bytes.getLength()).second; };
    ZVTASNDHParms group;
    // The highest bit of the prime is set, so its bytes have to be taken as unsigned, or the
    // number would be negative.
    group.prime = ZVTASNInteger::fromUnsigned(knownPrime());
    group.base = 2;
    const ZVTKRYAlgorithmFactory factory;
    // Only one public value for each curve and for the group is recorded in a round, so a repeated
    // key shows up in the second round.
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(isNew(ZVTKRYUtility::generateRandomData(32)));
        EXPECT_TRUE(isNew(ZVTKRYUtility::generatePublicRandomData(32)));
        for (const std::string_view curve :
             {ZVTASNOID::VALUE_EC_NamedCurve_secp256r1, ZVTASNOID::VALUE_EC_NamedCurve_secp384r1, ZVTASNOID::VALUE_EC_NamedCurve_secp521r1,
              ZVTASNOID::VALUE_EC_NamedCurve_x25519, ZVTASNOID::VALUE_EC_NamedCurve_x448}) {
            const ZVTKRYKeyPair own = ZVTKRYUtility::generateKeyPair_ECDHE(ZVTASNECParameters(curve)),
                                peer = ZVTKRYUtility::generateKeyPair_ECDHE(ZVTASNECParameters(curve));
            EXPECT_TRUE(isNew(own.getPublicKey().getPublicValue())) << curve;
            // Both directions must give the same secret, which shows that the keys also work and
            // do not just differ.
            EXPECT_EQ(ZVTKRYUtility::generatePublicKeySharedSecret(own.getPrivateKey(), peer.getPublicKey()).getKeyBlob(),
                      ZVTKRYUtility::generatePublicKeySharedSecret(peer.getPrivateKey(), own.getPublicKey()).getKeyBlob())
                << curve;
        }
        // Finite-field Diffie-Hellman takes another path, through the factory, so it gets the same
        // two checks.
        const ZVTKRYKeyPair own = factory.make_DH_PublicKeyGenAlgorithm(group)->generate(),
                            peer = factory.make_DH_PublicKeyGenAlgorithm(group)->generate();
        EXPECT_TRUE(isNew(own.getPublicKey().getPublicValue()));
        EXPECT_EQ(ZVTKRYUtility::generatePublicKeySharedSecret(own.getPrivateKey(), peer.getPublicKey()).getKeyBlob(),
                  ZVTKRYUtility::generatePublicKeySharedSecret(peer.getPrivateKey(), own.getPublicKey()).getKeyBlob());
    }
}

}  // namespace
