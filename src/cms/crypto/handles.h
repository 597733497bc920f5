#pragma once

#include <memory>

typedef struct evp_pkey_st EVP_PKEY;
typedef struct evp_pkey_ctx_st EVP_PKEY_CTX;
typedef struct evp_cipher_ctx_st EVP_CIPHER_CTX;
typedef struct evp_md_st EVP_MD;
typedef struct evp_md_ctx_st EVP_MD_CTX;

// Owners for libcrypto objects that outlive one function. The types are only declared here, so that our headers do not include those of libcrypto.
struct ZVTHandleFree {
    void operator()(EVP_PKEY* object) const noexcept;
    void operator()(EVP_PKEY_CTX* object) const noexcept;
    void operator()(EVP_CIPHER_CTX* object) const noexcept;
    void operator()(EVP_MD_CTX* object) const noexcept;
};
template <class T>
using ZVTHandle = std::unique_ptr<T, ZVTHandleFree>;
