#include "cms/crypto/libcrypto.h"

#include <array>

#include "cms/base/relay.h"

void ZVTHandleFree::operator()(EVP_PKEY* object) const noexcept {
    EVP_PKEY_free(object);
}
void ZVTHandleFree::operator()(EVP_PKEY_CTX* object) const noexcept {
    EVP_PKEY_CTX_free(object);
}
void ZVTHandleFree::operator()(EVP_CIPHER_CTX* object) const noexcept {
    EVP_CIPHER_CTX_free(object);
}
void ZVTHandleFree::operator()(EVP_MD_CTX* object) const noexcept {
    EVP_MD_CTX_free(object);
}

ZVTString libcryptoError(const char* what) {
    ZVTString text(what);
    if (unsigned long error = ERR_peek_last_error(); error != 0) {
        char reason[256];
        ERR_error_string_n(error, reason, sizeof reason);
        text += ": ";
        text += reason;
    }
    return text;
}

namespace {
using Digests = std::array<const EVP_MD*, 7>;

Digests fetchDigests(bool fips, bool areOwn) {
    ZVTErrorQueueGuard guard;
    Digests digests{};
    int hash = 0;
    for (const char* name : {"MD5", "SHA1", "SHA2-224", "SHA2-256", "SHA2-384", "SHA2-512"})
        digests[static_cast<std::size_t>(++hash)] = EVP_MD_fetch(cryptoLibrary(fips), areOwn ? ownNameOf(name).c_str() : name, providerQuery(fips));
    return digests;
}

template <bool areOwn>
const EVP_MD* findDigest(int hash, bool fips) {
    if (hash < 1 || hash > 6)
        return nullptr;
    if (fips) {
        static const Digests fromFips = fetchDigests(true, areOwn);
        return fromFips[static_cast<std::size_t>(hash)];
    }
    static const Digests fromAny = fetchDigests(false, areOwn);
    return fromAny[static_cast<std::size_t>(hash)];
}
}  // namespace

const EVP_MD* fetchedDigest(int hash, bool fips) {
    return findDigest<false>(hash, fips);
}
const EVP_MD* ownDigest(int hash, bool fips) {
    return findDigest<true>(hash, fips);
}
