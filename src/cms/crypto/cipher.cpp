/*
 * Encrypts and decrypts data in place, on an accelerator device if one is attached and takes the
 * data, otherwise through libcrypto. The plain ciphers keep their running state in the libcrypto
 * context, which updateInPlace advances and restart resets. The authenticated ciphers take a nonce
 * with each record: seal and open check the lengths, try the device and then fall back to their
 * context. The variants that return a buffer copy the data and run the in-place call on the copy.
 */
#include <algorithm>

#include "cms/base/memory.h"
#include "cms/crypto/aeadcontext.h"
#include "cms/crypto/algorithms.h"
#include "cms/crypto/libcrypto.h"

// Ciphers with an IV can restart from it; the others, all of them stream ciphers, need their key again.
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
    // Stream ciphers have a block size of 1, so each length passes. With 16-byte blocks, 40 bytes
    // leave a remainder of 8 and throw before the state changes.
    if (data.size() % d_blockSize != 0)
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Not a whole number of cipher blocks");
    // Empty data must not reach updateOnDevice, which takes the last block. After a refusal
    // libcrypto processes the same buffer, so this counts on the device having left the data
    // unchanged.
    if (d_device && !data.empty() && updateOnDevice(data))
        return;
    int written = 0;
    if (!data.empty() && (EVP_CipherUpdate(d_context.get(), data.data(), &written, data.data(), cryptoLength(data.size())) != 1 ||
                          static_cast<std::size_t>(written) != data.size()))
        throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Cipher failed");
}

// The chaining state is kept in libcrypto's context, so that libcrypto can take over at any record.
bool ZVTKRYCipherAlgorithm::updateOnDevice(std::span<unsigned char> data) {
    unsigned char iv[EVP_MAX_IV_LENGTH], nextIV[EVP_MAX_IV_LENGTH];
    const unsigned char* const lastBlock = data.last(d_blockSize).data();
    // In CBC the last ciphertext block is the next IV. Decryption overwrites it with plaintext, so
    // it is saved beforehand; encryption produces it in crypt, so lastBlock is read afterwards.
    // With 48 bytes and 16-byte blocks, it is bytes 32 to 47 either way.
    std::copy_n(lastBlock, d_blockSize, nextIV);
    if (EVP_CIPHER_CTX_get_updated_iv(d_context.get(), iv, d_blockSize) != 1 || !d_device.crypt(data, {iv, d_blockSize}))
        return false;
    // The null cipher and key and the -1 keep the present settings. A failure has to throw instead
    // of returning false: the data is already transformed, and updateInPlace would run it through
    // libcrypto a second time.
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

ZVTKRYEncryptionAlgorithm::ZVTKRYEncryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv)
    : ZVTKRYCipherAlgorithm(std::move(context), key, iv, false) {}

ZVTKRYDecryptionAlgorithm::ZVTKRYDecryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv)
    : ZVTKRYCipherAlgorithm(std::move(context), key, iv, true) {}

namespace {
bool haveSoundLengths(ZVTASNCBuffer nonce, std::size_t textAndTag, std::size_t atLeast, ZVTASNCBuffer aad) {
    constexpr std::size_t longestRecord = 0x7fffffff;
    return nonce.getLength() == ZVTKRYAEADContext::nonceLength && textAndTag >= atLeast && textAndTag <= longestRecord &&
           aad.getLength() <= longestRecord;
}
}  // namespace

ZVTKRYAEADEncryptionAlgorithm::ZVTKRYAEADEncryptionAlgorithm(std::unique_ptr<ZVTKRYAEADContext> context)
    : d_context(std::move(context)), d_tagLength(d_context->getTagLength()) {}
ZVTKRYAEADEncryptionAlgorithm::~ZVTKRYAEADEncryptionAlgorithm() = default;

void ZVTKRYAEADEncryptionAlgorithm::seal(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad, ZVTASNCBuffer head) {
    if (!haveSoundLengths(nonce, textAndTag.size(), std::size_t{head.getLength()} + d_tagLength, aad))
        throwError<ZVTKRYException>(ZVTError::badArgument, "Nonce or text of a wrong length");
    if (d_device) {
        // The device works on one contiguous buffer, so the head has to be put in front of the
        // rest. If the device refuses, the context still receives the head separately.
        std::ranges::copy(head, textAndTag.begin());
        if (d_device.crypt(textAndTag, nonce, aad, d_tagLength))
            return;
    }
    if (!d_context->seal(nonce, head, textAndTag, aad))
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

ZVTKRYAEADDecryptionAlgorithm::ZVTKRYAEADDecryptionAlgorithm(std::unique_ptr<ZVTKRYAEADContext> context)
    : d_context(std::move(context)), d_tagLength(d_context->getTagLength()) {}
ZVTKRYAEADDecryptionAlgorithm::~ZVTKRYAEADDecryptionAlgorithm() = default;

std::span<unsigned char> ZVTKRYAEADDecryptionAlgorithm::placeHead(std::span<unsigned char> room, std::size_t length, std::size_t textLength) const {
    return room.first(length <= room.size() && !d_device && d_context->takesHead(length, textLength) ? length : 0);
}

bool ZVTKRYAEADDecryptionAlgorithm::open(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad,
                                         std::span<unsigned char> head) noexcept {
    // The length check comes first, so that subtracting the tag length cannot wrap around.
    // placeHead returns the whole head or nothing; a head that cannot be used therefore makes the
    // sizes differ and the record fail, while an empty head passes.
    const bool isSound = haveSoundLengths(nonce, textAndTag.size(), head.size() + d_tagLength, aad) &&
                         placeHead(head, head.size(), textAndTag.size() - d_tagLength).size() == head.size();
    // A false from the device is not final, because the context tries the record next.
    if (isSound && (d_device.crypt(textAndTag, nonce, aad, d_tagLength) || d_context->open(nonce, head, textAndTag, aad)))
        return true;
    // Wrong lengths lead here too, so after a false result the ciphertext is gone and cannot be
    // tried again.
    zvt_memset(head.data(), 0, head.size());  // both contain unverified plaintext
    zvt_memset(textAndTag.data(), 0, textAndTag.size());
    return false;
}

ZVTBuffer ZVTKRYAEADDecryptionAlgorithm::process(ZVTASNCBuffer nonce, ZVTASNCBuffer data, ZVTASNCBuffer aad) {
    ZVTBuffer result;
    result.setSensitiveData();
    result.append(data);
    if (!open(nonce, result.span(), aad))
        throwError<ZVTKRYException>(ZVTError::badPadding, "Data is not authentic");
    // open has succeeded, so the data is at least as long as the tag and the difference cannot
    // wrap around.
    result.truncate(data.getLength() - d_tagLength);
    return result;
}
