#pragma once

#include "cms/base/library.h"

namespace mldsa {

// Teaches a context of libcrypto to decode ML-DSA keys, and to sign and verify with them. They are then keys like any other: key files,
// certificate paths and revocation need no second set of rules.
//
// libcrypto finds the signature of a certificate in its table of object identifiers, of which a process has only one. So the three
// identifiers become known to the application too, by their usual names; the algorithm does not.
void loadProvider(OSSL_LIB_CTX* library);

}  // namespace mldsa
