/*
 * Encrypts and decrypts the records of one direction. The constructor picks one of three engines
 * from the cipher spec: d_cipher for stream and CBC suites, or d_sealer or d_opener for AEAD
 * suites, depending on the use. Calls that do not fit the engine throw. For AEAD records, seal and
 * open build the nonce and the additional data from the same RecordInfo, so both peers must agree
 * on sequence number, type and version.
 */
#include "record/krycontext.h"

#include <algorithm>
#include <cstring>

#include "cms/base/byteorder.h"
#include "cms/crypto/utility.h"

namespace {

// Enough for 64 IVs of 16 bytes per draw. A single request must not be larger than this.
constexpr unsigned randomPoolSize = 1024;

// The key algorithm of each cipher.
constexpr int keyAlgorithms[] = {
    ZVTKRYKey::unknown, ZVTKRYKey::RC4, ZVTKRYKey::RC2, ZVTKRYKey::DES,      ZVTKRYKey::TDEA,
    ZVTKRYKey::AES,     ZVTKRYKey::AES, ZVTKRYKey::AES, ZVTKRYKey::ChaCha20,
};

// Turns the null that a factory returns for a missing algorithm into an exception, so that no
// context exists without its engine.
template <class T>
std::unique_ptr<T> demand(std::unique_ptr<T> made) {
    if (!made)
        throwError<ZVTKRYException>(ZVTError::notOffered);
    return made;
}

}  // namespace

// Big-endian throughout: a length of 300 becomes 0x01, 0x2C. Only the lower 16 bits of the length
// are kept.
RecordMacHeader encodeMacHeader(const RecordInfo& info, std::size_t length) {
    RecordMacHeader header;
    storeBigEndian64(header.data(), info.sequence);
    header[8] = info.type;
    header[9] = info.version.major;
    header[10] = info.version.minor;
    header[11] = static_cast<std::uint8_t>(length >> 8);
    header[12] = static_cast<std::uint8_t>(length);
    return header;
}

KRYContext::KRYContext(const CipherSpec& spec, const KeyMaterial& keys, bool byClient, Use use, const ZVTKRYAlgorithmFactory& factory)
    : d_kind(spec.Cipher_Alg), d_recordsStandAlone(keys.explicitIV && spec.Cipher_Type == CipherSpec::block), d_factory(factory) {
    if (d_kind == CipherSpec::noCipher)
        return;
    const bool isAead = spec.Cipher_Type == CipherSpec::aead;
    // Kinds from AES_GCM upwards are the AEAD ciphers, and the spec's type must agree. The first
    // test also protects the table lookup below.
    if (d_kind >= std::size(keyAlgorithms) || isAead != (d_kind >= CipherSpec::AES_GCM))
        throwError<ZVTKRYException>(ZVTError::notOffered);

    const ZVTASNCBuffer keyBytes = byClient ? keys.clientKey : keys.serverKey;
    const ZVTASNCBuffer ivBytes = byClient ? keys.clientIV : keys.serverIV;
    // The key may be longer than needed, as with export DES, where 8 of 16 bytes count.
    const ZVTKRYKey key(ZVTKRYKey::secretKey, keyAlgorithms[d_kind], ZVTKRYKey::raw, keyBytes.sub(0, std::min(keys.keyLength, keyBytes.getLength())));
    const ZVTASNCBuffer iv = ivBytes.sub(0, std::min(spec.IV_Size, ivBytes.getLength()));

    if (!isAead) {
        if (d_recordsStandAlone)
            d_prefixLength = spec.IV_Size;
        if (use == seals)
            d_cipher = demand(factory.make_EncryptionAlgorithm(key, iv));
        else
            d_cipher = demand(factory.make_DecryptionAlgorithm(key, iv));
        return;
    }

    d_tagLength = spec.Tag_Size;
    d_prefixLength = d_kind == CipherSpec::ChaCha20Poly1305 ? 0 : 8;
    // Copies at most four bytes for AES-GCM and AES-CCM, and twelve for ChaCha20-Poly1305.
    std::copy_n(iv.getValue(), std::min<std::size_t>(iv.getLength(), d_fixedNonce.size() - d_prefixLength), d_fixedNonce.begin());
    const int tagLength = static_cast<int>(d_tagLength);
    if (use == seals)
        d_sealer = demand(d_kind == CipherSpec::AES_GCM   ? factory.make_AESGCM_EncryptionAlgorithm(key)
                          : d_kind == CipherSpec::AES_CCM ? factory.make_AESCCM_EncryptionAlgorithm(key, tagLength)
                                                          : factory.make_CHACHA20POLY1305_EncryptionAlgorithm(key));
    else
        d_opener = demand(d_kind == CipherSpec::AES_GCM   ? factory.make_AESGCM_DecryptionAlgorithm(key)
                          : d_kind == CipherSpec::AES_CCM ? factory.make_AESCCM_DecryptionAlgorithm(key, tagLength)
                                                          : factory.make_CHACHA20POLY1305_DecryptionAlgorithm(key));
}

