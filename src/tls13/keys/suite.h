#pragma once

#include <cstdint>

#include "cms/crypto/factory.h"

// The current cipher suite of a TLS 1.3 connection.
class tls13CipherSuite {
public:
    enum CipherKind : std::uint32_t { noCipher = 0, AES128GCM = 1, AES256GCM = 2, ChaCha20Poly1305 = 3, AES128CCM = 4, AES128CCM8 = 5 };
    enum HashKind : std::uint32_t { noHash = 0, SHA256 = 1, SHA384 = 2 };

    tls13CipherSuite() = default;                   // without a cipher
    explicit tls13CipherSuite(std::uint32_t code);  // throws Code::wrongState if it is no TLS 1.3 suite

    std::uint32_t suiteCode = 0;
    std::uint32_t cipherKind = noCipher;
    std::uint32_t hashKind = noHash;
    std::uint32_t hashLength = 0, keyLength = 0, ivLength = 0, tagLength = 0;

    // Numbers of records under one key: an update is due at the first two limits, and the key is exhausted at the third.
    std::uint64_t writeUpdateLimit = 0, readUpdateLimit = 0, exhaustionLimit = 0;

    // These test for equality, and are never true for the first record.
    bool isWriteUpdateLimit(std::uint64_t sequence) const { return sequence != 0 && sequence == writeUpdateLimit; }
    bool isReadUpdateLimit(std::uint64_t sequence) const { return sequence != 0 && sequence == readUpdateLimit; }
    bool isExhausted(std::uint64_t sequence) const { return sequence != 0 && sequence == exhaustionLimit; }
};

// Digest and HMAC with the hash of a suite. Both throw Code::wrongState "No hash selected" for any other number.
ZVTBuffer tls13Digest(std::uint32_t hashKind, ZVTASNCBuffer bytes, const ZVTKRYAlgorithmFactory* factory);
ZVTBuffer tls13HMAC(std::uint32_t hashKind, ZVTASNCBuffer key, ZVTASNCBuffer bytes, const ZVTKRYAlgorithmFactory* factory);
