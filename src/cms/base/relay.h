#pragma once

#include <openssl/core_dispatch.h>
#include <openssl/provider.h>

#include <list>
#include <map>
#include <string>
#include <vector>

// What a provider of libcrypto offers, to be offered again in a context of this library, but with new names.
//
// The application and the machine's configuration may make an engine the default one for "RSA" or "X25519". libcrypto looks for it by the first
// name of a kind of key, before it looks at the context or at the provider of the key, and would hand it the keys of this library too. No engine is
// found by an object identifier, so here that is the first name. Ciphers and digests are there a second time, under names that no engine knows.
class ZVTOffer {
public:
    enum class Extent { whole, certificateKeys };  // the second: of all decoders and kinds of keys, those for the RSA and EC keys of certificates

    explicit ZVTOffer(OSSL_PROVIDER* provider, Extent extent = Extent::whole);  // which must stay loaded
    const OSSL_ALGORITHM* find(int operation, int* isTransient) const;
    void* context() const { return OSSL_PROVIDER_get0_provider_ctx(d_provider); }

private:
    OSSL_PROVIDER* d_provider;
    std::list<std::string> d_names;
    std::map<int, std::vector<OSSL_ALGORITHM>> d_lists;  // by operation; the others are handed on as they are

    void addAgain(int operation);
};

inline std::string ownNameOf(const char* algorithm) {  // of a cipher or digest, by its first name
    return std::string("zvt-") + algorithm;
}

// A provider that makes such an offer. libcrypto calls it without an object of ours, so each is a class of its own, which its name tells apart.
template <const char* name>
class ZVTRelay {
public:
    static bool load(OSSL_LIB_CTX* library, const ZVTOffer* offer) {  // which is never destroyed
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

// By convention the relay of a provider has its name behind "zvt-". Answers the name of the one that does the work.
const char* nameOfWorker(const OSSL_PROVIDER* provider);
