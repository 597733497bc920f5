/*
 * Sets up the libcrypto contexts that the process shares, and reads public keys with a given
 * context. defaultProvider() loads the default provider into a context of its own. cryptoLibrary()
 * relays to that provider, adds the legacy provider if it can be loaded, and then runs the
 * registered extensions. Both are built on first use and kept; if building throws, the next call
 * tries again.
 */
#include "cms/base/library.h"

#include <openssl/core_dispatch.h>
#include <openssl/crypto.h>
#include <openssl/decoder.h>
#include <openssl/evp.h>

#include <atomic>
#include <memory>
#include <new>

#include "cms/base/errorqueue.h"
#include "cms/base/presence.h"
#include "cms/base/relay.h"
#include "cms/base/seeds.h"
#include "cms/base/wholelibrary.h"

// The extensions form a list with the newest first. cryptoLibrary() walks it while it builds the
// context, so an extension constructed later is not loaded.
ZVTLibraryExtension::ZVTLibraryExtension(void (*load)(OSSL_LIB_CTX*)) : d_previous(s_last), d_load(load) {
    s_last = this;
}

namespace {

constexpr char defaultRelay[] = "zvt-default";
constinit std::atomic<bool> hasOldCiphers{false};

OSSL_LIB_CTX* keep(ZVTOwnedLibrary library) {
    zvtKeepSeeded(library.get());
    return library.release();
}

}  // namespace

OSSL_PROVIDER* defaultProvider() {
    static OSSL_PROVIDER* const provider = [] {
        OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS, nullptr);  // this registers libcrypto's exit handler, which has to run after ours
        if (hasLibcryptoGone())
            throw std::bad_alloc();
        ZVTPresence::registerExitHandler();
        OSSL_PROVIDER* loaded = nullptr;
        // The provider itself takes algorithms of these kinds from its context, so none of them may be missing.
        keep(makeWholeLibrary({OSSL_OP_DIGEST, OSSL_OP_CIPHER, OSSL_OP_MAC, OSSL_OP_KDF, OSSL_OP_RAND}, [&](OSSL_LIB_CTX* fresh) {
            loaded = OSSL_PROVIDER_load(fresh, "default");
            if (loaded == nullptr)
                throw std::bad_alloc();
        }));
        return loaded;
    }();
    return provider;
}

bool hasLibcryptoGone() {
    return OPENSSL_init_crypto(0, nullptr) != 1;  // libcrypto 4 remains usable until the process has ended
}

OSSL_LIB_CTX* cryptoLibrary() {
    static OSSL_LIB_CTX* const library = [] {
        static const ZVTOffer& offer = *new ZVTOffer(defaultProvider());  // never destroyed, because the context uses it to the end
        return keep(makeWholeLibrary(kindsInUse, [](OSSL_LIB_CTX* fresh) {
            if (!ZVTRelay<defaultRelay>::load(fresh, &offer))
                throw std::bad_alloc();
            hasOldCiphers = OSSL_PROVIDER_load(fresh, "legacy") != nullptr;
            for (const ZVTLibraryExtension* extension = ZVTLibraryExtension::s_last; extension != nullptr; extension = extension->d_previous)
                extension->d_load(fresh);
        }));
    }();
    return library;
}

void retryOldCiphers() {
    OSSL_LIB_CTX* const library = cryptoLibrary();
    if (hasOldCiphers)
        return;
    const ZVTErrorQueueGuard guard;
    // Has to be counted before the provider is loaded, because the count afterwards is measured
    // against it.
    static const int missingBefore = countMissingAlgorithms(library, kindsInUse);  // what the other providers lack, which never changes
    OSSL_PROVIDER* const legacy = OSSL_PROVIDER_load(library, "legacy");
    // Loading can succeed and still leave algorithms missing. With 3 missing before, 3 afterwards
    // keeps the provider, but 4 unloads it, and a later call tries again.
    hasOldCiphers = legacy != nullptr && countMissingAlgorithms(library, kindsInUse) <= missingBefore;
    if (legacy != nullptr && !hasOldCiphers)
        OSSL_PROVIDER_unload(legacy);
}

EVP_PKEY* readPublicKey(OSSL_LIB_CTX* library, const unsigned char* der, std::size_t length) {
    EVP_PKEY* key = nullptr;
    // The decoder stores the key through the pointer given here, so the result of decoding needs
    // no check: key stays null on failure. No key type is named, so the decoders of the context
    // decide which types can be read. The caller owns the key.
    const std::unique_ptr<OSSL_DECODER_CTX, decltype(&OSSL_DECODER_CTX_free)> decoder(
        OSSL_DECODER_CTX_new_for_pkey(&key, "DER", "SubjectPublicKeyInfo", nullptr, EVP_PKEY_PUBLIC_KEY, library, nullptr), OSSL_DECODER_CTX_free);
    if (decoder)
        OSSL_DECODER_from_data(decoder.get(), &der, &length);
    return key;
}