KRYContext::~KRYContext() = default;

void KRYContext::cipher(std::span<std::uint8_t> data) {
    if (d_kind == CipherSpec::noCipher)
        return;
    // Also reached if the context was made for an AEAD cipher.
    if (!d_cipher)
        throwError<ZVTKRYException>(ZVTError::wrongAlgorithm);
    // In the second case, the state runs on between records, so each must be processed exactly
    // once and in order.
    if (d_recordsStandAlone)
        d_cipher->processInPlace(data);
    else
        d_cipher->updateInPlace(data);
}

void KRYContext::fillIV(std::span<std::uint8_t> iv) {
    // True on the first call too, as the pool is empty then. A remainder that is too short is
    // dropped, and no byte is handed out twice.
    if (d_randomPool.getLength() - d_randomUsed < iv.size()) {
        d_randomPool = ZVTKRYUtility::generateRandomData(randomPoolSize, &d_factory);
        d_randomUsed = 0;
    }
    std::memcpy(iv.data(), d_randomPool.getValue() + d_randomUsed, iv.size());
    d_randomUsed += static_cast<unsigned>(iv.size());
}

// The nonce of AES-GCM and AES-CCM consists of four fixed bytes and the eight that the record carries. That of ChaCha20-Poly1305 has twelve fixed
// bytes, with the sequence number XORed into the last eight. The XOR makes both, because for AES, the last eight fixed bytes are 0.
KRYContext::Nonce KRYContext::makeNonce(std::uint64_t sequence, const std::uint8_t* explicitPart) const {
    Nonce nonce;
    // Without a prefix, `explicitPart` is not read.
    writeRecordNonce(nonce.data(), d_fixedNonce.data(), d_prefixLength != 0 ? loadBigEndian64(explicitPart) : sequence);
    return nonce;
}

void KRYContext::seal(ZVTASNCBuffer text, std::span<std::uint8_t> body, const RecordInfo& info) {
    if (!d_sealer)
        throwError<ZVTKRYException>(ZVTError::wrongAlgorithm);
    // The sequence number serves as the explicit nonce, so nonces differ as long as sequence
    // numbers do. It has to be written first, because makeNonce reads it back from the body.
    if (d_prefixLength != 0)
        storeBigEndian64(body.data(), info.sequence);
    const Nonce nonce = makeNonce(info.sequence, body.data());
    // The additional data holds the length of the text alone: a body of 8 + 100 + 16 bytes gives
    // 100.
    const RecordMacHeader header = encodeMacHeader(info, body.size() - d_prefixLength - d_tagLength);
    d_sealer->seal({nonce.data(), nonce.size()}, body.subspan(d_prefixLength), {header.data(), header.size()}, text);
}

bool KRYContext::open(std::span<std::uint8_t>& body, const RecordInfo& info, std::span<std::uint8_t> room) {
    if (!d_opener)
        throwError<ZVTKRYException>(ZVTError::wrongAlgorithm);
    // Without this check, the subtraction below would wrap around, and the nonce could be read
    // from beyond the record.
    if (body.size() < d_prefixLength + d_tagLength)
        return false;
    const std::size_t length = body.size() - d_prefixLength - d_tagLength;
    const Nonce nonce = makeNonce(info.sequence, body.data());
    const RecordMacHeader header = encodeMacHeader(info, length);
    // An empty head means that the text is decrypted where it lies in the body.
    const std::span<std::uint8_t> head = d_opener->placeHead(room, length, length);
    if (!d_opener->open({nonce.data(), nonce.size()}, body.subspan(d_prefixLength), {header.data(), header.size()}, head))
        return false;
    // Set only after the tag has been verified; on failure, the caller's span keeps its old
    // bounds.
    body = {head.empty() ? body.data() + d_prefixLength : head.data(), length};
    return true;
}
