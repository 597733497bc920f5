// Names and algorithm numbers are those of FIPS 204.

#include "cms/crypto/lattice/mldsa.h"

#include "cms/crypto/lattice/mldsaparts.h"

namespace mldsa {
using namespace lattice;

namespace {
constexpr unsigned longSeedLength = 64;  // of rho', rho'', tr and mu
constexpr unsigned bitsOfT1 = 23 - d;
constexpr Range rangeOfT0{(1 << (d - 1)) - 1, 1 << (d - 1)};

Range rangeOfS(const Parameters& set) {
    return {set.eta, set.eta};
}

unsigned beta(const Parameters& set) {
    return set.tau * set.eta;
}

Vector shifted(const Vector& t1) {
    return each(t1, [](std::uint32_t r1) { return r1 << d; });
}

ZVTBuffer hashOfCommitment(const Parameters& set, Bytes mu, const Vector& w1) {
    return shake256({mu, w1Encode(set, w1)}, set.lambda / 4);
}
}  // namespace

// Algorithm 22
PublicKey::PublicKey(const Parameters& set, Matrix A, const Vector& t1, Bytes rho)
    : d_set(set),
      d_A(std::move(A)),
      d_shiftedT1(NTT(shifted(t1))),
      d_encoding(Bytes(joined({rho, pack(t1, bitsOfT1)}))),
      d_tr(shake256({d_encoding}, longSeedLength)) {}

// Algorithm 23
std::optional<PublicKey> PublicKey::decode(const Parameters& set, Bytes bytes) {
    if (bytes.getLength() != set.publicKeyLength)
        return std::nullopt;
    const Bytes rho = take(bytes, seedLength);
    return PublicKey(set, expandA(set, rho), unpack<Zq>(bytes, bitsOfT1), rho);
}

// Returns the standard's mu: the hash of the public key and of the message as algorithms 2 and 3 frame it.
ZVTBuffer PublicKey::representative(Bytes message) const {
    constexpr unsigned pureForm = 0, contextLength = 0;
    return shake256({d_tr, Octets(pureForm, contextLength), message}, longSeedLength);
}

// Algorithm 8
bool PublicKey::verify(Bytes message, Bytes bytes) const {
    const std::optional<Signature> signature = sigDecode(d_set, bytes);
    if (!signature || !isNormBelow(signature->z, d_set.gamma1 - beta(d_set)))
        return false;
    const Poly c = NTT(sampleInBall(d_set, signature->commitmentHash));
    const Vector wApprox = inverseNTT(product(d_A, NTT(signature->z)) - product(c, d_shiftedT1));
    const Vector w1 = useHint(d_set, signature->h, wApprox);
    return Bytes(hashOfCommitment(d_set, representative(message), w1)) == Bytes(signature->commitmentHash);
}

// What algorithm 6 computes from these values, with algorithm 35.
PrivateKey::PrivateKey(const Parameters& set, Bytes rho, Bytes K, const Vector& s1, const Vector& s2)
    : d_K(joined({K})), d_s1(NTT(s1)), d_s2(NTT(s2)) {
    Matrix A = expandA(set, rho);
    const Vector t = inverseNTT(product(A, d_s1)) + s2;
    const Vector t1 = each(t, [](std::uint32_t r) { return (r + rangeOfT0.a) >> d; });
    d_t0 = NTT(t - shifted(t1));
    d_publicKey = PublicKey(set, std::move(A), t1, rho);
}

// Algorithm 6
std::optional<PrivateKey> PrivateKey::fromSeed(const Parameters& set, Bytes seed) {
    if (seed.getLength() != seedLength)
        return std::nullopt;
    const ZVTBuffer seeds = shake256({seed, Octets(set.k, set.l)}, seedLength + longSeedLength + seedLength);
    Bytes rest = seeds;
    const Bytes rho = take(rest, seedLength), rhoPrime = take(rest, longSeedLength), K = rest;
    return PrivateKey(set, rho, K, expandS(set, rhoPrime, 0, set.l), expandS(set, rhoPrime, set.l, set.k));
}

// Algorithm 24
ZVTBuffer PrivateKey::encode() const {
    const Range range = rangeOfS(d_publicKey.d_set);
    const Bytes rho = Bytes(d_publicKey.d_encoding).sub(0, seedLength);
    return joined(
        {rho, d_K, d_publicKey.d_tr, range.bitPack(inverseNTT(d_s1)), range.bitPack(inverseNTT(d_s2)), rangeOfT0.bitPack(inverseNTT(d_t0))});
}

// Algorithm 25. tr and t0 follow from the other parts, so they are computed and compared.
std::optional<PrivateKey> PrivateKey::decode(const Parameters& set, Bytes bytes) {
    if (bytes.getLength() != set.privateKeyLength)
        return std::nullopt;
    Bytes rest = bytes;
    const Bytes rho = take(rest, seedLength), K = take(rest, seedLength);
    take(rest, longSeedLength);
    const Vector s1 = rangeOfS(set).bitUnpack(rest, set.l);
    const Vector s2 = rangeOfS(set).bitUnpack(rest, set.k);
    if (!isNormBelow(s1, set.eta + 1) || !isNormBelow(s2, set.eta + 1))
        return std::nullopt;
    PrivateKey key(set, rho, K, s1, s2);
    if (!equalInConstantTime(key.encode(), bytes))
        return std::nullopt;
    return key;
}

// Algorithm 7. It takes four or five attempts on average. Their number reveals nothing about the key.
ZVTBuffer PrivateKey::sign(Bytes message, Bytes rnd) const {
    const Parameters& set = d_publicKey.d_set;
    const ZVTBuffer mu = d_publicKey.representative(message);
    const ZVTBuffer maskSeed = shake256({d_K, take(rnd, randomLength), mu}, longSeedLength);
    for (unsigned kappa = 0;; kappa += set.l) {
        if (std::optional<ZVTBuffer> signature = signWithMask(mu, expandMask(set, maskSeed, kappa)))
            return std::move(*signature);
    }
}

// One attempt of algorithm 7. Returns no signature if it would reveal something about the key, or would not verify.
std::optional<ZVTBuffer> PrivateKey::signWithMask(Bytes mu, const Vector& y) const {
    const Parameters& set = d_publicKey.d_set;
    const Vector w = inverseNTT(product(d_publicKey.d_A, NTT(y)));
    ZVTBuffer commitmentHash = hashOfCommitment(set, mu, highBits(set, w));
    const Poly c = NTT(sampleInBall(set, commitmentHash));

    Vector z = y + inverseNTT(product(c, d_s1));
    if (!isNormBelow(z, set.gamma1 - beta(set)))
        return std::nullopt;
    const Vector r = w - inverseNTT(product(c, d_s2));
    if (!isNormBelow(lowBits(set, r), set.gamma2 - beta(set)))
        return std::nullopt;

    const Vector ct0 = inverseNTT(product(c, d_t0));
    Vector h = makeHint(set, ct0, r);  // the standard's MakeHint(-ct0, r + ct0) compares the same two values
    if (!isNormBelow(ct0, set.gamma2) || countOnes(h) > set.omega)
        return std::nullopt;
    return sigEncode(set, {std::move(commitmentHash), std::move(z), std::move(h)});
}

}  // namespace mldsa
