#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "cms/crypto/factory.h"
#include "state/cipherspec.h"

// The properties of a record apart from its text. MACs and authenticated ciphers cover them.
struct RecordInfo {
    std::uint64_t sequence = 0;  // in DTLS with the epoch in the upper 16 bits
    std::uint8_t type = 0;
    ProtocolVersion version;  // as on the wire
};

// Sequence number, type, version, length: the bytes in front of the text in a MAC input, and the additional data of AEAD records. The MAC of SSLv3
// leaves out the version.
using RecordMacHeader = std::array<std::uint8_t, 13>;
RecordMacHeader encodeMacHeader(const RecordInfo& info, std::size_t length);

// The cipher of one direction, with its key set once. No record allocates memory, except when new random bytes for IVs are drawn.
class KRYContext {
public:
    enum Use { seals, opens };

    // `byClient`: uses the keys for what the client sends. Throws ZVTError::notOffered if the cipher is not available.
    KRYContext(const CipherSpec& spec, const KeyMaterial& keys, bool byClient, Use use, const ZVTKRYAlgorithmFactory& factory);
    ~KRYContext();

    // Encrypts or decrypts the data with a stream or CBC cipher; without a cipher, it stays as it is. If records carry their own IV, each call is
    // independent, and the first block is that IV. Otherwise the state continues from record to record.
    void cipher(std::span<std::uint8_t> data);

    // Number of bytes before the text that belong to the cipher: the nonce of AES-GCM and AES-CCM records, the IV of CBC records, otherwise 0.
    unsigned getPrefixLength() const { return d_prefixLength; }
    unsigned getTagLength() const { return d_tagLength; }
    void fillIV(std::span<std::uint8_t> iv);  // random bytes

    // AEAD ciphers. `body` is prefix, text, tag.
    void seal(ZVTASNCBuffer text, std::span<std::uint8_t> body, const RecordInfo& info);  // fills all of `body`
    // Reduces `body` to its text, which is after the prefix, or in `room` if that saves a copy. Returns false if the record is forged or too short;
    // then no text is left.
    [[nodiscard]] bool open(std::span<std::uint8_t>& body, const RecordInfo& info, std::span<std::uint8_t> room);

private:
    using Nonce = std::array<std::uint8_t, 12>;
    Nonce makeNonce(std::uint64_t sequence, const std::uint8_t* explicitPart) const;

    std::uint32_t d_kind;
    bool d_recordsStandAlone;
    unsigned d_prefixLength = 0, d_tagLength = 0;
    Nonce d_fixedNonce{};
    std::unique_ptr<ZVTKRYCipherAlgorithm> d_cipher;
    std::unique_ptr<ZVTKRYAEADEncryptionAlgorithm> d_sealer;
    std::unique_ptr<ZVTKRYAEADDecryptionAlgorithm> d_opener;
    const ZVTKRYAlgorithmFactory& d_factory;
    ZVTBuffer d_randomPool;  // random bytes for many IVs, drawn at once
    unsigned d_randomUsed = 0;
};
