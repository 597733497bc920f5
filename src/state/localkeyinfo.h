#pragma once

#include <cstdint>

#include "cms/asn1/structures.h"

// The SignatureCode that a key of this kind signs with up to TLS 1.2; RSA-PSS keys count as RSA. none: no key of these protocols.
std::uint32_t getSignatureCode(const ZVTASNAlgorithmID& keyAlgorithm);
