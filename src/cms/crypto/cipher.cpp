#include <algorithm>

#include "cms/base/memory.h"
#include "cms/crypto/algorithms.h"
#include "cms/crypto/libcrypto.h"

// Ciphers with an IV start anew from it alone; the others, all stream ciphers, need their key again.
ZVTKRYCipherAlgorithm::ZVTKRYCipherAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv, bool decrypts)
    : d_context(std::move(context)),
      d_iv(iv),
      d_blockSize(static_cast<unsigned>(EVP_CIPHER_CTX_get_block_size(d_context.get()))),
      d_decrypts(decrypts) {
    if (d_iv.empty()) {
        d_key.setSensitiveData();
        d_key.append(key);
    }
}

void ZVTKRYCipherAlgorithm::updateInPlace(std::span<unsigned char> data) {
    if (data.size() % d_blockSize != 0)
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Not a whole number of cipher blocks");
    if (d_device && !data.empty() && updateOnDevice(data))
        return;
    int written = 0;
    if (!data.empty() && (EVP_CipherUpdate(d_context.get(), data.data(), &written, data.data(), cryptoLength(data.size())) != 1 ||
                          static_cast<std::size_t>(written) != data.size()))
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Cipher failed");
}

// The chain of blocks is kept in libcrypto's context, so that it can take over at any record.
bool ZVTKRYCipherAlgorithm::updateOnDevice(std::span<unsigned char> data) {
    unsigned char iv[EVP_MAX_IV_LENGTH], nextIV[EVP_MAX_IV_LENGTH];
    const unsigned char* const lastBlock = data.last(d_blockSize).data();
    std::copy_n(lastBlock, d_blockSize, nextIV);
    if (EVP_CIPHER_CTX_get_updated_iv(d_context.get(), iv, d_blockSize) != 1 || !d_device.crypt(data, {iv, d_blockSize}))
        return false;
    if (EVP_CipherInit_ex2(d_context.get(), nullptr, nullptr, d_decrypts ? nextIV : lastBlock, -1, nullptr) != 1)
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Cipher failed");
    return true;
}

void ZVTKRYCipherAlgorithm::restart() {
    if (EVP_CipherInit_ex2(d_context.get(), nullptr, d_key.getValue(), d_iv.getValue(), -1, nullptr) != 1)
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Cipher failed to start anew");
}

void ZVTKRYCipherAlgorithm::processInPlace(std::span<unsigned char> data) {
    restart();
    updateInPlace(data);
}

ZVTBuffer ZVTKRYCipherAlgorithm::copyOf(ZVTASNCBuffer data) const {
    ZVTBuffer copy;
    copy.setSensitiveData(d_decrypts);
    copy.append(data);
    return copy;
}

ZVTBuffer ZVTKRYCipherAlgorithm::update(ZVTASNCBuffer data) {
    ZVTBuffer result = copyOf(data);
    updateInPlace(result.span());
    return result;
}

ZVTBuffer ZVTKRYCipherAlgorithm::process(ZVTASNCBuffer data) {
    ZVTBuffer result = copyOf(data);
    processInPlace(result.span());
    return result;
}

ZVTKRYEncryptionAlgorithm::ZVTKRYEncryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv)
    : ZVTKRYCipherAlgorithm(std::move(context), key, iv, false) {}

ZVTKRYDecryptionAlgorithm::ZVTKRYDecryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv)
    : ZVTKRYCipherAlgorithm(std::move(context), key, iv, true) {}

namespace {
constexpr unsigned nonceLength = 12;
constexpr std::size_t longestRecord = 0x7fffffff;

// Nonce, then what is authenticated only. CCM must be told the length of the text first, and takes no empty call for the rest.
bool begin(EVP_CIPHER_CTX* context, ZVTASNCBuffer nonce, std::size_t textLength, ZVTASNCBuffer aad, bool lengthFirst) {
    int written = 0;
    return EVP_CipherInit_ex2(context, nullptr, nullptr, nonce.getValue(), -1, nullptr) == 1 &&
           (!lengthFirst || EVP_CipherUpdate(context, nullptr, &written, nullptr, static_cast<int>(textLength)) == 1) &&
           (aad.empty() || EVP_CipherUpdate(context, nullptr, &written, aad.getValue(), static_cast<int>(aad.getLength())) == 1);
}
}  // namespace

