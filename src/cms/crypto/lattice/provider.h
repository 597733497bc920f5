#pragma once

#include "cms/base/library.h"

namespace mldsa {

// Enables a libcrypto context to decode ML-DSA keys, and to sign and verify with them. They can then be used like any other keys, so that key files,
// certificate paths and revocation need no special code.
//
// libcrypto finds the signature algorithm of a certificate in its table of object identifiers, and a process has only one such table. So the
// application sees the three identifiers too, under their usual names, but not the algorithm.
void loadProvider(OSSL_LIB_CTX* library);

}  // namespace mldsa
