#pragma once

#include <memory>

#include "cms/crypto/key.h"

// What can be done with a private key, wherever it is kept. There are two makers: one for keys in memory, one for keys on a token.
// With fips, what libcrypto does of the work is done by its FIPS provider. All threads may call at once.
//
// What is wrong with the input is a ZVTKRYException. Any other exception says nothing about the input, so a peer may learn of it.
class ZVTKRYPrivateKey {
public:
    struct Pss {
        ZVTString hash, maskHash;  // as libcrypto calls them
        int saltLength = 0;
    };

    virtual ~ZVTKRYPrivateKey() = default;

    // Hashes and signs. RSA pads as PKCS#1 v1.5 unless pss is given; DSA and ECDSA answer the DER pair.
    virtual ZVTBuffer sign(const char* hash, const Pss* pss, ZVTASNCBuffer data, bool fips) const = 0;
    virtual ZVTBuffer signUnhashed(ZVTASNCBuffer data, bool fips) const = 0;  // RSA, PKCS#1 v1.5 around the data as it stands
    virtual ZVTBuffer decrypt(ZVTASNCBuffer data, bool fips) const = 0;       // RSA, PKCS#1 v1.5 removed
    virtual bool offersWholeBlock() const = 0;
    virtual ZVTBuffer decryptWholeBlock(ZVTASNCBuffer data, bool fips) const = 0;  // RSA, the padding left for the caller to judge
    virtual bool belongsTo(const ZVTKRYKey& publicKey, bool fips) const = 0;       // throws when it cannot tell

    static std::shared_ptr<const ZVTKRYPrivateKey> of(const ZVTKRYKey& key);
};
