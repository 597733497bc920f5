// Names and algorithm numbers are those of FIPS 203.

#include "cms/crypto/lattice/mlkem.h"

#include <openssl/crypto.h>

#include <algorithm>

namespace mlkem {
namespace {
using namespace lattice;
using Poly = Polynomial<Zq>;

constexpr std::uint32_t q = Zq::q;
// These fix the lengths in the header: a ciphertext has 4 * 352 bytes for u at 11 bits and 160 for
// v at 5 bits, together 1568.
constexpr unsigned k = 4, eta = 2, du = 11, dv = 5;
constexpr unsigned bitsOfQ = 12;
constexpr unsigned halfLength = 32;  // of each seed, and of the shared secret

// ---- Compression (section 4.2.1) ----

Vector compress(const Vector& v, unsigned d) {
    // The time of a division may depend on x. This multiplication gives the same quotient for all dividends below 2^28.
    constexpr unsigned shift = 40;
    constexpr std::uint64_t reciprocal = (std::uint64_t{1} << shift) / q + 1;
    // Adding q / 2 rounds to the nearest value, and the mask wraps 2^d to 0. For d = 1,
    // coefficients from 833 to 2496 become 1, and 3328 becomes 0, since it stands for -1.
    return each(v, [d](std::uint32_t x) { return ((x << d) + q / 2) * reciprocal >> shift & ((1U << d) - 1); });
}

Vector decompress(const Vector& v, unsigned d) {
    // Half of 2^d is added to round. For d = 1, a set bit becomes (3329 + 1) / 2 = 1665, as far
    // from 0 as possible modulo q.
    return each(v, [d](std::uint32_t y) { return (y * q + (1U << (d - 1))) >> d; });
}

// ---- Sampling ----

// Algorithm 7. Its time depends on rho, which is public.
Poly sampleNTT(Bytes rho, unsigned j, unsigned i) {
    Stream stream(shake128, {rho, Octets(j, i)}, 3 * shake128Block);
    Poly a;
    for (unsigned count = 0; count < n;) {
        const unsigned both = stream.squeeze(3);
        for (const unsigned candidate : {both % (1U << bitsOfQ), both >> bitsOfQ}) {
            // The second candidate of a triple may come after the last coefficient has been
            // accepted, and would be written past the end.
            if (count == n)
                break;
            // The candidate is stored first, but count moves on only if it is below q, so the next
            // one overwrites a refused candidate.
            a[count] = static_cast<Zq::Word>(candidate);
            count += candidate < q;
        }
    }
    return a;
}

Matrix expandA(Bytes rho) {
    // Column j is hashed before row i. Exchanging them would produce the transposed matrix.
    return vectorOf(k, [&](unsigned i) { return vectorOf(k, [&](unsigned j) { return sampleNTT(rho, j, i); }); });
}

// Algorithm 8 over the PRF, with the standard's separate counter N.
class Noise {
public:
    explicit Noise(Bytes seed) : d_seed(seed) {}

