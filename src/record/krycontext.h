#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "cms/crypto/factory.h"
#include "state/cipherspec.h"

// What a record says about itself outside its text; MACs and authenticated ciphers cover it.
struct RecordInfo {
    std::uint64_t sequence = 0;  // in DTLS the epoch in the upper 16 bits
    std::uint8_t type = 0;
    ProtocolVersion version;  // as it stands on the wire
};

// Sequence number, type, version, length: the bytes in front of the text in every MAC input, and the additional data of AEAD records.
using RecordMacHeader = std::array<std::uint8_t, 13>;
RecordMacHeader encodeMacHeader(const RecordInfo& info, std::size_t length);

// The cipher of one direction, its key set once. Records are sealed and opened where they stand; no call allocates.
class KRYContext {
public:
    enum Use { seals, opens };

    // `byClient`: the keys of what the client sends. Throws ZVTError::notOffered for a cipher that is not offered.
    KRYContext(const CipherSpec& spec, const KeyMaterial& keys, bool byClient, Use use, const ZVTKRYAlgorithmFactory& factory);
    ~KRYContext();

    // Stream and CBC ciphers. Without a cipher the bytes stay as they are. Where records carry their own IV, each call stands alone and
    // the first block is that IV; otherwise the state runs on from record to record.
    void cipher(std::span<std::uint8_t> data);

    // Bytes in front of the text that belong to the cipher: the nonce of AES-GCM and AES-CCM records, the IV of CBC ones, else 0.
    unsigned getPrefixLength() const { return d_prefixLength; }
    unsigned getTagLength() const { return d_tagLength; }
    void fillIV(std::span<std::uint8_t> iv);  // random bytes

    // AEAD ciphers. `body` is prefix, text, tag.
    void seal(ZVTASNCBuffer text, std::span<std::uint8_t> body, const RecordInfo& info);  // fills all of it
    // Makes `body` its text, which stands behind the prefix, or in `room` where that saves a copy. False for what is forged or too short; nothing
    // of the text is left then.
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
    ZVTBuffer d_randomPool;  // drawn in one go for many IVs
    unsigned d_randomUsed = 0;
};
