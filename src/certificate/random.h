#pragma once

#include "cms/crypto/factory.h"
#include "state/forward.h"

// Both are for what goes out in the clear, never for keys: the bytes are drawn ahead, and nobody wipes them.
ZVTBuffer RNG_GenRanBytes(unsigned count, const ZVTKRYAlgorithmFactory* factory = nullptr);  // throws when there are none
// Fills the bytes, or answers a code and leaves them as they were. The context may be null.
[[nodiscard]] int RNG_ProtectedGenRanBytes(ZVTContext* context, unsigned char* out, unsigned count);

// 0, or a code with the output as it was.
int cms_encodeData_BASE64(ZVTASNCBuffer data, ZVTBuffer& text, const ZVTKRYAlgorithmFactory* factory = nullptr);
