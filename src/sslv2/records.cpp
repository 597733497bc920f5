/*
 * Converts between messages and SSL 2.0 records. sealV2Record pads the data, computes the MAC,
 * encrypts both and appends the record to the output queue. The reader goes the other way:
 * readMessage collects header and body, and open decrypts, checks the MAC and strips the padding.
 * Both directions share SSLV2CalcMAC, which takes a record number for each record, so the two
 * peers have to count alike. The reader remembers which part of a record it awaits, so a blocked
 * read can be continued.
 */
#include "sslv2/records.h"

#include <algorithm>

#include "codec/codes.h"
#include "codec/tls/sslv2.h"
#include "record/codes.h"
#include "record/idlerun.h"
#include "record/krycontext.h"
#include "record/limits.h"
#include "record/recordread.h"
#include "record/socketio.h"
#include "state/states.h"

namespace {

using SSLV2Number::escapeBit;
using SSLV2Number::shortHeaderBit;

// The length of an MD5 result. It is a multiple of the 8-byte blocks, so the padding depends on
// the length of the data alone.
constexpr unsigned macLength = 16;
using Mac = std::array<std::uint8_t, macLength>;

// Covers the sender's key, data and padding, and the low 32 bits of the record's number. Increments that number.
Mac SSLV2CalcMAC(SSLHandle& shp, Direction& direction, std::span<const std::uint8_t> text) {
    const auto length = static_cast<unsigned>(text.size());
    TDEAHighwaterCheck(shp, direction, macLength + length);
    const std::uint64_t number = CipherHighwaterCallback(shp, direction);
    const auto byte = [number](unsigned shift) { return static_cast<std::uint8_t>(number >> shift); };
    // The number goes in with its highest byte first: 0x01020304 becomes 01 02 03 04.
    const std::uint8_t sequence[] = {byte(24), byte(16), byte(8), byte(0)};

    Mac mac;
    direction.macContext->update(direction.macSecret);
    direction.macContext->update({text.data(), length});
    direction.macContext->update({sequence, sizeof sequence});
    direction.macContext->finish(mac.data());
    return mac;
}

// An error message stays unprotected even when the keys are in use. Anybody can forge one, so it is accepted only during a handshake.
bool isBare(const SSLHandle& shp, std::span<const std::uint8_t> body) {
    // A protected record has at least the 16 bytes of its MAC, so a body of three bytes cannot be
    // one.
    constexpr std::size_t errorLength = 3;
    return !shp.read.protection || (shp.state != state_Connect && body.size() == errorLength && body[0] == SSLV2MessageType::error);
}

}  // namespace

std::uint32_t sealV2Record(SSLHandle& shp, ZVTASNCBuffer data) {
    const std::uint32_t taken = std::min(data.getLength(), largestV2Data);
    const std::uint32_t block = shp.write.cipherSpec.Block_Size;
    // With blocks of 8, 13 bytes of data get 3 of padding: the length is 16 + 13 + 3 = 32, and the
    // header has three bytes. 16 bytes of data need none, so the two-byte header is used.
    const auto padding = static_cast<std::uint8_t>(block != 0 ? (block - taken % block) % block : 0);
    const std::uint32_t length = macLength + taken + padding;
    const std::uint8_t header[] = {static_cast<std::uint8_t>(length >> 8 | (padding == 0 ? shortHeaderBit : 0)), static_cast<std::uint8_t>(length),
                                   padding};
    const unsigned headerLength = padding == 0 ? sizeof header - 1 : sizeof header;

    ZVTFastBuffer record = OutputQueue::takeSpare();
    record.assign(headerLength, header);
    record.resize(headerLength + length);
    const std::span<std::uint8_t> body = record.span().subspan(headerLength), text = body.subspan(macLength);
    std::copy_n(data.begin(), taken, text.begin());
    std::ranges::fill(text.subspan(taken), padding);
    // The MAC covers the padding, so that has to be filled in before. Encryption comes last,
    // because it overwrites MAC and text in place.
    std::ranges::copy(SSLV2CalcMAC(shp, shp.write, text), body.begin());
    shp.write.protection->cipher(body);
    shp.output.append(std::move(record));
    return taken;
}

