#pragma once

#include <string_view>

#include "tls13/keys/suite.h"

// HKDF with the labels of TLS 1.3, for one pseudorandom key. All results are marked sensitive.
class tls13CryptoHKDF {
public:
    // Both throw Code::wrongState "bad cipher" unless the hash is SHA256 or SHA384 of tls13CipherSuite.
    tls13CryptoHKDF(std::uint32_t hashKind, ZVTBuffer pseudorandomKey, const ZVTKRYAlgorithmFactory* factory);
    static tls13CryptoHKDF extract(std::uint32_t hashKind, ZVTASNCBuffer salt, ZVTASNCBuffer input, const ZVTKRYAlgorithmFactory* factory);

    const ZVTBuffer& getPseudorandomKey() const { return d_key; }
    unsigned getHashLength() const { return d_hashKind == tls13CipherSuite::SHA384 ? 48 : 32; }

    ZVTBuffer expand(ZVTASNCBuffer info, unsigned length) const;  // throws Code::internal above 255 times the hash length
    ZVTBuffer expandLabel(std::string_view label, ZVTASNCBuffer context, unsigned length) const;
    ZVTBuffer expandLabel(std::string_view label, ZVTASNCBuffer context = {}) const { return expandLabel(label, context, getHashLength()); }
    ZVTBuffer deriveSecret(std::string_view label, ZVTASNCBuffer messages = {}) const;

    static ZVTBuffer hkdfLabel(std::string_view label, ZVTASNCBuffer context, unsigned length);  // adds the prefix "tls13 " to the label

private:
    std::uint32_t d_hashKind;
    ZVTBuffer d_key;
    const ZVTKRYAlgorithmFactory* d_factory;
};
