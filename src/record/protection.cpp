/*
 * Turns text into protected record bodies and back, for stream, block and AEAD ciphers.
 * sealFragment and openFragment choose the path from the cipher spec, and for block ciphers
 * encryptThenMacActive decides whether the MAC covers the plaintext or the ciphertext. Both ends
 * of a connection must take the same path, so a change to a layout on the sealing side needs its
 * counterpart on the opening side. The cipher and MAC objects in the direction are used anew for
 * each record.
 */
#include "record/protection.h"

#include <algorithm>
#include <cstring>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "record/codes.h"
#include "record/mac.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

// ---- Sealing

void setLength(ZVTFastBuffer& buffer, std::size_t length) {
    const auto wanted = static_cast<unsigned>(length);
    if (wanted < buffer.getLength())
        buffer.truncate(wanted);
    else
        buffer.resize(wanted);
}

// Returns the number of padding bytes before the length byte. `length` bytes precede the padding.
unsigned choosePadding(unsigned length, unsigned blockSize, const PaddingMode& mode) {
    // The outer remainder turns a full block into 0. With 53 bytes and blocks of 16, shortest is
    // 10, because 53 + 10 + 1 = 64.
    const unsigned shortest = (blockSize - (length + 1) % blockSize) % blockSize;
    unsigned room;
    if (mode.smart)
        room = 255 - (length + shortest) % 256;  // makes the body a multiple of 256
    else if (mode.longest)
        room = 255 - shortest;
    else
        return shortest;
    // Only whole blocks are added, so the body stays aligned. In the example above, smart mode has
    // room for 192, giving 202 bytes of padding and a body of 256, and longest mode gives 240 + 10
    // = 250.
    const unsigned padding = room / blockSize * blockSize + shortest;
    if (padding >= blockSize && padding <= 255)
        return padding;
    traceMessage(mode.smart ? "Soft computation error A - check this" : "Soft computation error B - check this");
    return shortest;
}

void sealBlocks(Direction& direction, const RecordInfo& info, ZVTASNCBuffer text, const PaddingMode& mode, unsigned headerLength,
                ZVTFastBuffer& record) {
    const CipherSpec& spec = direction.cipherSpec;
    KRYContext& protection = *direction.protection;
    // The body is IV, text, MAC, padding and length byte, all encrypted. With encrypt-then-MAC,
    // the MAC moves behind the encrypted part instead.
    const bool macLast = direction.encryptThenMacActive;
    const unsigned ivLength = protection.getPrefixLength(), textLength = text.getLength(), macLength = spec.Hash_Size;
    const unsigned filled = ivLength + textLength + (macLast ? 0 : macLength);
    // With encrypt-then-MAC the special padding modes do not apply, and the shortest padding is
    // used.
    const unsigned padding = choosePadding(filled, spec.Block_Size, macLast ? PaddingMode{} : mode);
    const unsigned ciphered = filled + padding + 1;

    setLength(record, headerLength + ciphered + (macLast ? macLength : 0));
    std::uint8_t* const body = record.getValue() + headerLength;
    if (ivLength != 0)
        protection.fillIV({body, ivLength});
    // memcpy must not be given a null pointer, even for 0 bytes, so an empty text skips it.
    if (textLength != 0)
        std::memcpy(body + ivLength, text.getValue(), textLength);
    if (!macLast && macLength != 0)
        computeRecordMac(direction, info, text, body + ivLength + textLength);
    // The extra byte is the length byte, which has the same value as the padding: for a padding of
    // 10, this writes eleven bytes of 10.
    std::memset(body + filled, static_cast<int>(padding), padding + 1);
    // Spoils the last padding byte but leaves the length byte right, so only a peer that compares
    // the padding bytes will notice.
    if (!macLast && mode.flipped && padding > 1)
        body[ciphered - 2] = static_cast<std::uint8_t>(~padding);
    protection.cipher({body, ciphered});
    // Has to follow the encryption, since this MAC covers the ciphertext, including the IV.
    if (macLast && macLength != 0)
        computeRecordMac(direction, info, {body, ciphered}, body + ciphered);
}

// ---- Opening

