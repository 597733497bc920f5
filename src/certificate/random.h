#pragma once

#include "cms/crypto/factory.h"
#include "state/forward.h"

// Both functions are only for data that is sent in the clear, never for keys: the bytes are drawn in advance, and not wiped.
ZVTBuffer RNG_GenRanBytes(unsigned count, const ZVTKRYAlgorithmFactory* factory = nullptr);  // throws if there are none
// Fills the bytes, or returns a code and leaves them unchanged. The context may be null.
[[nodiscard]] int RNG_ProtectedGenRanBytes(ZVTContext* context, unsigned char* out, unsigned count);

// Returns 0, or a code without changing the output.
int cms_encodeData_BASE64(ZVTASNCBuffer data, ZVTBuffer& text, const ZVTKRYAlgorithmFactory* factory = nullptr);
