#pragma once

// The ring Z_q[X] / (X^256 + 1), used by both ML-KEM and ML-DSA, each with its own q.
//
// Coefficients are always in [0, q), so that code based on this reads like the standards. No code here branches on a coefficient, uses one as an
// index or divides one: choices are made with masks.

#include <array>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <vector>

#include "cms/base/memory.h"
#include "cms/crypto/lattice/keccak.h"

namespace lattice {

inline constexpr unsigned n = 256;

// All ones when a < b, else 0. Both are below 2^31.
constexpr std::uint32_t maskIfLess(std::uint32_t a, std::uint32_t b) {
    return static_cast<std::uint32_t>(static_cast<std::int32_t>(a - b) >> 31);
}
constexpr std::uint32_t maskIfEqual(std::uint32_t a, std::uint32_t b) {
    return maskIfLess(a ^ b, 1);
}

// Numbers modulo q. A Word has room for 2q and a sign; a Wide holds the product of two. R is 2^(bits of a Word).
template <class Word_, class Wide, Word_ modulus>
struct Field {
    using Word = Word_;
    static constexpr Word q = modulus;

    static constexpr Word subtract(Word a, Word b) {
        const auto difference = static_cast<std::make_signed_t<Word>>(a - b);
        return static_cast<Word>(difference + (q & (difference >> (wordBits - 1))));
    }
    static constexpr Word add(Word a, Word b) { return subtract(static_cast<Word>(a + b), q); }

    // a * b / R, by Montgomery's method: m * q has the same low word as a * b, so their difference is that of the high words.
    static constexpr Word multiplyOverR(Word a, Word b) {
        const auto m = static_cast<Word>(static_cast<Word>(Wide{a} * b) * Wide{inverseOfQ});
        return subtract(static_cast<Word>(Wide{a} * b >> wordBits), static_cast<Word>(Wide{m} * q >> wordBits));
    }
    static constexpr Word timesR(Word a) { return multiplyOverR(a, squareOfR); }

