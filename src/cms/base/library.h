#pragma once

#include <cstddef>

typedef struct evp_pkey_st EVP_PKEY;
typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;
typedef struct ossl_provider_st OSSL_PROVIDER;

// The layer's own libcrypto context, with the default and the legacy provider. It reads no configuration file, its providers are not
// those of the application, no engine gets its keys, and it is never freed: threads may still run when the process ends.
OSSL_LIB_CTX* cryptoLibrary();
OSSL_PROVIDER* defaultProvider();  // the one that works for it
// The legacy provider may be missing because a file could not be opened just then. Where it is not there at all, this takes a moment each time.
void retryOldCiphers();

// At the end of the process, late exit handlers find libcrypto gone. What has been set up before still works there, but nothing new can be had.
bool hasLibcryptoGone();

// A public key out of a SubjectPublicKeyInfo. Unlike d2i_PUBKEY_ex and d2i_X509, this asks no engine first. Null when no provider reads it.
EVP_PKEY* readPublicKey(OSSL_LIB_CTX* library, const unsigned char* der, std::size_t length);

// A static object of this class adds an algorithm of our own to that context, at the time when the context is made.
class ZVTLibraryExtension {
public:
    static constexpr int beforeOtherObjects = 101;  // the first init_priority that is not the compiler's own

    explicit ZVTLibraryExtension(void (*load)(OSSL_LIB_CTX*));

private:
    friend OSSL_LIB_CTX* cryptoLibrary();
    static inline const ZVTLibraryExtension* s_last = nullptr;
    const ZVTLibraryExtension* d_previous;
    void (*d_load)(OSSL_LIB_CTX*);
};
