#pragma once

#include "cms/crypto/key.h"
#include "state/forward.h"

// RSA with PKCS#1 v1.5, as handshakes before TLS 1.2 use it. Each call answers 0, or a code and leaves the output as it was. `own` is the key of
// the connection; keys that are bound to RSA-PSS answer Code::cryptoFailed.

[[nodiscard]] int cms_encryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTBuffer& encrypted);

// MD5 with RSA. The second answers 0 for a wrong signature too: `verified` tells.
[[nodiscard]] int cms_signDataWithPrivate_MD5WithRSA(const SSLHandle& own, ZVTASNCBuffer data, ZVTBuffer& signature);
[[nodiscard]] int cms_verifyData_MD5WithRSA(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTASNCBuffer signature,
                                            bool& verified);

// An RSA key out of two big-endian numbers, in the form that keys of certificates have.
[[nodiscard]] int cms_createPublicKey(ZVTASNCBuffer modulus, ZVTASNCBuffer exponent, ZVTKRYKey& key);
