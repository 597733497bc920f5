#pragma once

#include "cms/base/library.h"

typedef struct evp_pkey_st EVP_PKEY;

// For each key that it reads, libcrypto 3.0 sorts through every decoder of the context, which takes longer than checking a signature. This
// context computes with the default provider of cryptoLibrary(), but knows only RSA and EC keys, as certificates have them.
OSSL_LIB_CTX* certificateLibrary();

// The context, of these two, in which a key serves without being copied first.
OSSL_LIB_CTX* libraryOfKey(const EVP_PKEY* key);
