#include "cms/base/certificatelibrary.h"

#include <openssl/core_dispatch.h>
#include <openssl/evp.h>
#include <openssl/provider.h>

#include <memory>
#include <new>
#include <string_view>
#include <vector>

namespace {

constexpr const char* narrowProviderName = "zvt-certificates";

// Of the algorithms of one operation, those for RSA and EC keys that have this in their properties. With the empty one that ends such a list.
std::vector<OSSL_ALGORITHM> selectUsual(const OSSL_PROVIDER* provider, int operation, std::string_view property = {}) {
    std::vector<OSSL_ALGORITHM> selected;
    int isTransient = 0;
    const OSSL_ALGORITHM* offered = OSSL_PROVIDER_query_operation(provider, operation, &isTransient);
    for (; offered != nullptr && offered->algorithm_names != nullptr; ++offered) {
        const std::string_view names = offered->algorithm_names, kind = names.substr(0, names.find(':'));
        if ((kind == "RSA" || kind == "EC") && std::string_view(offered->property_definition).find(property) != std::string_view::npos)
            selected.push_back(*offered);
    }
    selected.push_back({});
    return selected;
}

// A provider that hands on the algorithms of the default one.
class NarrowProvider {
public:
    static const NarrowProvider& instance() {
        static const NarrowProvider& provider = *new NarrowProvider;  // never destroyed, like the contexts
        return provider;
    }

    static int start(const OSSL_CORE_HANDLE*, const OSSL_DISPATCH*, const OSSL_DISPATCH** offered, void** context) {
        static const OSSL_DISPATCH functions[] = {{OSSL_FUNC_PROVIDER_QUERY_OPERATION, reinterpret_cast<void (*)()>(query)}, {0, nullptr}};
        *offered = functions;
        *context = OSSL_PROVIDER_get0_provider_ctx(instance().d_whole);
        return 1;
    }

private:
    OSSL_PROVIDER* d_whole;
    std::vector<OSSL_ALGORITHM> d_decoders, d_keyKinds;

    NarrowProvider() : d_whole(OSSL_PROVIDER_load(cryptoLibrary(), "default")) {
        if (d_whole == nullptr)
            throw std::bad_alloc();
        d_decoders = selectUsual(d_whole, OSSL_OP_DECODER, "SubjectPublicKeyInfo");
        d_keyKinds = selectUsual(d_whole, OSSL_OP_KEYMGMT);
    }

    static const OSSL_ALGORITHM* query(void*, int operation, int* isTransient) {
        *isTransient = 0;
        if (operation == OSSL_OP_DECODER)
            return instance().d_decoders.data();
        if (operation == OSSL_OP_KEYMGMT)
            return instance().d_keyKinds.data();
        return OSSL_PROVIDER_query_operation(instance().d_whole, operation, isTransient);
    }
};

OSSL_LIB_CTX* makeCertificateLibrary() {
    NarrowProvider::instance();  // made here, where an exception may pass
    std::unique_ptr<OSSL_LIB_CTX, decltype(&OSSL_LIB_CTX_free)> library(OSSL_LIB_CTX_new(), OSSL_LIB_CTX_free);
    if (!library || OSSL_PROVIDER_add_builtin(library.get(), narrowProviderName, NarrowProvider::start) != 1 ||
        OSSL_PROVIDER_load(library.get(), narrowProviderName) == nullptr)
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
    return provider != nullptr && std::string_view(OSSL_PROVIDER_get0_name(provider)) == narrowProviderName ? certificateLibrary() : cryptoLibrary();
}
