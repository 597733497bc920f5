#pragma once

#include <optional>

#include "cms/asn1/oid.h"
#include "cms/crypto/lattice/ring.h"

// ML-DSA of FIPS 204, formerly Dilithium: the pure form, with an empty context. The caller provides all randomness. Keys are immutable, so threads
// may share them.
namespace mldsa {

inline constexpr unsigned seedLength = 32, randomLength = 32;

struct Zq : lattice::Field<std::uint32_t, std::uint64_t, 8380417> {
    static constexpr Word zeta = 1753;
    static constexpr unsigned layers = 8;
};
using Vector = lattice::Vector<Zq>;
using Matrix = std::vector<Vector>;

struct Parameters {
    const char* name;
    std::string_view oid;
    unsigned tau, lambda, gamma1, gamma2, k, l, eta, omega;
    unsigned privateKeyLength, publicKeyLength, signatureLength;
};

// Tables 1 and 2 of the standard.
inline constexpr Parameters parameterSets[] = {
    {"ML-DSA-44", ZVTASNOID::VALUE_ML_DSA_44, 39, 128, 1 << 17, (Zq::q - 1) / 88, 4, 4, 2, 80, 2560, 1312, 2420},
    {"ML-DSA-65", ZVTASNOID::VALUE_ML_DSA_65, 49, 192, 1 << 19, (Zq::q - 1) / 32, 6, 5, 4, 55, 4032, 1952, 3309},
    {"ML-DSA-87", ZVTASNOID::VALUE_ML_DSA_87, 60, 256, 1 << 19, (Zq::q - 1) / 32, 8, 7, 2, 75, 4896, 2592, 4627},
};

class PublicKey {
public:
    static std::optional<PublicKey> decode(const Parameters& set, ZVTASNCBuffer bytes);  // none if the length is wrong
    const Parameters& parameters() const { return d_set; }
    const ZVTBuffer& encoding() const { return d_encoding; }
    [[nodiscard]] bool verify(ZVTASNCBuffer message, ZVTASNCBuffer signature) const;  // false also if malformed

private:
    friend class PrivateKey;
    Parameters d_set{};
    Matrix d_A;          // in NTT form
    Vector d_shiftedT1;  // t1 * 2^d, in NTT form
    ZVTBuffer d_encoding, d_tr;

    PublicKey() = default;
    PublicKey(const Parameters& set, Matrix A, const Vector& t1, ZVTASNCBuffer rho);
    ZVTBuffer representative(ZVTASNCBuffer message) const;
};

class PrivateKey {
public:
    static std::optional<PrivateKey> fromSeed(const Parameters& set, ZVTASNCBuffer seed);  // none if the length is wrong
    static std::optional<PrivateKey> decode(const Parameters& set, ZVTASNCBuffer bytes);   // the expanded form; none if its parts do not match
    ZVTBuffer encode() const;
    const PublicKey& publicKey() const { return d_publicKey; }
    ZVTBuffer sign(ZVTASNCBuffer message, ZVTASNCBuffer rnd) const;

private:
    PublicKey d_publicKey;
    ZVTBuffer d_K;
    Vector d_s1, d_s2, d_t0;  // in NTT form

    PrivateKey(const Parameters& set, ZVTASNCBuffer rho, ZVTASNCBuffer K, const Vector& s1, const Vector& s2);
    std::optional<ZVTBuffer> signWithMask(ZVTASNCBuffer mu, const Vector& y) const;
};

}  // namespace mldsa
