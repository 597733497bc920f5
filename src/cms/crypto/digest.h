#pragma once

#include "cms/crypto/algorithms.h"

// What a digest object runs on: the hash functions of libcrypto, whose state is a plain struct that can be copied, or, under FIPS, the provider.
class ZVTKRYDigestAlgorithm::Engine {
public:
    virtual ~Engine() = default;
    virtual unsigned length() const = 0;
    virtual void start() = 0;
    virtual void absorb(ZVTASNCBuffer data) = 0;
    virtual void finish(unsigned char* value) = 0;  // and starts anew

    // Hash numbers as in make_SignatureAlgorithm; null when not offered.
    static std::unique_ptr<Engine> digest(int hash, bool fips, const std::shared_ptr<const ZVTKRYAccelerator>& device);
    static std::unique_ptr<Engine> hmac(int hash, ZVTASNCBuffer key, bool fips);

    // One value of the plain hash functions, without an object on the heap.
    using Parts = std::initializer_list<ZVTASNCBuffer>;
    static unsigned plainLength(int hash);
    static void plainDigest(int hash, ZVTASNCBuffer data, unsigned char* value);
    static void plainHMAC(int hash, ZVTASNCBuffer key, Parts parts, unsigned char* value);
};
