#pragma once

// What the sources of this layer share in their use of libcrypto. No public header includes this file.

#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <new>

#include "cms/base/errorqueue.h"
#include "cms/base/exception.h"
#include "cms/base/library.h"
#include "cms/crypto/fips.h"
#include "cms/crypto/handles.h"

template <auto free>
struct ZVTFreeWith {
    template <class T>
    void operator()(T* object) const noexcept {
        free(object);
    }
};
template <class T, auto free>
using ZVTOwned = std::unique_ptr<T, ZVTFreeWith<free>>;

// For libcrypto functions that fail only for lack of memory.
template <class T>
T* checkAllocated(T* object) {
    if (object == nullptr)
        throw std::bad_alloc();
    return object;
}

// A description of the failure, followed by the text of libcrypto's last error.
ZVTString libcryptoError(const char* what);

template <class E = ZVTException>
inline void checkCrypto(bool succeeded, int code, const char* what, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (!succeeded)
        throwError<E>(code, libcryptoError(what), 0, file, line);
}

// With fips, only the FIPS provider is used.
inline const char* providerQuery(bool fips) {
    return fips ? "fips=yes" : nullptr;
}

// Creates a context for a kind of key, named by its object identifier: for any other name, libcrypto would ask the application's engines first.
inline ZVTHandle<EVP_PKEY_CTX> contextForKind(std::string_view identifier, bool fips) {
    return ZVTHandle<EVP_PKEY_CTX>(EVP_PKEY_CTX_new_from_name(cryptoLibrary(fips), identifier.data(), providerQuery(fips)));
}

// Each digest is fetched once and kept. hash: 1 MD5, 2 SHA-1, 3 SHA-224, 4 SHA-256, 5 SHA-384, 6 SHA-512. Returns null if no provider offers it.
const EVP_MD* fetchedDigest(int hash, bool fips);
// The digest for computing hashes. It is fetched under a name of our own, so engines of the application cannot take it over. Signatures and
// certificates need fetchedDigest, because they look for a digest by its usual name.
const EVP_MD* ownDigest(int hash, bool fips);

// libcrypto uses int for lengths.
inline int cryptoLength(std::size_t length) {
    if (length > 0x7fffffff)
        throwError<ZVTKRYException>(ZVTError::badArgument, "Data too long");
    return static_cast<int>(length);
}
