#pragma once

#include <cstdint>

#include "cms/asn1/structures.h"

// The SignatureCode with which this kind of key signs up to TLS 1.2; RSA-PSS keys count as RSA. SignatureCode::none if these protocols cannot use the
// key.
std::uint32_t getSignatureCode(const ZVTASNAlgorithmID& keyAlgorithm);
