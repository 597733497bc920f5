#pragma once

#include "cms/crypto/key.h"
#include "codec/stream/data.h"
#include "state/forward.h"

// RSA with PKCS#1 v1.5, as handshakes before TLS 1.2 use it. Each call answers 0, or a code and leaves the output as it was. `own` is the key of
// the connection; keys that are bound to RSA-PSS answer -36.

[[nodiscard]] int cms_encryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTBuffer& encrypted);
// With useTemporaryKey, the short key that the connection has announced decrypts in place of its own.
[[nodiscard]] int cms_decryptDataWithPrivate_RSAPKCS(const SSLHandle& own, bool useTemporaryKey, ZVTASNCBuffer encrypted, ZVTBuffer& data);
[[nodiscard]] int cms_decryptDataWithPrivate_RSAPKCS(const SSLHandle& own, bool useTemporaryKey, ZVTASNCBuffer encrypted, zvtsslData& data);

// Signatures over a hash as it stands, without a DigestInfo; the second gives back what was signed.
[[nodiscard]] int cms_encryptDataWithPrivate_RSAPKCS(const SSLHandle& own, ZVTASNCBuffer hash, ZVTBuffer& signature);
[[nodiscard]] int cms_decryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer signature, ZVTBuffer& hash);

// MD5 with RSA. The second answers 0 for a wrong signature too: `verified` tells.
[[nodiscard]] int cms_signDataWithPrivate_MD5WithRSA(const SSLHandle& own, ZVTASNCBuffer data, ZVTBuffer& signature);
[[nodiscard]] int cms_verifyData_MD5WithRSA(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTASNCBuffer signature,
                                            bool& verified);

// An RSA key out of two big-endian numbers, in the form that keys of certificates have.
[[nodiscard]] int cms_createPublicKey(ZVTASNCBuffer modulus, ZVTASNCBuffer exponent, ZVTKRYKey& key);