[[noreturn]] void refuse() {
    // Wrong padding and a wrong MAC both end here, so that neither the error code nor the alert
    // tells them apart.
    traceMessage("Mac did not verify");
    throwRecord(Code::Engine::badMac, "Mac did not verify", Alert::badRecordMac);
}

std::span<std::uint8_t> openStream(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body) {
    const unsigned macLength = direction.cipherSpec.Hash_Size;
    // Without this check, the subtraction below would wrap around for a short body.
    if (body.size() < macLength) {
        traceMessage("bad application data length", ZVTTraceMask::failure);
        throwRecord(Code::Engine::badMessage, "bad application data length", Alert::badRecordMac);
    }
    direction.protection->cipher(body);
    const std::span<std::uint8_t> text = body.first(body.size() - macLength);
    if (macLength != 0) {
        std::uint8_t mac[largestMac];
        computeRecordMac(direction, info, {text.data(), static_cast<unsigned>(text.size())}, mac);
        if (!equalInConstantTime({mac, macLength}, {text.data() + text.size(), macLength}))
            refuse();
    }
    return text;
}

std::span<std::uint8_t> openAead(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, std::span<std::uint8_t> room) {
    if (!direction.protection->open(body, info, room)) {
        traceMessage("AEAD decrypt failed", ZVTTraceMask::failure);
        throwRecord(Code::Engine::badMac, "AEAD decrypt failed", Alert::badRecordMac);
    }
    // By now `body` describes the decrypted text, in place or in `room`.
    return body;
}

std::span<std::uint8_t> openMacLast(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, bool strictPadding) {
    const CipherSpec& spec = direction.cipherSpec;
    const unsigned macLength = spec.Hash_Size;
    // Demands at least one whole block before the MAC, so that there is a last byte to read below.
    // With a MAC of 20 and blocks of 16, a body of 52 bytes passes, but 20 or 50 do not.
    if (body.size() <= macLength || (body.size() - macLength) % spec.Block_Size != 0)
        refuse();
    const std::span<std::uint8_t> blocks = body.first(body.size() - macLength);
    if (macLength != 0) {
        std::uint8_t mac[largestMac];
        computeRecordMac(direction, info, {blocks.data(), static_cast<unsigned>(blocks.size())}, mac);
        if (!equalInConstantTime({mac, macLength}, {blocks.data() + blocks.size(), macLength}))
            refuse();
    }
    // The MAC has shown that the peer made these bytes, so checking them needs no constant time.
    direction.protection->cipher(blocks);
    const std::size_t ivLength = direction.protection->getPrefixLength(), padding = blocks.back();
    // Keeps the text length from going below zero: 32 bytes with an IV of 16 and a padding of 20
    // would need 37.
    if (blocks.size() < ivLength + padding + 1) {
        traceMessage("IV Problem");
        refuse();
    }
    const std::span<std::uint8_t> text = blocks.subspan(ivLength, blocks.size() - ivLength - padding - 1);
    const bool isPaddingGood =
        std::all_of(text.data() + text.size(), blocks.data() + blocks.size(), [=](std::uint8_t byte) { return byte == padding; });
    if (!isPaddingGood) {
        traceMessage("Padding Verify Failed");
        // Without strict checking, wrong padding bytes are only traced, and the text is still
        // returned.
        if (strictPadding)
            refuse();
    }
    return text;
}

// isLess and isEqual return a mask: all ones for true, otherwise 0. They are correct for numbers below 2^31.
std::uint32_t isLess(std::uint32_t a, std::uint32_t b) {
    // A smaller `a` makes the difference wrap, which sets the top bit: 3 - 5 is 0xFFFFFFFE, the
    // shift gives 1, and 0 - 1 is all ones.
    return 0U - ((a - b) >> 31);
}
std::uint32_t isEqual(std::uint32_t a, std::uint32_t b) {
    return isLess(a ^ b, 1);
}

