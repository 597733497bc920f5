#pragma once

#include "cms/crypto/algorithms.h"

// The implementation behind a digest object: libcrypto's plain hash functions, the FIPS provider, or an accelerator. The plain functions exist only
// for MD5, SHA-1, SHA-256 and SHA-384.
class ZVTKRYDigestAlgorithm::Engine {
public:
    virtual ~Engine() = default;
    virtual unsigned length() const = 0;
    virtual void start() = 0;
    virtual void absorb(ZVTASNCBuffer data) = 0;
    virtual void finish(unsigned char* value) = 0;  // then starts anew

    // Hash numbers as in make_SignatureAlgorithm; null if not offered.
    static std::unique_ptr<Engine> digest(int hash, bool fips, const std::shared_ptr<const ZVTKRYAccelerator>& device);
    static std::unique_ptr<Engine> hmac(int hash, ZVTASNCBuffer key, bool fips);

    // Computes one value with the plain hash functions, without a heap object.
    using Parts = std::initializer_list<ZVTASNCBuffer>;
    static unsigned plainLength(int hash);
    static void plainDigest(int hash, ZVTASNCBuffer data, unsigned char* value);
    static void plainHMAC(int hash, ZVTASNCBuffer key, Parts parts, unsigned char* value);
};
