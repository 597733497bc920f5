#include "cms/base/library.h"

#include <new>

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/provider.h>

ZVTLibraryExtension::ZVTLibraryExtension(void (*load)(OSSL_LIB_CTX*)) : d_previous(s_last), d_load(load) {
    s_last = this;
}

OSSL_LIB_CTX* cryptoLibrary() {
    static OSSL_LIB_CTX* const library = [] {
        OSSL_LIB_CTX* fresh = OSSL_LIB_CTX_new();
        if (fresh == nullptr)
            throw std::bad_alloc();
        // Once a provider is loaded by name, the default one no longer comes by itself. Without the legacy one the old ciphers are missing.
        ERR_set_mark();
        OSSL_PROVIDER_load(fresh, "default");
        OSSL_PROVIDER_load(fresh, "legacy");
        for (const ZVTLibraryExtension* extension = ZVTLibraryExtension::s_last; extension != nullptr; extension = extension->d_previous)
            extension->d_load(fresh);
        ERR_pop_to_mark();
        return fresh;
    }();
    return library;
}