    // Only for tables: it branches on the exponent.
    static constexpr Word power(Word base, unsigned exponent) {
        Word result = 1;
        for (; exponent != 0; exponent /= 2, base = multiplyOverR(base, timesR(base))) {
            if (exponent % 2 != 0)
                result = multiplyOverR(result, timesR(base));
        }
        return result;
    }

private:
    static constexpr int wordBits = std::numeric_limits<Word>::digits;
    static constexpr Word squareOfR = ((Wide{1} << wordBits) % q) * ((Wide{1} << wordBits) % q) % q;
    static constexpr Word inverseOfQ = [] {  // modulo R; each Newton step doubles the number of correct bits
        Wide inverse = 1;
        for (int rightBits = 1; rightBits < wordBits; rightBits *= 2)
            inverse *= 2 - inverse * q;
        return static_cast<Word>(inverse);
    }();
};

// Many polynomials are secret, so all of them wipe themselves.
template <class F>
struct Polynomial : std::array<typename F::Word, n> {
    Polynomial() : std::array<typename F::Word, n>{} {}
    Polynomial(const Polynomial&) = default;
    Polynomial& operator=(const Polynomial&) = default;
    ~Polynomial() { zvt_memset(this->data(), 0, n * sizeof(typename F::Word)); }
};
template <class F>
using Vector = std::vector<Polynomial<F>>;

// Applies a function to each coefficient.
template <class F, class Function>
Polynomial<F> each(Polynomial<F> f, Function function) {
    for (auto& coefficient : f)
        coefficient = static_cast<typename F::Word>(function(coefficient));
    return f;
}
template <class F, class Function>
Polynomial<F> each(Polynomial<F> f, const Polynomial<F>& g, Function function) {
    for (unsigned i = 0; i < n; ++i)
        f[i] = static_cast<typename F::Word>(function(f[i], g[i]));
    return f;
}

// The vector of make(0), make(1), ...
template <class Make>
auto vectorOf(std::size_t length, Make make) {
    std::vector<decltype(make(0U))> v;
    v.reserve(length);
    for (unsigned i = 0; i < length; ++i)
        v.push_back(make(i));
    return v;
}

template <class F, class Function>
Vector<F> each(const Vector<F>& v, Function function) {
    return vectorOf(v.size(), [&](unsigned i) { return each(v[i], function); });
}
template <class F, class Function>
Vector<F> each(const Vector<F>& v, const Vector<F>& w, Function function) {
    return vectorOf(v.size(), [&](unsigned i) { return each(v[i], w[i], function); });
}

template <class F>
Polynomial<F> operator+(const Polynomial<F>& f, const Polynomial<F>& g) {
    return each(f, g, [](auto a, auto b) { return F::add(a, b); });
}
template <class F>
Polynomial<F> operator-(const Polynomial<F>& f, const Polynomial<F>& g) {
    return each(f, g, [](auto a, auto b) { return F::subtract(a, b); });
}
template <class F>
Vector<F> operator+(const Vector<F>& v, const Vector<F>& w) {
    return vectorOf(v.size(), [&](unsigned i) { return v[i] + w[i]; });
}
template <class F>
Vector<F> operator-(const Vector<F>& v, const Vector<F>& w) {
    return vectorOf(v.size(), [&](unsigned i) { return v[i] - w[i]; });
}

// ---- The number-theoretic transform: FIPS 203, algorithms 9 and 10; FIPS 204, algorithms 41 and 42 ----
//
// F::zeta is the root of unity, and F::layers tells how often X^256 + 1 can be split in two.

template <class F>
inline constexpr auto zetasTimesR = [] {
    std::array<typename F::Word, 1U << F::layers> zetas{};
    for (unsigned i = 0; i < zetas.size(); ++i) {
        unsigned reversed = 0;
        for (unsigned bit = 0; bit < F::layers; ++bit)
            reversed = reversed << 1 | (i >> bit & 1);
        zetas[i] = F::timesR(F::power(F::zeta, reversed));
    }
    return zetas;
}();

// The length of a layer is a template argument, so that the compiler can vectorise the butterflies.
template <class F, unsigned length = n / 2>
void forwardLayers(Polynomial<F>& f) {
    constexpr unsigned blocks = n / (2 * length);
    for (std::size_t block = 0; block < blocks; ++block) {
        const auto zeta = zetasTimesR<F>[blocks + block];
        auto* const w = &f[2 * length * block];
        for (std::size_t j = 0; j < length; ++j) {
            const auto t = F::multiplyOverR(zeta, w[j + length]);
            w[j + length] = F::subtract(w[j], t);
            w[j] = F::add(w[j], t);
        }
    }
    if constexpr (length > n >> F::layers)
        forwardLayers<F, length / 2>(f);
}

template <class F, unsigned length = (n >> F::layers)>
void inverseLayers(Polynomial<F>& f) {
    constexpr unsigned blocks = n / (2 * length);
    for (std::size_t block = 0; block < blocks; ++block) {
        const auto zeta = zetasTimesR<F>[2 * blocks - 1 - block];
        auto* const w = &f[2 * length * block];
        for (std::size_t j = 0; j < length; ++j) {
            const auto t = w[j];
            w[j] = F::add(t, w[j + length]);
            w[j + length] = F::multiplyOverR(zeta, F::subtract(w[j + length], t));
        }
    }
    if constexpr (length < n / 2)
        inverseLayers<F, 2 * length>(f);
}

template <class F>
Polynomial<F> NTT(Polynomial<F> f) {
    forwardLayers(f);
    return f;
}
template <class F>
Polynomial<F> inverseNTT(Polynomial<F> f) {
    static constexpr auto scale = F::timesR(F::power(1U << F::layers, F::q - 2));  // each layer has doubled the result
    inverseLayers(f);
    return each(f, [](typename F::Word a) { return F::multiplyOverR(a, scale); });
}
template <class F>
Vector<F> NTT(const Vector<F>& v) {
    return vectorOf(v.size(), [&](unsigned i) { return NTT(v[i]); });
}
template <class F>
Vector<F> inverseNTT(const Vector<F>& v) {
    return vectorOf(v.size(), [&](unsigned i) { return inverseNTT(v[i]); });
}

// ---- Coefficients as d bits each, the lowest first: ByteEncode and ByteDecode of FIPS 203, SimpleBitPack and its inverse of FIPS 204 ----

constexpr unsigned packedLength(unsigned d) {
    return n * d / 8;
}

template <class F>
ZVTBuffer pack(const Vector<F>& v, unsigned d) {
    ZVTBuffer bytes = secretBytes(static_cast<unsigned>(v.size()) * packedLength(d));
    unsigned char* out = bytes.getValue();
    std::uint32_t pending = 0;
    unsigned bits = 0;
    for (const Polynomial<F>& f : v) {
        for (const std::uint32_t coefficient : f) {
            pending |= coefficient << bits;
            for (bits += d; bits >= 8; bits -= 8, pending >>= 8)
                *out++ = static_cast<unsigned char>(pending);
        }
    }
    return bytes;
}

// Reads as many polynomials as the bytes contain. If d bits can represent q or more, the caller has to check the values.
template <class F>
Vector<F> unpack(Bytes bytes, unsigned d) {
    Vector<F> v(bytes.getLength() / packedLength(d));
    const unsigned char* in = bytes.getValue();
    std::uint32_t pending = 0;
    unsigned bits = 0;
    for (Polynomial<F>& f : v) {
        for (auto& coefficient : f) {
            for (; bits < d; bits += 8)
                pending |= std::uint32_t{*in++} << bits;
            coefficient = static_cast<typename F::Word>(pending & ((1U << d) - 1));
            pending >>= d;
            bits -= d;
        }
    }
    return v;
}

// Removes the next field from the front of an encoding.
inline Bytes take(Bytes& rest, unsigned length) {
    const Bytes field = rest.sub(0, length);
    rest = rest.sub(length, rest.getLength() - length);
    return field;
}

// One or two small numbers as a part of a hash's input.
template <class... Number>
class Octets {
public:
    explicit Octets(Number... numbers) : d_bytes{static_cast<unsigned char>(numbers)...} {}
    operator Bytes() const { return {d_bytes, sizeof d_bytes}; }

private:
    unsigned char d_bytes[sizeof...(Number)];
};

}  // namespace lattice