ZVTKRYAEADEncryptionAlgorithm::ZVTKRYAEADEncryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, unsigned tagLength, bool lengthFirst)
    : d_context(std::move(context)), d_tagLength(tagLength), d_lengthFirst(lengthFirst) {}

void ZVTKRYAEADEncryptionAlgorithm::seal(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) {
    if (nonce.getLength() != nonceLength || textAndTag.size() < d_tagLength || textAndTag.size() > longestRecord || aad.getLength() > longestRecord)
        throwError<ZVTKRYException>(ZVTError::badArgument, "Nonce or text of a wrong length");
    if (d_device.crypt(textAndTag, nonce, aad, d_tagLength))
        return;
    const std::size_t length = textAndTag.size() - d_tagLength;
    unsigned char* const text = textAndTag.data();
    unsigned char* const tag = text + length;
    int written = 0;
    if (!begin(d_context.get(), nonce, length, aad, d_lengthFirst) ||
        ((length != 0 || d_lengthFirst) && EVP_CipherUpdate(d_context.get(), text, &written, text, static_cast<int>(length)) != 1) ||
        EVP_CipherFinal_ex(d_context.get(), tag, &written) != 1 ||
        EVP_CIPHER_CTX_ctrl(d_context.get(), EVP_CTRL_AEAD_GET_TAG, static_cast<int>(d_tagLength), tag) != 1)
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Authenticated encryption failed");
}

ZVTBuffer ZVTKRYAEADEncryptionAlgorithm::process(ZVTASNCBuffer nonce, ZVTASNCBuffer data, ZVTASNCBuffer aad) {
    ZVTBuffer result;
    result.reserve(data.getLength() + d_tagLength);
    result.append(data);
    result.resize(data.getLength() + d_tagLength);
    seal(nonce, result.span(), aad);
    return result;
}

ZVTKRYAEADDecryptionAlgorithm::ZVTKRYAEADDecryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, unsigned tagLength, bool lengthFirst)
    : d_context(std::move(context)), d_tagLength(tagLength), d_lengthFirst(lengthFirst) {}

bool ZVTKRYAEADDecryptionAlgorithm::open(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad) noexcept {
    EVP_CIPHER_CTX* const context = d_context.get();
    bool opened = false;
    if (nonce.getLength() == nonceLength && textAndTag.size() >= d_tagLength && textAndTag.size() <= longestRecord &&
        aad.getLength() <= longestRecord) {
        if (d_device.crypt(textAndTag, nonce, aad, d_tagLength))
            return true;
        ERR_set_mark();
        const std::size_t length = textAndTag.size() - d_tagLength;
        unsigned char* const text = textAndTag.data();
        int written = 0;
        unsigned char rest[16];
        // CCM checks the tag while it decrypts, also an empty text; the others check it at the end.
        opened = EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, static_cast<int>(d_tagLength), text + length) == 1 &&
                 begin(context, nonce, length, aad, d_lengthFirst) &&
                 ((length == 0 && !d_lengthFirst) || EVP_CipherUpdate(context, text, &written, text, static_cast<int>(length)) == 1) &&
                 (d_lengthFirst || EVP_CipherFinal_ex(context, rest, &written) == 1);
        ERR_pop_to_mark();
    }
    if (!opened && !textAndTag.empty())
        zvt_memset(textAndTag.data(), 0, textAndTag.size());  // unverified plaintext stands there
    return opened;
}

ZVTBuffer ZVTKRYAEADDecryptionAlgorithm::process(ZVTASNCBuffer nonce, ZVTASNCBuffer data, ZVTASNCBuffer aad) {
    ZVTBuffer result;
    result.setSensitiveData();
    result.append(data);
    if (!open(nonce, result.span(), aad))
        throwError<ZVTKRYException>(ZVTError::badPadding, "Data is not authentic");
    result.truncate(data.getLength() - d_tagLength);
    return result;
}
