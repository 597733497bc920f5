#pragma once

// The auxiliary functions of ML-DSA: section 7 of FIPS 204, with its names and algorithm numbers. A negative coefficient is represented by its
// remainder modulo q.

#include "cms/crypto/lattice/mldsa.h"

namespace mldsa {

using lattice::Bytes;
using Poly = lattice::Polynomial<Zq>;

inline constexpr unsigned d = 13;  // the bits of t that the public key drops

// ---- Encodings ----

// Algorithms 17 and 19, for coefficients from -a to b. Unless a + b + 1 is a power of two, damaged bytes can unpack to values below -a, so the caller
// has to check them.
struct Range {
    unsigned a, b;

    unsigned bits() const;
    ZVTBuffer bitPack(const Vector& v) const;
    Vector bitUnpack(Bytes& rest, unsigned count) const;  // removes `count` polynomials from the front
};

struct Signature {
    ZVTBuffer commitmentHash;  // c with a tilde
    Vector z, h;
};
ZVTBuffer sigEncode(const Parameters& set, const Signature& signature);  // algorithm 26; at most omega hints
std::optional<Signature> sigDecode(const Parameters& set, Bytes bytes);  // algorithm 27; a signature has exactly one valid encoding
ZVTBuffer w1Encode(const Parameters& set, const Vector& w1);             // algorithm 28

// ---- Sampling ----

Poly sampleInBall(const Parameters& set, Bytes seed);                             // algorithm 29
Matrix expandA(const Parameters& set, Bytes rho);                                 // algorithm 32
Vector expandS(const Parameters& set, Bytes rho, unsigned from, unsigned count);  // algorithm 33, once for s1 and once for s2
Vector expandMask(const Parameters& set, Bytes rho, unsigned mu);                 // algorithm 34

// ---- Rounding and hints ----

Vector highBits(const Parameters& set, const Vector& r);                   // algorithm 37
Vector lowBits(const Parameters& set, const Vector& r);                    // algorithm 38
Vector makeHint(const Parameters& set, const Vector& z, const Vector& r);  // algorithm 39
Vector useHint(const Parameters& set, const Vector& h, const Vector& r);   // algorithm 40; for public values only
unsigned countOnes(const Vector& h);
bool isNormBelow(const Vector& v, unsigned bound);  // compares the infinity norm, without revealing which coefficient is too large

// ---- Products in NTT form ----

Vector product(const Poly& c, const Vector& v);    // algorithm 47
Vector product(const Matrix& M, const Vector& v);  // algorithm 48

}  // namespace mldsa
