#pragma once

#include <optional>

#include "cms/crypto/lattice/ring.h"

// ML-KEM-1024 of FIPS 203, formerly Kyber. The caller provides all randomness.
namespace mlkem {

inline constexpr unsigned seedLength = 64;    // d, then z
inline constexpr unsigned randomLength = 32;  // m
inline constexpr unsigned publicKeyLength = 1568, ciphertextLength = 1568;

struct Zq : lattice::Field<std::uint16_t, std::uint32_t, 3329> {
    static constexpr Word zeta = 17;
    static constexpr unsigned layers = 7;
};
using Vector = lattice::Vector<Zq>;
using Matrix = std::vector<Vector>;

struct Encapsulation {
    ZVTBuffer sharedSecret, ciphertext;
};

class PublicKey {
public:
    static std::optional<PublicKey> decode(ZVTASNCBuffer bytes);  // none if the length is wrong, or a coefficient is not below q
    const ZVTBuffer& encoding() const { return d_encoding; }
    Encapsulation encapsulate(ZVTASNCBuffer m) const;

private:
    friend class PrivateKey;
    Matrix d_A;  // in NTT form
    Vector d_t;  // in NTT form
    ZVTBuffer d_encoding, d_hash;

    PublicKey() = default;
    PublicKey(Matrix A, Vector t, ZVTASNCBuffer rho);
    ZVTBuffer encrypt(ZVTASNCBuffer m, ZVTASNCBuffer r) const;
};

class PrivateKey {
public:
    explicit PrivateKey(ZVTASNCBuffer seed);
    const PublicKey& publicKey() const { return d_publicKey; }

    // None if the length is wrong. For a modified ciphertext, it returns a secret that nobody else knows: an error would tell an attacker too much.
    std::optional<ZVTBuffer> decapsulate(ZVTASNCBuffer ciphertext) const;

private:
    PublicKey d_publicKey;
    Vector d_s;  // in NTT form
    ZVTBuffer d_z;

    ZVTBuffer decrypt(ZVTASNCBuffer ciphertext) const;
};

}  // namespace mlkem
