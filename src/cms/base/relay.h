#pragma once

#include <openssl/core_dispatch.h>
#include <openssl/provider.h>

#include <list>
#include <map>
#include <string>
#include <vector>

// The algorithms of a libcrypto provider, offered again under new names in a context of this library.
//
// This keeps the library's keys away from engines. The application or the system configuration may make an engine the default for "RSA" or "X25519".
// libcrypto looks for an engine by the first name of a key type, before it considers the context or the provider of the key, and would hand it the
// keys of this library too. Engines are never found by object identifier, so the identifier becomes the first name here. Ciphers and digests get a
// second entry, under names that no engine knows.
class ZVTOffer {
public:
    enum class Extent { whole, certificateKeys };  // certificateKeys: offers decoders and key types only for RSA and EC, as in certificates

    explicit ZVTOffer(OSSL_PROVIDER* provider, Extent extent = Extent::whole);  // the provider must stay loaded
    const OSSL_ALGORITHM* find(int operation, int* isTransient) const;
    void* context() const { return OSSL_PROVIDER_get0_provider_ctx(d_provider); }

private:
    OSSL_PROVIDER* d_provider;
    std::list<std::string> d_names;
    std::map<int, std::vector<OSSL_ALGORITHM>> d_lists;  // by operation; operations without an entry are passed on unchanged

    void addAgain(int operation);
};

inline std::string ownNameOf(const char* algorithm) {  // of a cipher or digest, given its first name
    return std::string("zvt-") + algorithm;
}

// A provider whose algorithms are those of a ZVTOffer. libcrypto calls its functions without passing an object of ours. So each relay is a class of
// its own, told apart by its name, and has the offer in a static member.
template <const char* name>
class ZVTRelay {
public:
    static bool load(OSSL_LIB_CTX* library, const ZVTOffer* offer) {  // `offer` must never be destroyed
        s_offer = offer;
        return OSSL_PROVIDER_add_builtin(library, name, start) == 1 && OSSL_PROVIDER_load(library, name) != nullptr;
    }

private:
    static inline const ZVTOffer* s_offer = nullptr;

    static int start(const OSSL_CORE_HANDLE*, const OSSL_DISPATCH*, const OSSL_DISPATCH** functions, void** context) {
        static const OSSL_DISPATCH offered[] = {{OSSL_FUNC_PROVIDER_QUERY_OPERATION, reinterpret_cast<void (*)()>(query)}, {0, nullptr}};
        *functions = offered;
        *context = s_offer->context();
        return 1;
    }
    static const OSSL_ALGORITHM* query(void*, int operation, int* isTransient) { return s_offer->find(operation, isTransient); }
};

// Returns the name of the provider that does the work. A relay in cryptoLibrary() is named after that provider, with "zvt-" before it.
const char* nameOfWorker(const OSSL_PROVIDER* provider);
