#pragma once

#include <cstddef>

typedef struct evp_pkey_st EVP_PKEY;
typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;
typedef struct ossl_provider_st OSSL_PROVIDER;

// The library's own libcrypto context, with the default and the legacy provider. It is independent of the application: it reads no configuration
// file, shares no providers and gives no keys to engines. It is never freed, because threads may still run when the process ends.
OSSL_LIB_CTX* cryptoLibrary();
OSSL_PROVIDER* defaultProvider();  // libcrypto's default provider, which computes for cryptoLibrary()
// Loads the legacy provider if that has failed before, for instance for want of a file descriptor. If the provider is not installed, each call takes
// a moment to search for it.
void retryOldCiphers();

// True in late exit handlers, which run after libcrypto has been torn down. Existing objects of libcrypto still work then, but no new ones can be
// created.
bool hasLibcryptoGone();

// Reads a public key from a SubjectPublicKeyInfo. Unlike d2i_PUBKEY_ex and d2i_X509, this asks no engine first. Null if no provider can read it.
EVP_PKEY* readPublicKey(OSSL_LIB_CTX* library, const unsigned char* der, std::size_t length);

// A static object of this class adds an algorithm of our own to the context of cryptoLibrary() when that is created.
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
