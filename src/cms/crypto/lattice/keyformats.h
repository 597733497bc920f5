#pragma once

#include <optional>

#include "cms/crypto/lattice/mldsa.h"

// ML-DSA keys in the formats of certificates and key files (RFC 9881). Returns none for other kinds of keys, and for damaged ones.
namespace mldsa {

std::optional<PublicKey> readSubjectPublicKeyInfo(ZVTASNCBuffer der);
std::optional<PrivateKey> readPrivateKeyInfo(ZVTASNCBuffer der);  // with the seed, the expanded key, or both

}  // namespace mldsa
