#pragma once

#include "cms/base/library.h"

typedef struct evp_pkey_st EVP_PKEY;

// libcrypto 3.0 searches all decoders of the context for each key that it reads, which takes longer than verifying a signature. This context computes
// with the default provider of cryptoLibrary(), but has only the decoders for RSA and EC keys, as found in certificates.
OSSL_LIB_CTX* certificateLibrary();

// Returns certificateLibrary() or cryptoLibrary(): the one that can use the key without copying it first.
OSSL_LIB_CTX* libraryOfKey(const EVP_PKEY* key);
