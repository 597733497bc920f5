#pragma once

#include <array>
#include <memory>
#include <span>

#include "tls13/keys/suite.h"

// Seals and opens the records of both directions in place. Each direction keeps one cipher context, so no record allocates memory.
class tls13KRY {
public:
    void initEncrypt(const tls13CipherSuite& suite, ZVTASNCBuffer key, ZVTASNCBuffer iv, const ZVTKRYAlgorithmFactory& factory);
    void initDecrypt(const tls13CipherSuite& suite, ZVTASNCBuffer key, ZVTASNCBuffer iv, const ZVTKRYAlgorithmFactory& factory);

    // `textAndTag`: the inner plaintext, followed by room for the tag. `header`: the five bytes before it on the wire. `head`: the first bytes of the
    // plaintext, if they have not been copied into `textAndTag`. Throws ZVTError::invalidPointer without a key.
    void Encrypt(std::span<std::uint8_t> textAndTag, std::uint64_t sequence, ZVTASNCBuffer header, ZVTASNCBuffer head = {});
    // Returns false if the record is forged or shorter than a tag; the text is wiped then. The version in the header is assumed to be 3.3, whatever
    // was received.
    [[nodiscard]] bool Decrypt(std::span<std::uint8_t> textAndTag, std::uint64_t sequence, std::uint8_t contentType,
                               std::span<std::uint8_t> head = {});
    // Returns the part of `room` into which Decrypt can write the first `length` bytes of a plaintext: pass it as `head`. Empty if they do not fit,
    // or if the text can only be opened in place.
    std::span<std::uint8_t> placeHead(std::span<std::uint8_t> room, std::size_t length) const;

private:
    using Nonce = std::array<std::uint8_t, 12>;
    static Nonce makeNonce(const Nonce& iv, std::uint64_t sequence);

    std::unique_ptr<ZVTKRYAEADEncryptionAlgorithm> d_sealer;
    std::unique_ptr<ZVTKRYAEADDecryptionAlgorithm> d_opener;
    Nonce d_writeIV{}, d_readIV{};
};
