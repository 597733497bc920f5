#pragma once

#include <optional>

#include "cms/crypto/lattice/mldsa.h"

// ML-DSA keys as certificates and key files hold them (RFC 9881). None for a key of another kind, and for one that is damaged.
namespace mldsa {

std::optional<PublicKey> readSubjectPublicKeyInfo(ZVTASNCBuffer der);
std::optional<PrivateKey> readPrivateKeyInfo(ZVTASNCBuffer der);  // with the seed, the expanded key, or both

}  // namespace mldsa