// Compares the MAC at `position` in the text with the expected one, without revealing the position by timing or by memory accesses. The text ends at
// most 256 bytes after the MAC.
std::uint32_t isMacAt(std::span<const std::uint8_t> text, std::uint32_t position, const std::uint8_t* mac, std::uint32_t macLength) {
    const auto length = static_cast<std::uint32_t>(text.size());
    // Earlier bytes cannot belong to the MAC. The start depends only on the lengths, which are no
    // secret: 1000 bytes with a MAC of 20 start at 724.
    const std::uint32_t start = length > macLength + 256 ? length - macLength - 256 : 0;
    // The alignment puts the ring into one cache line of 64 bytes, so that reading it from a
    // secret index touches the same line each time.
    alignas(64) std::uint8_t ring[largestMac] = {};
    std::uint32_t slot = 0, first = 0;
    for (std::uint32_t i = start; i < length; ++i) {
        const std::uint32_t inside = ~isLess(i, position) & isLess(i, position + macLength);
        // Every byte is read and every slot is written in turn, but only MAC bytes pass the mask.
        // The MAC therefore ends up rotated in the ring, with its first byte in slot `first`. For
        // a position of 970 in the example above, that is slot 246 % 20 = 6.
        ring[slot] |= static_cast<std::uint8_t>(text[i] & inside);
        first |= slot & isEqual(i, position);
        slot = slot + 1 == macLength ? 0 : slot + 1;
    }
    std::uint32_t difference = 0;
    for (std::uint32_t i = 0; i < macLength; ++i) {
        difference |= static_cast<std::uint32_t>(ring[first] ^ mac[i]);
        ++first;
        // Wraps from macLength to 0 without a branch, which undoes the rotation.
        first &= isLess(first, macLength);
    }
    return isEqual(difference, 0);
}

// MAC, then padding, then encryption: an attacker who learns whether the padding or the MAC of a forged record was wrong can decrypt the plaintext.
// So all records of one length take the same steps: every possible padding byte is checked, and the hash works on the same number of blocks.
std::span<std::uint8_t> openBlocks(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, bool strictPadding) {
    const CipherSpec& spec = direction.cipherSpec;
    const std::uint32_t macLength = spec.Hash_Size, blockSize = spec.Block_Size;
    const unsigned ivLength = direction.protection->getPrefixLength();
    if (body.size() % blockSize != 0) {
        traceMessage("bad data block length", ZVTTraceMask::failure);
        throwRecord(Code::Engine::badMessage, "bad data block length", Alert::badRecordMac);
    }
    // The smallest multiple of the block size that holds the MAC and the length byte, plus the IV:
    // for a MAC of 20 and blocks of 16, that is 32 + 16. Failing early is harmless here, as it
    // depends only on the visible length.
    if (body.size() < std::max(blockSize, (blockSize + macLength) / blockSize * blockSize) + ivLength) {
        traceMessage("bad min data length", ZVTTraceMask::failure);
        throwRecord(Code::Engine::badMessage, "bad min data length", Alert::badRecordMac);
    }
    direction.protection->cipher(body);
    const std::span<std::uint8_t> text = body.subspan(ivLength);
    const auto length = static_cast<std::uint32_t>(text.size());

    std::uint32_t padding = text.back();
    std::uint32_t wrongBytes = 0;
    // Looks at up to 255 bytes before the length byte whatever the padding is, and the mask drops
    // those that lie beyond it.
    for (std::uint32_t i = 1, end = std::min<std::uint32_t>(255, length - 1); i <= end; ++i)
        wrongBytes |= (text[length - 1 - i] ^ padding) & ~isLess(padding, i);
    // The padding must leave room for the MAC in any case; its bytes count only under strict
    // checking.
    const std::uint32_t isGood = ~isLess(length, macLength + padding + 1) & (isEqual(wrongBytes, 0) | (strictPadding ? 0U : ~0U));
    // Bad padding is treated as 0 and the work goes on, so that the failure shows only at the end.
    // The size check above keeps dataLength from wrapping even then.
    padding &= isGood;

    const std::uint32_t dataLength = length - macLength - 1 - padding;
    std::uint8_t mac[largestMac] = {};
    std::uint32_t isRight = ~0U;
    if (macLength != 0) {
        computeRecordMac(direction, info, {text.data(), dataLength}, mac);
        // 384 bytes are the most that is needed: three blocks of 128 for SHA-384, or five of 64
        // for the others.
        const std::uint8_t filler[384] = {};  // written for each record, so that all of it is equally near in the caches
        // Shifts, because the time of a division may depend on the padding.
        const std::uint32_t hashBlockBits = spec.Hash_Alg == CipherSpec::SHA384 ? 7 : 6, trailer = spec.Hash_Alg == CipherSpec::SHA384 ? 17 : 9;
        const std::uint32_t headerLength = RecordMacHeader().size();
        // The number of hash blocks that the MAC would have needed with no padding, less those it
        // did need. With SHA-1, 33 bytes of data and 202 of padding, this is (256 >> 6) - (54 >>
        // 6) = 4, so five blocks of filler follow.
        const std::uint32_t blocksSpared =
            ((headerLength + dataLength + padding + trailer - 1) >> hashBlockBits) - ((headerLength + dataLength + trailer - 1) >> hashBlockBits);
        direction.macContext->update({filler, (blocksSpared + 1) << hashBlockBits});  // at least one: with none, the call would have less work
        // Throws the filler away, or it would enter the MAC of the next record.
        direction.macContext->init();
        isRight = isMacAt(text, dataLength, mac, macLength);
    }
    // The two results are joined before the first branch on either, so the outcome does not show
    // which one failed.
    if ((isGood & isRight) == 0)
        refuse();
    return text.first(dataLength);
}

}  // namespace

