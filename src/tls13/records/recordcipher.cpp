/*
 * Keeps one AEAD context and one IV for each direction, and uses them to seal and open TLS 1.3
 * records. initEncrypt and initDecrypt must run before Encrypt and Decrypt, and run again for a
 * new key. The caller supplies the sequence number of each record; as the nonce is made from it
 * and the IV, a number must not repeat under one key.
 */
#include "tls13/records/recordcipher.h"

#include <algorithm>

#include "cms/base/byteorder.h"

namespace {

template <class T>
std::unique_ptr<T> demand(std::unique_ptr<T> made) {
    // A factory that returns null fails here, while the key is being set, and not at the first
    // record.
    if (!made)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    return made;
}

// Creates a cipher of the suite's kind, for either direction.
template <class T, auto GCM, auto ChaCha20, auto CCM>
std::unique_ptr<T> make(const tls13CipherSuite& suite, ZVTASNCBuffer key, const ZVTKRYAlgorithmFactory& factory) {
    // The remaining kinds in the switch below are all AES, so only ChaCha20 needs its own key
    // algorithm.
    const int algorithm = suite.cipherKind == tls13CipherSuite::ChaCha20Poly1305 ? ZVTKRYKey::ChaCha20 : ZVTKRYKey::AES;
    const ZVTKRYKey secret(ZVTKRYKey::secretKey, algorithm, ZVTKRYKey::raw, key);
    switch (suite.cipherKind) {
        case tls13CipherSuite::AES128GCM:
        case tls13CipherSuite::AES256GCM:
            return demand((factory.*GCM)(secret));
        case tls13CipherSuite::ChaCha20Poly1305:
            return demand((factory.*ChaCha20)(secret));
        case tls13CipherSuite::AES128CCM:
        case tls13CipherSuite::AES128CCM8:
            // Both CCM suites share this branch and differ in the tag length, which therefore has
            // to be passed on.
            return demand((factory.*CCM)(secret, static_cast<int>(suite.tagLength)));
        default:
            throwError<ZVTKRYException>(ZVTError::notOffered);
    }
}

}  // namespace

void tls13KRY::initEncrypt(const tls13CipherSuite& suite, ZVTASNCBuffer key, ZVTASNCBuffer iv, const ZVTKRYAlgorithmFactory& factory) {
    using Factory = ZVTKRYAlgorithmFactory;
    // If make throws, the assignment does not happen, and the previous cipher and IV stay
    // together.
    d_sealer = make<ZVTKRYAEADEncryptionAlgorithm, &Factory::make_AESGCM_EncryptionAlgorithm, &Factory::make_CHACHA20POLY1305_EncryptionAlgorithm,
                    &Factory::make_AESCCM_EncryptionAlgorithm>(suite, key, factory);
    std::ranges::copy(iv.sub(0, 12), d_writeIV.begin());
}

void tls13KRY::initDecrypt(const tls13CipherSuite& suite, ZVTASNCBuffer key, ZVTASNCBuffer iv, const ZVTKRYAlgorithmFactory& factory) {
    using Factory = ZVTKRYAlgorithmFactory;
    d_opener = make<ZVTKRYAEADDecryptionAlgorithm, &Factory::make_AESGCM_DecryptionAlgorithm, &Factory::make_CHACHA20POLY1305_DecryptionAlgorithm,
                    &Factory::make_AESCCM_DecryptionAlgorithm>(suite, key, factory);
    std::ranges::copy(iv.sub(0, 12), d_readIV.begin());
}

tls13KRY::Nonce tls13KRY::makeNonce(const Nonce& iv, std::uint64_t sequence) {
    Nonce nonce;
    writeRecordNonce(nonce.data(), iv.data(), sequence);
    return nonce;
}

void tls13KRY::Encrypt(std::span<std::uint8_t> textAndTag, std::uint64_t sequence, ZVTASNCBuffer header, ZVTASNCBuffer head) {
    if (!d_sealer)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    const Nonce nonce = makeNonce(d_writeIV, sequence);
    d_sealer->seal({nonce.data(), nonce.size()}, textAndTag, header, head);
}

bool tls13KRY::Decrypt(std::span<std::uint8_t> textAndTag, std::uint64_t sequence, std::uint8_t contentType, std::span<std::uint8_t> head) {
    if (!d_opener)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    const Nonce nonce = makeNonce(d_readIV, sequence);
    // The header is authenticated with the text, so a changed type or length makes opening fail.
    // The length is big-endian and includes the tag: 16401 bytes give 64 and 17.
    const std::uint8_t header[] = {contentType, 3, 3, static_cast<std::uint8_t>(textAndTag.size() >> 8),
                                   static_cast<std::uint8_t>(textAndTag.size())};
    return d_opener->open({nonce.data(), nonce.size()}, textAndTag, {header, sizeof header}, head);
}

std::span<std::uint8_t> tls13KRY::placeHead(std::span<std::uint8_t> room, std::size_t length) const {
    // The inner plaintext has at least one byte more than its content, the type byte. Without a
    // key there is no room, which leaves decryption in place.
    return d_opener ? d_opener->placeHead(room, length, length + 1) : room.first(0);
}
