#pragma once

#include <span>

#include "cms/crypto/factory.h"
#include "state/cipherspec.h"

// The protocol versions as far as keys and records differ. DTLS 1.0 derives its keys as TLS 1.1 does, DTLS 1.2 as TLS 1.2.
enum class ProtocolLevel { SSLV3, TLSV10, TLSV11, TLSV12 };

// P_hash over a keyed digest: label and both seeds count as one seed.
void P_Hash(std::span<std::uint8_t> out, ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2, ZVTKRYDigestAlgorithm& keyedDigest);

// The pseudo-random function of a version. `prfHash` (CipherSpec::Prf_Hash) counts in TLS 1.2 alone. Throws what goes wrong.
void computePRF(ProtocolLevel level, std::uint32_t prfHash, const ZVTKRYAlgorithmFactory& factory, std::span<std::uint8_t> out, ZVTASNCBuffer secret,
                ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2 = {});