bool isPaddingStrict(const SSLHandle& shp) {
    const EnvironmentHandle& environment = *shp.connection->environment;
    // SSLv3 leaves the content of the padding bytes open, so the general setting exempts it, and
    // only strictCbcPadBytesSsl includes it.
    return environment.records->strictCbcPadBytesSsl || (environment.records->strictCbcPadBytes && !(shp.version == ProtocolVersion{3, 0}));
}

void sealFragment(Direction& direction, const RecordInfo& info, ZVTASNCBuffer text, const PaddingMode& padding, unsigned headerLength,
                  ZVTFastBuffer& record) {
    const CipherSpec& spec = direction.cipherSpec;
    // A cipher spec with a hash but no cipher still counts as protected, because its records carry
    // a MAC. openFragment has to apply the same test.
    const bool isProtected = direction.protection && (spec.Cipher_Alg != CipherSpec::noCipher || spec.Hash_Alg != CipherSpec::noHash);
    if (isProtected && spec.Cipher_Type == CipherSpec::block) {
        sealBlocks(direction, info, text, padding, headerLength, record);
        return;
    }
    const bool isAead = isProtected && spec.Cipher_Type == CipherSpec::aead;
    const unsigned prefix = isAead ? direction.protection->getPrefixLength() : 0;
    const unsigned suffix = isAead ? direction.protection->getTagLength() : isProtected ? spec.Hash_Size : 0;
    setLength(record, headerLength + prefix + text.getLength() + suffix);
    std::uint8_t* const body = record.getValue() + headerLength;
    const std::span<std::uint8_t> whole(body, prefix + text.getLength() + suffix);
    if (isAead) {
        direction.protection->seal(text, whole, info);
        return;
    }
    std::ranges::copy(text, body);
    if (isProtected) {
        if (suffix != 0)
            computeRecordMac(direction, info, text, body + text.getLength());
        // The MAC is already in place behind the text, so both are encrypted together.
        direction.protection->cipher(whole);
    }
}

std::span<std::uint8_t> openFragment(Direction& direction, const RecordInfo& info, std::span<std::uint8_t> body, bool strictPadding,
                                     std::span<std::uint8_t> room) {
    const CipherSpec& spec = direction.cipherSpec;
    if (!direction.protection || (spec.Cipher_Alg == CipherSpec::noCipher && spec.Hash_Alg == CipherSpec::noHash))
        return body;
    switch (spec.Cipher_Type) {
        case CipherSpec::aead:
            return openAead(direction, info, body, room);
        case CipherSpec::block:
            return direction.encryptThenMacActive ? openMacLast(direction, info, body, strictPadding)
                                                  : openBlocks(direction, info, body, strictPadding);
        default:
            return openStream(direction, info, body);
    }
}
