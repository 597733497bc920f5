#include "cms/crypto/aeadcontext.h"

#include <openssl/core_names.h>
#include <openssl/params.h>
#include <openssl/provider.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>

#include "cms/base/byteorder.h"

namespace {

// The widest loops of ChaCha20 and Poly1305 run only if the given length is a multiple of their steps. All of these steps divide 1024.
constexpr std::size_t widestStep = 1024;

// The additional data of a record up to TLS 1.2: sequence number, type, version, and the length in the last two bytes.
constexpr unsigned recordHeaderLength = 13;

std::array<OSSL_PARAM, 2> octetsAlone(const char* name, void* bytes, std::size_t length) {
    return {{OSSL_PARAM_octet_string(name, bytes, length), OSSL_PARAM_END}};
}

const OSSL_DISPATCH* findImplementation(const EVP_CIPHER* cipher, const OSSL_ALGORITHM* offered) {
    for (; offered != nullptr && offered->algorithm_names != nullptr; ++offered) {
        const std::string_view names = offered->algorithm_names;
        if (EVP_CIPHER_is_a(cipher, std::string(names.substr(0, names.find(':'))).c_str()) == 1)
            return offered->implementation;
    }
    return nullptr;
}

template <class Function>
void take(Function*& function, Function* (*convert)(const OSSL_DISPATCH*), int id, const OSSL_DISPATCH* table) {
    for (; table != nullptr && table->function_id != 0; ++table) {
        if (table->function_id == id)
            function = convert(table);
    }
}

}  // namespace

ZVTKRYCipherFunctions::ZVTKRYCipherFunctions(const EVP_CIPHER* cipher) {
    if (cipher == nullptr)
        return;
    const OSSL_PROVIDER* const owner = EVP_CIPHER_get0_provider(cipher);
    provider = OSSL_PROVIDER_get0_provider_ctx(owner);
    int isTransient = 0;
    const OSSL_ALGORITHM* const offered = OSSL_PROVIDER_query_operation(owner, OSSL_OP_CIPHER, &isTransient);
    const OSSL_DISPATCH* const table = findImplementation(cipher, offered);
    take(make, OSSL_FUNC_cipher_newctx, OSSL_FUNC_CIPHER_NEWCTX, table);
    take(release, OSSL_FUNC_cipher_freectx, OSSL_FUNC_CIPHER_FREECTX, table);
    take(startSealing, OSSL_FUNC_cipher_encrypt_init, OSSL_FUNC_CIPHER_ENCRYPT_INIT, table);
    take(startOpening, OSSL_FUNC_cipher_decrypt_init, OSSL_FUNC_CIPHER_DECRYPT_INIT, table);
    take(update, OSSL_FUNC_cipher_update, OSSL_FUNC_CIPHER_UPDATE, table);
    take(finish, OSSL_FUNC_cipher_final, OSSL_FUNC_CIPHER_FINAL, table);
    take(getParameters, OSSL_FUNC_cipher_get_ctx_params, OSSL_FUNC_CIPHER_GET_CTX_PARAMS, table);
    take(setParameters, OSSL_FUNC_cipher_set_ctx_params, OSSL_FUNC_CIPHER_SET_CTX_PARAMS, table);
    OSSL_PROVIDER_unquery_operation(owner, OSSL_OP_CIPHER, offered);
}

bool ZVTKRYCipherFunctions::isComplete() const {
    return make && release && startSealing && startOpening && update && finish && getParameters && setParameters;
}

ZVTKRYAEADContext::ZVTKRYAEADContext(const ZVTKRYCipherFunctions& functions, Mode mode, ZVTASNCBuffer key, unsigned tagLength, bool seals)
    : d_functions(functions),
      d_state(functions.make(functions.provider), functions.release),
      d_start(seals ? functions.startSealing : functions.startOpening),
      d_mode(mode),
      d_tagLength(tagLength),
      d_seals(seals) {
    // CCM needs the lengths of nonce and tag before the key. The others use 12-byte nonces by default.
    std::size_t ivLength = nonceLength;
    const OSSL_PARAM lengths[] = {OSSL_PARAM_size_t(OSSL_CIPHER_PARAM_AEAD_IVLEN, &ivLength),
                                  OSSL_PARAM_octet_string(OSSL_CIPHER_PARAM_AEAD_TAG, nullptr, tagLength), OSSL_PARAM_END};
    checkCrypto<ZVTKRYException>(d_state && (mode != Mode::ccm || d_start(d_state.get(), nullptr, 0, nullptr, 0, lengths) == 1) &&
                                     d_start(d_state.get(), key.getValue(), key.getLength(), nullptr, 0, nullptr) == 1,
                                 ZVTError::cryptoFailed, "Authenticated cipher");
}

inline bool ZVTKRYAEADContext::updateAtOnce(unsigned char* out, const unsigned char* in, std::size_t length) {
    std::size_t written = 0;
    return d_functions.update(d_state.get(), out, &written, length, in, length) == 1;
}

// CCM must process even an empty text.
inline bool ZVTKRYAEADContext::update(unsigned char* out, const unsigned char* in, std::size_t length) {
    if (length == 0 && d_mode != Mode::ccm)
        return true;
    constexpr std::size_t shortestInSteps = shortText + widestStep;  // so a short record and its tag are never cut
    if (d_mode != Mode::poly1305 || length <= shortestInSteps || length % widestStep == 0)
        return updateAtOnce(out, in, length);
    const std::size_t whole = length - length % widestStep;
    return updateAtOnce(out, in, whole) && updateAtOnce(out + whole, in + whole, length - whole);
}

