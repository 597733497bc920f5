/*
 * Frees libcrypto's objects for the handles that own them, turns its last error into text and
 * keeps fetched digests. Both digest functions share findDigest, whose template argument decides
 * the name to fetch.
 */
#include "cms/crypto/libcrypto.h"

#include "cms/base/kept.h"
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
    // Peeking leaves the error in the queue. With an empty queue, the text is the bare
    // description.
    if (unsigned long error = ERR_peek_last_error(); error != 0) {
        char reason[256];
        ERR_error_string_n(error, reason, sizeof reason);
        text += ": ";
        text += reason;
    }
    return text;
}

namespace {
constexpr const char* digestNames[] = {"MD5", "SHA1", "SHA2-224", "SHA2-256", "SHA2-384", "SHA2-512"};

template <bool areOwn>
const EVP_MD* findDigest(int hash, bool fips) {
    // Hash 4 reads index 3, SHA2-256, while 0 and 7 give null.
    constexpr int count = std::size(digestNames);
    if (hash < 1 || hash > count)
        return nullptr;
    using Digest = ZVTKept<EVP_MD, ZVTFreeWith<EVP_MD_free>>;
    // Each instantiation has its own two tables, so a digest fetched under our own name is not
    // handed out where the usual name is needed.
    static constinit Digest fromFips[count], fromAny[count];
    return (fips ? fromFips : fromAny)[hash - 1].get([&] {
        const ZVTErrorQueueGuard guard;
        const char* const name = digestNames[hash - 1];
        return ZVTOwned<EVP_MD, EVP_MD_free>(EVP_MD_fetch(cryptoLibrary(fips), areOwn ? ownNameOf(name).c_str() : name, providerQuery(fips)));
    });
}
}  // namespace

const EVP_MD* fetchedDigest(int hash, bool fips) {
    return findDigest<false>(hash, fips);
}
const EVP_MD* ownDigest(int hash, bool fips) {
    return findDigest<true>(hash, fips);
}
