#include "cms/base/library.h"

#include <openssl/crypto.h>
#include <openssl/decoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <atomic>
#include <memory>
#include <new>

#include "cms/base/presence.h"
#include "cms/base/relay.h"

ZVTLibraryExtension::ZVTLibraryExtension(void (*load)(OSSL_LIB_CTX*)) : d_previous(s_last), d_load(load) {
    s_last = this;
}

namespace {

constexpr char defaultRelay[] = "zvt-default";
constinit std::atomic<bool> isLibcryptoGone{false};
using Library = std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)>;

}  // namespace

OSSL_PROVIDER* defaultProvider() {
    static OSSL_PROVIDER* const provider = [] {
        OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS, nullptr);  // this registers its exit handler, which has to run after ours
#if OPENSSL_VERSION_MAJOR < 4
        // Later ones stay whole until the process has ended.
        OPENSSL_atexit([] { isLibcryptoGone = true; });
#endif
        ZVTPresence::registerExitHandler();
        Library library(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
        OSSL_PROVIDER* const loaded = library ? OSSL_PROVIDER_load(library.get(), "default") : nullptr;
        if (loaded == nullptr)
            throw std::bad_alloc();
        library.release();
        return loaded;
    }();
    return provider;
}

bool hasLibcryptoGone() {
    return isLibcryptoGone.load(std::memory_order_relaxed);
}

OSSL_LIB_CTX* cryptoLibrary() {
    static OSSL_LIB_CTX* const library = [] {
        static const ZVTOffer& offer = *new ZVTOffer(defaultProvider());  // never destroyed, like the contexts
        Library fresh(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
        if (!fresh || !ZVTRelay<defaultRelay>::load(fresh.get(), &offer))
            throw std::bad_alloc();
        ERR_set_mark();
        OSSL_PROVIDER_load(fresh.get(), "legacy");  // without it the old ciphers are missing
        for (const ZVTLibraryExtension* extension = ZVTLibraryExtension::s_last; extension != nullptr; extension = extension->d_previous)
            extension->d_load(fresh.get());
        ERR_pop_to_mark();
        return fresh.release();
    }();
    return library;
}

EVP_PKEY* readPublicKey(OSSL_LIB_CTX* library, const unsigned char* der, std::size_t length) {
    EVP_PKEY* key = nullptr;
    const std::unique_ptr<OSSL_DECODER_CTX, decltype(&OSSL_DECODER_CTX_free)> decoder(
        OSSL_DECODER_CTX_new_for_pkey(&key, "DER", "SubjectPublicKeyInfo", nullptr, EVP_PKEY_PUBLIC_KEY, library, nullptr), OSSL_DECODER_CTX_free);
    if (decoder)
        OSSL_DECODER_from_data(decoder.get(), &der, &length);
    return key;
}
