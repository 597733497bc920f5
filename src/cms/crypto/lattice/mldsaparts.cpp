/*
 * Turns byte strings into polynomials and back, and does the rounding, hinting and multiplying
 * that signing and verification rest on. Seeds pass through SHAKE streams and rejection sampling
 * to become the matrix, the secrets and the challenge, while Range and the hint packing carry
 * signatures to and from bytes. High bits, low bits and hints go through one Decomposer, so they
 * agree on where each step begins. Masks replace branches where secrets are reduced, rounded or
 * compared. Nothing is kept between calls.
 */
#include "cms/crypto/lattice/mldsaparts.h"

#include <algorithm>
#include <bit>

namespace mldsa {
using namespace lattice;

namespace {
constexpr std::uint32_t q = Zq::q;

// The range holds 2 * gamma1 values, a power of two, so each bit pattern that bitUnpack reads is a
// valid coefficient and sigDecode needs no range check on z.
Range rangeOfZ(const Parameters& set) {
    return {set.gamma1 - 1, set.gamma1};
}

// Algorithm 20: the positions of all ones, then the end of each polynomial's positions.
ZVTBuffer hintBitPack(const Parameters& set, const Vector& h) {
    ZVTBuffer y;
    // One byte for each possible one, then one for each polynomial. More than omega ones would run
    // into the second part.
    y.resize(set.omega + set.k);
    unsigned index = 0;
    for (unsigned i = 0; i < set.k; ++i) {
        for (unsigned j = 0; j < n; ++j) {
            if (h[i][j] != 0)
                y.assignAt(index++, static_cast<unsigned char>(j));
        }
        // This is a running total: polynomials with 3, 0 and 2 ones give 3, 3 and 5.
        y.assignAt(set.omega + i, static_cast<unsigned char>(index));
    }
    return y;
}

// Algorithm 21
std::optional<Vector> hintBitUnpack(const Parameters& set, Bytes y) {
    Vector h(set.k);
    unsigned index = 0;
    for (unsigned i = 0; i < set.k; ++i) {
        const unsigned first = index, end = y[set.omega + i];
        // Refusing ends that fall back or pass omega keeps the reads below inside the positions.
        if (end < first || end > set.omega)
            return std::nullopt;
        for (; index < end; ++index) {
            // Positions must rise strictly within a polynomial, so that neither another order nor
            // a duplicate encodes the same hints again. The first one has no predecessor to
            // compare with.
            if (index > first && y[index - 1] >= y[index])
                return std::nullopt;
            h[i][y[index]] = 1;
        }
    }
    if (std::ranges::any_of(y.sub(index, set.omega - index), [](unsigned char unused) { return unused != 0; }))
        return std::nullopt;
    return h;
}

// Algorithm 30. Its time depends on the seed, which is public.
Poly rejNTTPoly(Parts seed) {
    // The mask is 2^23 - 1 and clears the top bit of three bytes. The 8191 candidates from q
    // upwards are refused, and the next candidate overwrites them in a[j].
    constexpr unsigned candidateMask = std::bit_ceil(q) - 1;
    Stream stream(shake128, seed, 5 * shake128Block);
    Poly a;
    for (unsigned j = 0; j < n;) {
        a[j] = stream.squeeze(3) & candidateMask;
        if (a[j] < q)
            ++j;
    }
    return a;
}

// Algorithms 31 and 15. Discarding a half byte reveals nothing about those that are kept.
Poly rejBoundedPoly(const Parameters& set, Parts seed) {
    // The limit is the largest multiple of the number of values that fits in 16, which keeps the
    // values equally likely. For eta = 2 there are 5 values and the limit is 15: b = 13 leaves
    // remainder 3 and gives 2 - 3 = -1, stored as q - 1. For eta = 4 the limit is 9.
    const unsigned values = 2 * set.eta + 1, limit = 16 / values * values;
    const auto remainder = [values](unsigned b) { return b - (values & ~maskIfLess(b, values)) - (values & ~maskIfLess(b, 2 * values)); };
    Stream stream(shake256, seed, 2 * shake256Block);
    Poly a;
    for (unsigned j = 0; j < n;) {
        const unsigned both = stream.squeeze(1);
        for (const unsigned b : {both & 0xF, both >> 4}) {
            // The second half of the last byte may come when the polynomial is already full.
            if (b < limit && j < n)
                a[j++] = Zq::subtract(set.eta, remainder(b));
        }
    }
    return a;
}

// Algorithm 36: r = r1 * alpha + r0 modulo q, with r0 between -alpha / 2 and alpha / 2.
class Decomposer {
public:
    explicit Decomposer(const Parameters& set)
        : alpha(2 * set.gamma2), steps((q - 1) / alpha), d_reciprocal(static_cast<std::uint32_t>((std::uint64_t{1} << shift) / alpha + 1)) {}