// Sets the nonce, and then the additional data. Between them, CCM needs the length of the text.
bool ZVTKRYAEADContext::begin(ZVTASNCBuffer nonce, const OSSL_PARAM* parameters, std::size_t textLength, ZVTASNCBuffer aad) {
    d_fixedNonce.reset();
    return d_start(d_state.get(), nullptr, 0, nonce.getValue(), nonceLength, parameters) == 1 &&
           (d_mode != Mode::ccm || updateAtOnce(nullptr, nullptr, textLength)) &&
           (aad.empty() || updateAtOnce(nullptr, aad.getValue(), aad.getLength()));
}

bool ZVTKRYAEADContext::finish() {
    unsigned char nothing = 0;
    std::size_t written = 0;
    return d_functions.finish(d_state.get(), &nothing, &written, 0) == 1;
}

bool ZVTKRYAEADContext::isShortRecord(std::size_t textLength, ZVTASNCBuffer aad) const {
    return d_mode == Mode::poly1305 && textLength <= shortText && aad.getLength() == recordHeaderLength &&
           static_cast<std::size_t>(aad.end()[-2] << 8 | aad.end()[-1]) == textLength;
}

// Stores the nonce without its sequence number in the provider, unless it is there already.
bool ZVTKRYAEADContext::keepFixedNonce(ZVTASNCBuffer nonce, std::uint64_t sequence) {
    const FixedNonce words{loadBigEndian32(nonce.getValue()), loadBigEndian64(nonce.end() - sizeof sequence) ^ sequence};
    if (d_fixedNonce == words)
        return true;
    unsigned char bytes[nonceLength];
    writeRecordNonce(bytes, nonce.getValue(), sequence);
    const bool isKept = d_start(d_state.get(), nullptr, 0, bytes, nonceLength, nullptr) == 1;
    d_fixedNonce = isKept ? std::optional(words) : std::nullopt;
    return isKept;
}

// For short records, ChaCha20-Poly1305 can compute the one-time key, the text and the tag in one call. The provider then XORs the sequence number
// into the nonce. For opening, it expects a header whose length includes the tag.
bool ZVTKRYAEADContext::cryptShortRecord(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) {
    if (!keepFixedNonce(nonce, loadBigEndian64(aad.getValue())))
        return false;
    unsigned char header[recordHeaderLength];
    std::copy_n(aad.begin(), recordHeaderLength, header);
    if (!d_seals) {
        header[recordHeaderLength - 2] = static_cast<unsigned char>(textAndTag.size() >> 8);
        header[recordHeaderLength - 1] = static_cast<unsigned char>(textAndTag.size());
    }
    const auto parameters = octetsAlone(OSSL_CIPHER_PARAM_AEAD_TLS1_AAD, header, recordHeaderLength);
    return d_functions.setParameters(d_state.get(), parameters.data()) == 1 && update(textAndTag.data(), textAndTag.data(), textAndTag.size());
}

bool ZVTKRYAEADContext::seal(ZVTASNCBuffer nonce, ZVTASNCBuffer head, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) noexcept {
    const std::span<unsigned char> text = textAndTag.first(textAndTag.size() - d_tagLength);
    const bool isShort = isShortRecord(text.size(), aad), isInTwoPieces = head.getLength() != text.size();
    if (isShort || d_mode == Mode::ccm || (isInTwoPieces && text.size() <= shortText)) {  // CCM accepts only one piece
        std::copy(head.begin(), head.end(), text.data());
        head = {};
    }
    if (isShort)
        return cryptShortRecord(nonce, textAndTag, aad);
    const std::span<unsigned char> rest = text.subspan(head.getLength());
    auto tag = octetsAlone(OSSL_CIPHER_PARAM_AEAD_TAG, text.data() + text.size(), d_tagLength);
    return begin(nonce, nullptr, text.size(), aad) && (head.empty() || update(text.data(), head.getValue(), head.getLength())) &&
           update(rest.data(), rest.data(), rest.size()) && finish() && d_functions.getParameters(d_state.get(), tag.data()) == 1;
}

bool ZVTKRYAEADContext::open(ZVTASNCBuffer nonce, std::span<unsigned char> head, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) noexcept {
    const std::span<unsigned char> text = textAndTag.first(textAndTag.size() - d_tagLength);
    if (isShortRecord(text.size(), aad))
        return cryptShortRecord(nonce, textAndTag, aad);
    // Only CCM reports a wrong tag in libcrypto's error queue, so only CCM needs the guard. It checks the tag during decryption, the others at the
    // end.
    std::optional<ZVTErrorQueueGuard> guard;
    if (d_mode == Mode::ccm)
        guard.emplace();
    const auto tag = octetsAlone(OSSL_CIPHER_PARAM_AEAD_TAG, text.data() + text.size(), d_tagLength);
    const std::span<unsigned char> rest = text.subspan(head.size());
    return begin(nonce, tag.data(), text.size(), aad) && (head.empty() || update(head.data(), text.data(), head.size())) &&
           update(rest.data(), rest.data(), rest.size()) && (d_mode == Mode::ccm || finish());
}
