#include "cms/base/certificatelibrary.h"

#include <openssl/evp.h>

#include <memory>
#include <new>
#include <string_view>

#include "cms/base/relay.h"

namespace {

constexpr char certificateRelay[] = "zvt-certificates";

OSSL_LIB_CTX* makeCertificateLibrary() {
    static const ZVTOffer& offer = *new ZVTOffer(defaultProvider(), ZVTOffer::Extent::certificateKeys);  // never destroyed, like the contexts
    std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)> library(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
    if (!library || !ZVTRelay<certificateRelay>::load(library.get(), &offer))
        throw std::bad_alloc();
    return library.release();
}

}  // namespace

OSSL_LIB_CTX* certificateLibrary() {
    static OSSL_LIB_CTX* const library = makeCertificateLibrary();
    return library;
}

OSSL_LIB_CTX* libraryOfKey(const EVP_PKEY* key) {
    const OSSL_PROVIDER* const provider = EVP_PKEY_get0_provider(key);
    return provider != nullptr && std::string_view(OSSL_PROVIDER_get0_name(provider)) == certificateRelay ? certificateLibrary() : cryptoLibrary();
}