    std::uint32_t high(std::uint32_t r) const {
        // Adding alpha / 2 - 1 makes a remainder of exactly alpha / 2 round down. With alpha =
        // 190464, r = 95232 gives step 0 and r = 95233 gives step 1, with low part -95231.
        const auto r1 = static_cast<std::uint32_t>(std::uint64_t{r + alpha / 2 - 1} * d_reciprocal >> shift);
        return r1 & maskIfLess(r1, steps);  // the interval above the last step belongs to step 0
    }
    std::uint32_t low(std::uint32_t r) const { return Zq::subtract(r, high(r) * alpha); }

    // Members are initialized in the order of declaration, and steps and the reciprocal are
    // computed from alpha, so alpha has to stay first.
    const std::uint32_t alpha, steps;

private:
    // The time of a division may depend on r. The multiplication gives the same quotient for all dividends below 2^28.
    static constexpr unsigned shift = 48;
    const std::uint32_t d_reciprocal;
};
}  // namespace

// ---- Encodings ----

unsigned Range::bits() const {
    return static_cast<unsigned>(std::bit_width(a + b));
}

ZVTBuffer Range::bitPack(const Vector& v) const {
    // Subtracting from b maps the range to 0 up to a + b, without negative values. The same
    // subtraction undoes it in bitUnpack.
    return pack(each(v, [top = b](std::uint32_t w) { return Zq::subtract(top, w); }), bits());
}

Vector Range::bitUnpack(Bytes& rest, unsigned count) const {
    return each(unpack<Zq>(take(rest, count * packedLength(bits())), bits()), [top = b](std::uint32_t z) { return Zq::subtract(top, z); });
}

ZVTBuffer sigEncode(const Parameters& set, const Signature& signature) {
    return ZVTBuffer(Bytes(joined({signature.commitmentHash, rangeOfZ(set).bitPack(signature.z), hintBitPack(set, signature.h)})));
}

std::optional<Signature> sigDecode(const Parameters& set, Bytes bytes) {
    if (bytes.getLength() != set.signatureLength)
        return std::nullopt;
    // Each take shortens bytes, so the fields must be read in the order in which sigEncode joins
    // them. The length check above leaves exactly omega + k bytes for the hints.
    const Bytes commitmentHash = take(bytes, set.lambda / 4);
    Vector z = rangeOfZ(set).bitUnpack(bytes, set.l);
    std::optional<Vector> h = hintBitUnpack(set, bytes);
    if (!h)
        return std::nullopt;
    return Signature{ZVTBuffer(commitmentHash), std::move(z), std::move(*h)};
}

ZVTBuffer w1Encode(const Parameters& set, const Vector& w1) {
    // The high parts run from 0 to steps - 1: 44 steps need 6 bits, 16 steps need 4.
    return pack(w1, static_cast<unsigned>(std::bit_width(Decomposer(set).steps - 1)));
}

// ---- Sampling ----

// The challenge of an abandoned attempt must stay secret, so c[j] is accessed by going over all positions.
Poly sampleInBall(const Parameters& set, Bytes seed) {
    Stream stream(shake256, {seed}, shake256Block);
    std::uint64_t signs = stream.squeeze(4);
    signs |= std::uint64_t{stream.squeeze(4)} << 32;
    Poly c;
    // Each round adds one nonzero coefficient, so tau of them result. It uses up one sign bit, and
    // tau is at most 60, so 64 bits suffice.
    for (unsigned i = n - set.tau; i < n; ++i, signs >>= 1) {
        unsigned j = stream.squeeze(1);
        while (j > i)
            j = stream.squeeze(1);
        const std::uint32_t plusOrMinusOne = Zq::subtract(1, 2 * static_cast<std::uint32_t>(signs & 1));
        std::uint32_t moved = 0;
        for (unsigned place = 0; place < n; ++place) {
            const std::uint32_t isJ = maskIfEqual(place, j);
            moved |= c[place] & isJ;
            c[place] ^= (c[place] ^ plusOrMinusOne) & isJ;
        }
        // Position i was still zero before this round. If j equals i, moved is zero and the new
        // sign stays; otherwise the old c[j] lands here.
        c[i] |= moved;
    }
    return c;
}

Matrix expandA(const Parameters& set, Bytes rho) {
    // The column s is hashed before the row r. Swapping them would yield a different matrix from
    // the same rho.
    return vectorOf(set.k, [&](unsigned r) { return vectorOf(set.l, [&](unsigned s) { return rejNTTPoly({rho, Octets(s, r)}); }); });
}

Vector expandS(const Parameters& set, Bytes rho, unsigned from, unsigned count) {
    // The counter starts at `from`, so the calls for s1 and s2 need ranges that do not overlap, or
    // they would share polynomials.
    return vectorOf(count, [&](unsigned r) { return rejBoundedPoly(set, {rho, Octets(from + r, 0)}); });
}

Vector expandMask(const Parameters& set, Bytes rho, unsigned mu) {
    const Range range = rangeOfZ(set);
    return vectorOf(set.l, [&](unsigned r) {
        // The counter enters as two bytes, low byte first. Attempts whose mu differ by less than l
        // would share mask polynomials.
        const ZVTBuffer v = shake256({rho, Octets(mu + r, (mu + r) >> 8)}, packedLength(range.bits()));
        Bytes rest = v;
        return range.bitUnpack(rest, 1).front();
    });
}

// ---- Rounding and hints ----

Vector highBits(const Parameters& set, const Vector& r) {
    return each(r, [parts = Decomposer(set)](std::uint32_t x) { return parts.high(x); });
}

Vector lowBits(const Parameters& set, const Vector& r) {
    return each(r, [parts = Decomposer(set)](std::uint32_t x) { return parts.low(x); });
}

Vector makeHint(const Parameters& set, const Vector& z, const Vector& r) {
    // The hint is 1 where adding z moves the coefficient to another step.
    return each(highBits(set, r), highBits(set, r + z), [](std::uint32_t r1, std::uint32_t v1) { return ~maskIfEqual(r1, v1) & 1; });
}

Vector useHint(const Parameters& set, const Vector& h, const Vector& r) {
    return each(h, r, [parts = Decomposer(set)](std::uint32_t hint, std::uint32_t x) {
        const std::uint32_t r1 = parts.high(x), r0 = parts.low(x);
        if (hint == 0)
            return r1;
        // A remainder above q / 2 stands for a negative one. Zero counts as not positive, so it
        // leads to the step below.
        const bool isPositive = r0 != 0 && r0 <= q / 2;
        // Steps wrap around: of 44, step 43 goes up to 0, and step 0 goes down to 43. Adding steps
        // - 1 avoids a negative intermediate value.
        return (isPositive ? r1 + 1 : r1 + parts.steps - 1) % parts.steps;
    });
}

unsigned countOnes(const Vector& h) {
    unsigned count = 0;
    for (const Poly& f : h) {
        for (const std::uint32_t bit : f)
            count += bit;
    }
    return count;
}

bool isNormBelow(const Vector& v, unsigned bound) {
    std::uint32_t areAllSmall = ~0U;
    for (const Poly& f : v) {
        // For x = 0 the second comparison fails, as q - x is q, but the first one holds. The bound
        // itself is already too large.
        for (const std::uint32_t x : f)
            areAllSmall &= maskIfLess(x, bound) | maskIfLess(q - x, bound);
    }
    return areAllSmall != 0;
}

// ---- Products ----

Vector product(const Poly& c, const Vector& v) {
    // multiplyOverR leaves a factor 1 / R. Scaling c once in advance cancels it for all
    // polynomials of v.
    const Poly cTimesR = each(c, [](std::uint32_t a) { return Zq::timesR(a); });
    return vectorOf(v.size(),
                    [&](unsigned i) { return each(v[i], cTimesR, [](std::uint32_t a, std::uint32_t b) { return Zq::multiplyOverR(a, b); }); });
}

Vector product(const Matrix& M, const Vector& v) {
    return vectorOf(M.size(), [&](unsigned i) {
        Poly sum;
        for (std::size_t j = 0; j < v.size(); ++j) {
            const Poly &f = M[i][j], &g = v[j];
            // The sum keeps the factor 1 / R of its products, so one timesR per coefficient at the
            // end removes it for the whole row.
            for (std::size_t at = 0; at < n; ++at)
                sum[at] = Zq::add(sum[at], Zq::multiplyOverR(f[at], g[at]));
        }
        return each(sum, [](std::uint32_t a) { return Zq::timesR(a); });
    });
}

}  // namespace mldsa
