#pragma once

#include <openssl/core_dispatch.h>

#include <cstdint>
#include <optional>
#include <span>
#include <utility>

#include "cms/base/buffer.h"
#include "cms/crypto/libcrypto.h"

// The functions through which a provider of libcrypto offers one cipher.
struct ZVTKRYCipherFunctions {
    ZVTKRYCipherFunctions() = default;
    explicit ZVTKRYCipherFunctions(const EVP_CIPHER* cipher);  // may be null
    bool isComplete() const;

    void* provider = nullptr;
    OSSL_FUNC_cipher_newctx_fn* make = nullptr;
    OSSL_FUNC_cipher_freectx_fn* release = nullptr;
    OSSL_FUNC_cipher_encrypt_init_fn* startSealing = nullptr;
    OSSL_FUNC_cipher_decrypt_init_fn* startOpening = nullptr;
    OSSL_FUNC_cipher_update_fn* update = nullptr;
    OSSL_FUNC_cipher_final_fn* finish = nullptr;
    OSSL_FUNC_cipher_get_ctx_params_fn* getParameters = nullptr;
    OSSL_FUNC_cipher_set_ctx_params_fn* setParameters = nullptr;
};

// An authenticated cipher with its key set, for one direction. It calls the provider's functions directly: the EVP functions look up parameters by
// name for each nonce and tag, which takes longer than encrypting a short record.
class ZVTKRYAEADContext {
public:
    enum class Mode { gcm, ccm, poly1305 };
    static constexpr unsigned nonceLength = 12;

    ZVTKRYAEADContext(const ZVTKRYCipherFunctions& functions, Mode mode, ZVTASNCBuffer key, unsigned tagLength, bool seals);
    unsigned getTagLength() const { return d_tagLength; }

    // The caller has checked the lengths. The first bytes of the text come from `head` in `seal`, and go there in `open`.
    bool seal(ZVTASNCBuffer nonce, ZVTASNCBuffer head, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) noexcept;
    bool open(ZVTASNCBuffer nonce, std::span<unsigned char> head, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) noexcept;

    // Whether `open` accepts a head of this length for this text.
    bool takesHead(std::size_t length, std::size_t textLength) const {
        return d_mode != Mode::ccm && (textLength > shortText || (d_mode == Mode::gcm && length == textLength));
    }

private:
    // Texts up to this length are copied and encrypted in one piece, which costs less than a second call.
    static constexpr std::size_t shortText = 2048;
    using FixedNonce = std::pair<std::uint32_t, std::uint64_t>;  // a nonce without its record number, in words that are quick to compare

    const ZVTKRYCipherFunctions& d_functions;
    std::unique_ptr<void, OSSL_FUNC_cipher_freectx_fn*> d_state;
    OSSL_FUNC_cipher_encrypt_init_fn* d_start;
    Mode d_mode;
    unsigned d_tagLength;
    bool d_seals;
    std::optional<FixedNonce> d_fixedNonce;  // what the provider still holds from the last short record

    bool updateAtOnce(unsigned char* out, const unsigned char* in, std::size_t length);
    bool update(unsigned char* out, const unsigned char* in, std::size_t length);
    bool begin(ZVTASNCBuffer nonce, const OSSL_PARAM* parameters, std::size_t textLength, ZVTASNCBuffer aad);
    bool finish();
    bool isShortRecord(std::size_t textLength, ZVTASNCBuffer aad) const;
    bool keepFixedNonce(ZVTASNCBuffer nonce, std::uint64_t sequence);
    bool cryptShortRecord(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad);
};