int SSLV2RecordReader::readMessage() {
    for (IdleRun idle; !idle.growsTooLong();) {
        // The codes that allow another try, and 0 for a closed peer, pass through unchanged.
        // Everything else becomes ioFailed.
        if (const int result = readRecord(); result <= 0)
            return result == 0 || result == Code::wouldBlock || result == Code::wantRead ? result : Code::Engine::ioFailed;
        if (d_bodyLength == 0)
            continue;
        const std::span<std::uint8_t> data = open({d_shp.recordData, d_bodyLength});
        if (data.empty())
            continue;
        // The data stays where it was read. recordData now points behind the MAC, and recordLength
        // leaves out the padding.
        d_shp.recordData = data.data();
        d_shp.recordLength = static_cast<std::uint32_t>(data.size());
        return static_cast<int>(data.size());
    }
    throwRecord(Code::Engine::badMessage, "Too many records without progress");
}

// readHeader and readRecord return a positive number when they are complete, otherwise the socket's result.
int SSLV2RecordReader::readHeader() {
    if (d_awaited == Awaited::length) {
        if (const int result = S_Read(d_shp, d_lengthBytes.data(), static_cast<int>(d_lengthBytes.size())); result <= 0)
            return result;
        const bool isShort = (d_lengthBytes[0] & shortHeaderBit) != 0;
        // The escape bit exists only in the longer header. In the short one the same bit belongs
        // to the length.
        if (!isShort && (d_lengthBytes[0] & escapeBit) != 0)
            throwRecord(Code::Engine::unsupported, "escape record");
        d_bodyLength = static_cast<std::uint32_t>((d_lengthBytes[0] & ~shortHeaderBit) << 8 | d_lengthBytes[1]);
        // A short header has no padding byte, so a value left from the previous record would cut
        // off data.
        d_paddingLength = 0;
        d_awaited = isShort ? Awaited::body : Awaited::padding;
    }
    if (d_awaited == Awaited::padding) {
        if (const int result = S_Read(d_shp, &d_paddingLength, 1); result <= 0)
            return result;
        d_awaited = Awaited::body;
    }
    return 1;
}

int SSLV2RecordReader::readRecord() {
    d_shp.recordLength = 0;
    if (const int result = readHeader(); result <= 0)
        return result;
    GetReadBuf(d_shp, d_bodyLength);
    // An empty body is not read at all, because a result of 0 would look like a closed peer.
    if (const int result = d_bodyLength != 0 ? S_Read(d_shp, d_shp.recordData, static_cast<int>(d_bodyLength)) : 1; result <= 0)
        return result;
    // Set only when the body is complete. Until then, another call skips the header and continues
    // with the body.
    d_awaited = Awaited::length;
    return 1;
}

std::span<std::uint8_t> SSLV2RecordReader::open(std::span<std::uint8_t> body) {
    Direction& direction = d_shp.read;
    if (isBare(d_shp, body)) {
        // Unprotected records take a number too, otherwise the MAC of the first protected one
        // would not match.
        CipherHighwaterCallback(d_shp, direction);
        return body;
    }
    const std::uint32_t block = direction.cipherSpec.Block_Size;
    // Guarantees that MAC and padding are both there, so the subtraction at the end cannot go
    // below zero.
    if (body.size() < macLength + d_paddingLength || (block != 0 && body.size() % block != 0))
        throwRecord(Code::Engine::badMessage, "record has a wrong length");
    // No MAC covers the header, so anybody can change the length of the padding. It is limited to one block: otherwise any part of the data could be
    // cut off.
    if (d_paddingLength > block)
        throwRecord(Code::Engine::badMessage, "record has too much padding");

    direction.protection->cipher(body);
    const std::span<std::uint8_t> text = body.subspan(macLength);
    const Mac expected = SSLV2CalcMAC(d_shp, direction, text);
    if (!equalInConstantTime({expected.data(), macLength}, {body.data(), macLength}))
        throwRecord(Code::Engine::badMac, "MAC is not as expected");
    // For a body of 32 bytes with 3 of padding, the text has 16 bytes and 13 are returned.
    return text.first(text.size() - d_paddingLength);
}
