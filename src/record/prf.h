#pragma once

#include <span>

#include "cms/crypto/factory.h"
#include "state/cipherspec.h"

// The protocol versions, as far as their keys and records differ. DTLS 1.0 derives its keys like TLS 1.1, DTLS 1.2 like TLS 1.2.
enum class ProtocolLevel { SSLV3, TLSV10, TLSV11, TLSV12 };

// P_hash over a keyed digest: label and both seeds count as one seed.
void P_Hash(std::span<std::uint8_t> out, ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2, ZVTKRYDigestAlgorithm& keyedDigest);

// The pseudo-random function of a version. `prfHash` (CipherSpec::Prf_Hash) is used only in TLS 1.2. Throws on failure.
void computePRF(ProtocolLevel level, std::uint32_t prfHash, const ZVTKRYAlgorithmFactory& factory, std::span<std::uint8_t> out, ZVTASNCBuffer secret,
                ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2 = {});
