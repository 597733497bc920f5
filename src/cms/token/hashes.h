/*
 * Ties each hash number of the library to its name, OID and PKCS#11 constants, so that digests,
 * signatures and PSS parameters draw on one table.
 */
#pragma once

#include <string_view>

#include "cms/token/driver.h"

struct ZVTPKCS11Hash {
    int number;  // as in make_SignatureAlgorithm
    const char* name;
    std::string_view oid;
    CK_MECHANISM_TYPE mechanism;
    // MD5 has 0 here, as it has no mask function.
    CK_ULONG maskFunction;  // of RSA-PSS
};
inline constexpr ZVTPKCS11Hash tokenHashes[] = {
    {1, "MD5", "1.2.840.113549.2.5", CKM_MD5, 0},
    {2, "SHA1", "1.3.14.3.2.26", CKM_SHA_1, CKG_MGF1_SHA1},
    {3, "SHA224", "2.16.840.1.101.3.4.2.4", CKM_SHA224, CKG_MGF1_SHA224},
    {4, "SHA256", "2.16.840.1.101.3.4.2.1", CKM_SHA256, CKG_MGF1_SHA256},
    {5, "SHA384", "2.16.840.1.101.3.4.2.2", CKM_SHA384, CKG_MGF1_SHA384},
    {6, "SHA512", "2.16.840.1.101.3.4.2.3", CKM_SHA512, CKG_MGF1_SHA512},
};
