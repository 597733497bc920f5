/*
 * Builds a separate libcrypto context for the keys in certificates on first use and keeps it until
 * the process ends. If building it throws, the next call tries again.
 */
#include "cms/base/certificatelibrary.h"

#include <openssl/evp.h>

#include <new>
#include <string_view>

#include "cms/base/relay.h"
#include "cms/base/wholelibrary.h"

namespace {

constexpr char certificateRelay[] = "zvt-certificates";

OSSL_LIB_CTX* makeCertificateLibrary() {
    static const ZVTOffer& offer = *new ZVTOffer(defaultProvider(), ZVTOffer::Extent::certificateKeys);  // never destroyed: the context uses it
    const auto load = [](OSSL_LIB_CTX* fresh) {
        if (!ZVTRelay<certificateRelay>::load(fresh, &offer))
            throw std::bad_alloc();
    };
    return makeWholeLibrary({OSSL_OP_DIGEST, OSSL_OP_KEYMGMT, OSSL_OP_SIGNATURE, OSSL_OP_DECODER}, load).release();
}

}  // namespace

OSSL_LIB_CTX* certificateLibrary() {
    static OSSL_LIB_CTX* const library = makeCertificateLibrary();
    return library;
}

// The name of a key's provider tells the context. A key that has no provider goes to
// cryptoLibrary(), as does one from another provider.
OSSL_LIB_CTX* libraryOfKey(const EVP_PKEY* key) {
    const OSSL_PROVIDER* const provider = EVP_PKEY_get0_provider(key);
    return provider != nullptr && std::string_view(OSSL_PROVIDER_get0_name(provider)) == certificateRelay ? certificateLibrary() : cryptoLibrary();
}
