#pragma once

#include <cstdint>

#include "cms/base/buffer.h"

// A protocol version as in a hello; DTLS versions are stored as (1,0) and (1,2).
struct ProtocolVersion {
    std::uint8_t major = 0;
    std::uint8_t minor = 0;

    friend constexpr bool operator==(ProtocolVersion a, ProtocolVersion b) { return a.major == b.major && a.minor == b.minor; }
    friend constexpr bool operator<(ProtocolVersion a, ProtocolVersion b) { return a.major * 256 + a.minor < b.major * 256 + b.minor; }
};

// The bits of every mask of protocol versions.
namespace ProtocolMask {
constexpr std::uint32_t SSLV2 = 1, SSLV3 = 2, TLSV10 = 4, TLSV11 = 8, TLSV12 = 0x10, TLSV13 = 0x20;
constexpr std::uint32_t DTLSV12 = 0x40000000, DTLSV10 = 0x80000000;
constexpr std::uint32_t anyDTLS = 0xFFFF0000;
}  // namespace ProtocolMask

// What a cipher suite demands of records and key exchange. Tables in handshake/ciphersuites.cpp and record/krycontext.cpp use the algorithms' numbers
// as indexes.
struct CipherSpec {
    enum CipherAlg : std::uint32_t { noCipher = 0, RC4 = 1, RC2 = 2, DES = 3, TDEA = 4, AES_CBC = 5, AES_GCM = 6, AES_CCM = 7, ChaCha20Poly1305 = 8 };
    enum HashAlg : std::uint32_t { noHash = 0, MD5 = 1, SHA1 = 2, SHA256 = 3, SHA384 = 4 };
    enum PrfHash : std::uint32_t { prfOfVersion = 0, prfSHA256 = 1, prfSHA384 = 2 };
    enum CipherType : std::uint32_t { stream = 0, block = 1, aead = 2 };
    enum StrengthKind : std::uint32_t { full = 0, nullCipher = 1, export40 = 2, export56 = 3 };
    enum KeaKind : std::uint32_t {
        RSA = 0,
        DHE_RSA = 1,
        PSK = 3,
        RSA_PSK = 4,
        DHE_PSK = 5,
        ECDHE_RSA = 7,
        DHE_DSS = 8,
        ECDHE_ECDSA = 11,
        ECDHE_PSK = 12
    };

    bool Fips_Suite = false;  // only 0xFEFE and 0xFEFF, whose SSLv3 keys come from the PRF
    std::uint32_t Cipher_Alg = 0;
    std::uint32_t Hash_Alg = 0;  // record MAC
    std::uint32_t Prf_Hash = 0;
    std::uint32_t Suite_Hash = 0;  // a PrfHash; 0 for suites that older versions have too
    std::uint32_t Cipher_Type = 0;
    std::uint32_t Strength = 0;
    std::uint32_t Hash_Size = 0;  // sizes in bytes
    std::uint32_t Key_Size = 0;
    std::uint32_t IV_Size = 0;
    std::uint32_t Block_Size = 0;
    std::uint32_t Tag_Size = 0;
    std::uint32_t Kea = 0;
    std::uint32_t AEAD_Expansion = 64;  // bytes kept free in each AEAD record

    // PSK, DHE_PSK and ECDHE_PSK: the server shows no certificate.
    bool withoutCertificate() const { return Kea == PSK || Kea == DHE_PSK || Kea == ECDHE_PSK; }
};

// The parts of the key block.
struct KeyMaterial {
    KeyMaterial() {
        for (ZVTBuffer* secret : {&clientMacSecret, &serverMacSecret, &clientKey, &serverKey, &clientIV, &serverIV})
            secret->setSensitiveData();
    }
    std::uint32_t keyLength = 0;
    ZVTBuffer clientMacSecret, serverMacSecret;
    ZVTBuffer clientKey, serverKey;
    ZVTBuffer clientIV, serverIV;
    bool explicitIV = false;  // TLS 1.1 and later, DTLS
};