    Vector sample(unsigned length) {
        // The lambda below adds exactly two bits, so another eta needs a new one.
        static_assert(eta == 2);
        const auto ones = [](unsigned bits) { return static_cast<Zq::Word>((bits & 1) + (bits >> 1 & 1)); };
        return vectorOf(length, [&](unsigned) {
            // Each polynomial takes the next counter value, so results depend on the order of
            // calls to sample and on their lengths.
            const Vector bits = unpack<Zq>(shake256({d_seed, Octets(d_N++)}, packedLength(2 * eta)), 2 * eta);
            // Four bits give the ones of the lower pair minus those of the upper pair: 0111 gives
            // 2 - 1 = 1, and 1100 gives 0 - 2, stored as q - 2.
            return each(bits[0], [&](unsigned x) { return Zq::subtract(ones(x), ones(x >> eta)); });
        });
    }

private:
    Bytes d_seed;
    unsigned d_N = 0;
};

// ---- Products in NTT form ----

// The pairs of coefficients are polynomials modulo X^2 - gamma. The gammas are the zetas of the last layer, each with both signs.
constexpr auto gammasTimesR = [] {
    std::array<Zq::Word, n / 2> gammas{};
    for (unsigned i = 0; i < gammas.size(); ++i) {
        // The last of the 7 layers has the 64 entries from n / 4 on. Pairs 0 and 1 use entry 64
        // with plus and minus, pairs 2 and 3 entry 65.
        const Zq::Word zeta = zetasTimesR<Zq>[n / 4 + i / 2];
        gammas[i] = i % 2 == 0 ? zeta : Zq::subtract(0, zeta);
    }
    return gammas;
}();

// The sum of row(j) * v[j], by algorithms 11 and 12.
template <class Row>
Poly dot(Row row, const Vector& v) {
    constexpr auto times = Zq::multiplyOverR;
    Poly sum;
    for (unsigned j = 0; j < k; ++j) {
        const Poly &f = row(j), &g = v[j];
        for (std::size_t i = 0; i < n / 2; ++i) {
            const Zq::Word a0 = f[2 * i], a1 = f[2 * i + 1], b0 = g[2 * i], b1 = g[2 * i + 1];
            // As X^2 equals gamma, a1 * b1 joins the constant term. Its second multiplication
            // cancels the R in gammasTimesR, so all terms carry the same factor 1 / R, which the
            // end removes.
            sum[2 * i] = Zq::add(sum[2 * i], Zq::add(times(a0, b0), times(times(a1, b1), gammasTimesR[i])));
            sum[2 * i + 1] = Zq::add(sum[2 * i + 1], Zq::add(times(a0, b1), times(a1, b0)));
        }
    }
    return each(sum, [](Zq::Word a) { return Zq::timesR(a); });
}

Poly product(const Vector& u, const Vector& v) {
    return dot([&](unsigned j) -> const Poly& { return u[j]; }, v);
}
Vector product(const Matrix& A, const Vector& v) {
    return vectorOf(k, [&](unsigned i) { return product(A[i], v); });
}
Vector transposedProduct(const Matrix& A, const Vector& v) {
    // Reads column i in place, so no transposed matrix is built. Without its explicit return type,
    // the lambda would copy each polynomial.
    return vectorOf(k, [&](unsigned i) { return dot([&](unsigned j) -> const Poly& { return A[j][i]; }, v); });
}
}  // namespace

// The encoding is made from d_t, because t has been moved from, and the hash from the encoding.
// The members must stay declared in this order.
PublicKey::PublicKey(Matrix A, Vector t, Bytes rho)
    : d_A(std::move(A)), d_t(std::move(t)), d_encoding(Bytes(joined({pack(d_t, bitsOfQ), rho}))), d_hash(sha3_256({d_encoding})) {}

// Includes the checks of section 7.2.
std::optional<PublicKey> PublicKey::decode(Bytes bytes) {
    if (bytes.getLength() != publicKeyLength)
        return std::nullopt;
    Vector t = unpack<Zq>(take(bytes, k * packedLength(bitsOfQ)), bitsOfQ);
    // Twelve bits can hold values up to 4095, so 3329 and above have to be refused here.
    if (std::ranges::any_of(t, [](const Poly& f) { return std::ranges::max(f) >= q; }))
        return std::nullopt;
    const Bytes rho = bytes;
    return PublicKey(expandA(rho), std::move(t), rho);
}

// Algorithm 14
ZVTBuffer PublicKey::encrypt(Bytes m, Bytes r) const {
    Noise noise(r);
    // y, e1 and e2 use the counters 0 to 3, 4 to 7 and 8. Decapsulation repeats this encryption,
    // so the order must not change.
    const Vector y = NTT(noise.sample(k));
    const Vector e1 = noise.sample(k);
    const Vector e2 = noise.sample(1);
    const Vector u = inverseNTT(transposedProduct(d_A, y)) + e1;
    // Each of the 256 message bits becomes one coefficient, 0 or 1665.
    const Vector mu = decompress(unpack<Zq>(m, 1), 1);
    const Vector v = Vector{inverseNTT(product(d_t, y))} + e2 + mu;
    return joined({pack(compress(u, du), du), pack(compress(v, dv), dv)});
}

// Algorithm 17
Encapsulation PublicKey::encapsulate(Bytes random) const {
    const Bytes m = take(random, randomLength);
    // The first half is the shared secret, the second the seed of all noise. The ciphertext thus
    // follows from m and the public key alone, and decapsulate can recompute it.
    const ZVTBuffer hash = sha3_512({m, d_hash});
    Bytes r = hash;
    const Bytes K = take(r, halfLength);
    return {joined({K}), encrypt(m, r)};
}

// Algorithms 13 and 16
PrivateKey::PrivateKey(Bytes seed) {
    // Each take removes what it returns, so d must be read before z.
    const Bytes d = take(seed, halfLength);
    d_z = joined({take(seed, halfLength)});
    const ZVTBuffer hash = sha3_512({d, Octets(k)});
    Bytes sigma = hash;
    const Bytes rho = take(sigma, halfLength);
    Matrix A = expandA(rho);
    Noise noise(sigma);
    // One Noise serves both calls: the secret uses counters 0 to 3, the error added to t uses 4 to
    // 7.
    d_s = NTT(noise.sample(k));
    Vector t = product(A, d_s) + NTT(noise.sample(k));
    d_publicKey = PublicKey(std::move(A), std::move(t), rho);
}

// Algorithm 15
ZVTBuffer PrivateKey::decrypt(Bytes ciphertext) const {
    const Vector u = decompress(unpack<Zq>(take(ciphertext, k * packedLength(du)), du), du);
    const Vector v = decompress(unpack<Zq>(ciphertext, dv), dv);
    // What remains is the message at 0 or 1665 plus a small error. Compressing to one bit removes
    // it: 1765 gives 1, and 3229 gives 0.
    const Vector w = v - Vector{inverseNTT(product(d_s, NTT(u)))};
    return pack(compress(w, 1), 1);
}

// Algorithm 18
std::optional<ZVTBuffer> PrivateKey::decapsulate(Bytes ciphertext) const {
    if (ciphertext.getLength() != ciphertextLength)
        return std::nullopt;
    Encapsulation again = d_publicKey.encapsulate(decrypt(ciphertext));
    // Computed before the comparison and in both cases, so that the work done does not show
    // whether the ciphertext was genuine.
    const ZVTBuffer rejection = shake256({d_z, ciphertext}, halfLength);
    const auto difference = static_cast<unsigned char>(CRYPTO_memcmp(ciphertext.getValue(), again.ciphertext.getValue(), ciphertextLength));
    const volatile std::uint32_t isGenuine = maskIfEqual(difference, 0);  // volatile, so that the compiler does not turn it into a branch
    unsigned char* const K = again.sharedSecret.getValue();
    // The mask is all ones or zero, so each byte comes wholly from one of the two secrets.
    for (unsigned i = 0; i < halfLength; ++i)
        K[i] = static_cast<unsigned char>((K[i] & isGenuine) | (rejection[i] & ~isGenuine));
    // A member of a local object is not moved implicitly; without std::move the secret would be
    // copied.
    return std::move(again.sharedSecret);
}

}  // namespace mlkem
