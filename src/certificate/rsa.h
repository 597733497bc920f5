#pragma once

#include "cms/crypto/key.h"
#include "state/forward.h"

// RSA with PKCS#1 v1.5, as used in handshakes before TLS 1.2. All functions return 0, or a code without changing the output. `own` provides the key
// of the connection; keys that are restricted to RSA-PSS return Code::cryptoFailed.

[[nodiscard]] int cms_encryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTBuffer& encrypted);

// MD5 with RSA. cms_verifyData_MD5WithRSA returns 0 even for a wrong signature: check `verified`.
[[nodiscard]] int cms_signDataWithPrivate_MD5WithRSA(const SSLHandle& own, ZVTASNCBuffer data, ZVTBuffer& signature);
[[nodiscard]] int cms_verifyData_MD5WithRSA(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTASNCBuffer signature,
                                            bool& verified);

// Creates an RSA key from two big-endian numbers, in the same form as keys of certificates.
[[nodiscard]] int cms_createPublicKey(ZVTASNCBuffer modulus, ZVTASNCBuffer exponent, ZVTKRYKey& key);
