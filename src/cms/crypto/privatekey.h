#pragma once

#include <memory>

#include "cms/crypto/key.h"

// The operations of a private key, wherever it is kept. There are two implementations: for keys in memory, and for keys on a token. With fips,
// libcrypto's part of the work is done by its FIPS provider. All threads may call at the same time.
//
// Wrong input always throws a ZVTKRYException, which RSA key transport has to hide from the peer. All other exceptions reveal nothing about the
// input.
class ZVTKRYPrivateKey {
public:
    struct Pss {
        ZVTString hash, maskHash;  // libcrypto's names
        int saltLength = 0;
    };

    virtual ~ZVTKRYPrivateKey() = default;

    // Hashes and signs. RSA uses PKCS#1 v1.5 unless pss is given; DSA and ECDSA return the DER pair.
    virtual ZVTBuffer sign(const char* hash, const Pss* pss, ZVTASNCBuffer data, bool fips) const = 0;
    virtual ZVTBuffer signUnhashed(ZVTASNCBuffer data, bool fips) const = 0;       // RSA, with PKCS#1 v1.5 padding directly around the data
    virtual ZVTBuffer decrypt(ZVTASNCBuffer data, bool fips) const = 0;            // RSA, removes PKCS#1 v1.5 padding
    virtual bool offersWholeBlock() const = 0;                                     // whether decryptWholeBlock works: some tokens lack it
    virtual ZVTBuffer decryptWholeBlock(ZVTASNCBuffer data, bool fips) const = 0;  // RSA, the caller checks the padding
    virtual bool belongsTo(const ZVTKRYKey& publicKey, bool fips) const = 0;       // throws if it cannot tell

    static std::shared_ptr<const ZVTKRYPrivateKey> of(const ZVTKRYKey& key);
};
