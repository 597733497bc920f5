// Records cost no memory: once the objects exist, sealing, opening and MACs allocate nothing.

#include <gtest/gtest.h>

#include "cms/crypto/utility.h"
#include "support/bytes.h"

#if defined(__GLIBC__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// The allocator of glibc under its inner name. Calling malloc in the replacement would only call
// the replacement again.
extern "C" void* __libc_malloc(std::size_t);
// One counter per thread, so that allocations of other threads do not disturb a measurement.
static thread_local unsigned long allocations = 0;

// Replaces malloc in the whole program, including libcrypto.
extern "C" void* malloc(std::size_t size) {
    ++allocations;
    return __libc_malloc(size);
}

namespace {
TEST(HotPath, AllocatesNothing) {
    const ZVTKRYAlgorithmFactory& factory = *ZVTKRYUtility::getDefaultAlgorithmFactory();
    const auto key = [](int algorithm, std::size_t length) {
        return ZVTKRYKey(ZVTKRYKey::secretKey, algorithm, ZVTKRYKey::raw, hex(std::string(length * 2, '4')));
    };
    ZVTBuffer record, nonce = hex(std::string(24, '1')), aad = hex(std::string(26, '2'));
    // Room for the largest text of a TLS record and a tag of 16 bytes. The sum, 16400, is also a
    // multiple of 16, as CBC without padding needs.
    record.resize(16384 + 16);
    const auto measure = [&](const char* name, auto work) {
        // The first run may still allocate what is set up on first use. Only the ten runs after it
        // must do without.
        work();
        const unsigned long before = allocations;
        for (int i = 0; i < 10; ++i)
            work();
        EXPECT_EQ(allocations - before, 0u) << name;
    };

    const auto measureAEAD = [&](const char* name, auto sealer, auto opener) {
        measure(name, [&] {
            // Opening restores the text in place, so the next run finds the record as it was.
            sealer->seal(nonce, record.span(), aad);
            ASSERT_TRUE(opener->open(nonce, record.span(), aad));
        });
    };
    const ZVTKRYKey aes = key(ZVTKRYKey::AES, 32), chacha = key(ZVTKRYKey::ChaCha20, 32);
    measureAEAD("AES-GCM", factory.make_AESGCM_EncryptionAlgorithm(aes), factory.make_AESGCM_DecryptionAlgorithm(aes));
    measureAEAD("AES-CCM", factory.make_AESCCM_EncryptionAlgorithm(aes, 16), factory.make_AESCCM_DecryptionAlgorithm(aes, 16));
    measureAEAD("ChaCha20-Poly1305", factory.make_CHACHA20POLY1305_EncryptionAlgorithm(chacha),
                factory.make_CHACHA20POLY1305_DecryptionAlgorithm(chacha));

    for (int algorithm : {ZVTKRYKey::AES, ZVTKRYKey::RC4}) {
        auto encrypt = factory.make_EncryptionAlgorithm(key(algorithm, 16));
        auto decrypt = factory.make_DecryptionAlgorithm(key(algorithm, 16));
        measure("CBC and stream ciphers", [&] {
            encrypt->updateInPlace(record.span());
            decrypt->processInPlace(record.span());
        });
    }
    // Holds the longest of the four results, the 48 bytes of SHA-384.
    unsigned char value[48];
    // All four makers have the same signature, so one loop can call them through pointers to
    // members.
    for (auto make : {&ZVTKRYAlgorithmFactory::make_MD5_KeyedDigestAlgorithm, &ZVTKRYAlgorithmFactory::make_SHA1_KeyedDigestAlgorithm,
                      &ZVTKRYAlgorithmFactory::make_SHA256_KeyedDigestAlgorithm, &ZVTKRYAlgorithmFactory::make_SHA384_KeyedDigestAlgorithm}) {
        auto mac = (factory.*make)(aad);
        measure("HMAC", [&] {
            mac->update(record);
            mac->finish(value);
        });
    }
}
}  // namespace

#endif
