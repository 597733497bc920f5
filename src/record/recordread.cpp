/*
 * Turns the bytes of the socket into handshake messages and record contents. GetV3Header and
 * ReadMsg share readHeader, and recordHeaderPresent tells the later one that the five bytes are
 * already taken. readBody then fetches and opens the body. Handshake contents are collected in
 * handshakeMessages until takeMessage can copy a whole message back to readBuffer; other contents
 * go straight to the caller. All progress is kept in the handle, so a call that the socket has
 * interrupted can be repeated.
 */
#include "record/recordread.h"

#include <algorithm>
#include <cstring>

#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/codes.h"
#include "record/keys.h"
#include "record/limits.h"
#include "record/protection.h"
#include "record/socketio.h"
#include "record/threadspares.h"
#include "state/connection.h"
#include "state/environment/records.h"

namespace {

// One byte of type, then three bytes of length.
constexpr std::uint32_t messageHeaderLength = 4;
constexpr std::uint32_t largestText = 16384;
// Exceeding this is only traced. GetReadBuf still makes room for whatever length the header gives,
// at most 65535.
constexpr int longestUsualRecord = 16384 + 2048 - 1;
// The largest buffer that releaseReadBuffer leaves to the thread, 18445 bytes. Larger ones are
// freed.
constexpr unsigned longestSpare = 13 + 16384 + 2048;  // a whole record of DTLS

// The length is big-endian: the bytes 01 2C give 300.
int headerLength(const SSLHandle& shp) {
    return shp.recordHeader[3] << 8 | shp.recordHeader[4];
}

// Until a version is agreed, the bytes may also be an SSLv2 hello. Its first two bytes hold its length, so the second one can be a 3. But the top bit
// of the first byte is set, which is the case in no record type. The minor version has no meaning yet.
bool isRecordHeader(const SSLHandle& shp) {
    return shp.recordHeader[1] == 3 && (shp.recordHeader[0] & 0x80) == 0;
}

// If handshakes are non-blocking, wantRead is thrown as an event, which leaves all functions of a handshake at once. Otherwise the code is returned.
int answerOrThrow(const SSLHandle& shp, int result) {
    if (result == Code::wantRead && shp.isUsingNonBlockingHandshakes())
        throw ZVTSSLIOWantReadEventException();
    if (result == Code::emptyRecord && shp.isUsingNonBlockingHandshakes())
        traceMessage("A maybe valid empty Data segment read!!.");
    return result;
}

// Length of the first message in handshakeMessages, with its header; 0 if not known yet.
std::uint32_t announcedLength(const SSLHandle& shp) {
    // The pointer is null while fewer than four bytes are buffered, because a record may end
    // inside a message header.
    const unsigned char* header = shp.handshakeMessages.getBoundsCheckedPointer(messageHeaderLength, true);
    // The header 0B 00 01 2C announces 300 bytes of body, so the result is 304.
    return header != nullptr ? messageHeaderLength + (header[1] << 16 | header[2] << 8 | header[3]) : 0;
}
bool holdsWholeMessage(const SSLHandle& shp) {
    const std::uint32_t length = announcedLength(shp);
    return length != 0 && length <= shp.handshakeMessages.getRemaining();
}

// Reads the five-byte header of a record.
int readHeader(SSLHandle& shp) {
    const int count = S_Read(shp, shp.recordHeader.data(), static_cast<int>(shp.recordHeader.size()));
    if (count == 0)
        return Code::Engine::peerClosed;
    if (count == Code::wouldBlock || count == Code::wantRead)
        return count;
    if (count < 0) {
        traceMessage("Number of bytes read did not match size of expected header", ZVTTraceMask::failure);
        return Code::Engine::ioFailed;
    }
    // Set before the checks below, so after badMessage the five bytes stay in place, and the next
    // GetV3Header judges them again instead of reading on.
    shp.recordHeaderPresent = true;
    traceMessage([&](std::ostream& out) { out << "Header Data Read: \n" << ZVTUtility::hexdump({shp.recordHeader.data(), 5}); });

    const ProtocolVersion version{shp.recordHeader[1], shp.recordHeader[2]};
    // Without an agreed version, only the shape of the header is checked. Afterwards both version
    // bytes must match exactly.
    if (shp.version.major == 0) {
        if (!isRecordHeader(shp))
            return Code::Engine::badMessage;
    } else if (!(version == shp.version)) {
        traceMessage("message protocol version mismatch", ZVTTraceMask::failure);
        return Code::otherVersion;
    }
    // Both callers have already ruled out a whole buffered message, so bytes left here are the
    // start of an unfinished one. Only another handshake record can continue it.
    if (shp.handshakeMessages.getRemaining() != 0 && shp.recordHeader[0] != ContentType::handshake)
        throwRecord(Code::Engine::badMessage, "handshake continuity error", Alert::handshakeFailure);
    if (headerLength(shp) == 0)  // a protected record contains at least a MAC, and others must not be empty
        throwRecord(Code::Engine::badMessage, "empty record", shp.read.protection ? Alert::badRecordMac : Alert::unexpectedMessage);
    if (headerLength(shp) > longestUsualRecord)
        traceMessage("SSL MTU Overflow");
    return headerLength(shp);
}

int decompress(SSLHandle& shp) {
    if (shp.read.compression != 1)
        throwRecord(Code::Engine::ioFailed, "Error occurred reading handshake message");
    // Created at the first compressed record and kept in the handle for the later ones.
    if (!shp.recordDecompressor)
        shp.recordDecompressor = getAlgorithmFactory(shp).make_deflate_DecompressionAlgorithm();
    if (!shp.recordDecompressor)
        throwRecord(Code::cryptoFailed, "Unable to make decompression method");
    ZVTBuffer text;
    try {
        text = shp.recordDecompressor->update({shp.recordData, shp.recordLength}, largestText);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // Otherwise the next call would take the bytes that are still compressed for content.
        shp.recordLength = 0;
        throwRecord(Code::cryptoFailed, "decompression failed", Alert::decompressionFailure);
    }
    // Only now may the buffer change: until update has returned, recordData was its input. The
    // text can be longer than the record, so the buffer may have to grow.
    GetReadBuf(shp, text.getLength());
    if (!text.empty())
        std::memcpy(shp.recordData, text.getValue(), text.getLength());
    shp.recordLength = text.getLength();
    return shp.recordLength != 0 ? static_cast<int>(shp.recordLength) : Code::emptyRecord;
}

// Reads the body that belongs to the current header, and opens it.
int readBody(SSLHandle& shp, std::span<std::uint8_t> room) {
    const int length = headerLength(shp);
    GetReadBuf(shp, static_cast<std::uint32_t>(length));
    const int count = S_Read(shp, shp.recordData, length);
    if (count != length) {
        if (count == 0) {
            traceMessage("Number of bytes read for V3 message was 0", ZVTTraceMask::failure);
            return Code::Engine::peerClosed;
        }
        if (count == socketTimeIsUp) {
            traceMessage("Number of bytes read was -1", ZVTTraceMask::failure);
            return Code::ioFailed;
        }
        if (count != Code::wouldBlock)
            traceMessage("V3 message read was not the expected size", ZVTTraceMask::failure);
        return count;
    }
    // Cleared only when the whole body has arrived. After wouldBlock the header stays valid, and
    // the next ReadMsg comes straight back to the body.
    shp.recordHeaderPresent = false;
    // Only uncompressed application data may go into the caller's room. Handshake bytes must first
    // be collected, and compressed bytes must still be inflated into readBuffer.
    const bool isForApplication = shp.recordHeader[0] == ContentType::applicationData && shp.read.compression == 0;
    const int result = openRecord(shp, static_cast<std::uint32_t>(length), room.first(isForApplication ? room.size() : 0));
    return result > 0 && shp.read.compression != 0 ? decompress(shp) : result;
}

// Makes the first buffered message the current one.
int takeMessage(SSLHandle& shp) {
    const std::uint32_t length = announcedLength(shp);
    GetReadBuf(shp, length);
    std::memcpy(shp.recordData, shp.handshakeMessages.getBoundsCheckedPointer(length), length);
    shp.recordLength = length;
    // Drops the message just copied. If the record held several, the next one now comes first, and
    // announcedLength finds its header.
    shp.handshakeMessages.crop(shp.handshakeMessages.getPosition() + length);
    shp.handshakeMessages.rewind();
    return static_cast<int>(length);
}

}  // namespace

void GetReadBuf(SSLHandle& shp, std::uint32_t size) {
    // A connection without a buffer takes over the one its thread has kept, which often saves the
    // allocation.
    if (ThreadSpares* const spares = shp.readBuffer.empty() ? threadSpares() : nullptr)
        shp.readBuffer = std::move(spares->readBuffer);
    if (shp.readBuffer.getLength() < size) {
        shp.readBuffer.setSensitiveData();
        shp.readBuffer.resize(size);
    }
    // The high-water mark since the last wipe. If records of 300 and 5000 bytes pass through a
    // buffer of 18445, releaseReadBuffer clears 5000 bytes.
    shp.readBufferUsed = std::max(shp.readBufferUsed, size);
    // Set on each call, because resizing can move the buffer.
    shp.recordData = shp.readBuffer.getValue();
}

void releaseReadBuffer(SSLHandle& shp) {
    if (shp.holdsInput() || shp.readBuffer.empty())
        return;
    const unsigned size = shp.readBuffer.getLength();
    zvt_memset(shp.readBuffer.getValue(), 0, std::min(std::exchange(shp.readBufferUsed, 0), size));
    // The buffer leaves this connection below, so the pointer must not outlive it.
    shp.recordData = nullptr;
    ThreadSpares* const spares = threadSpares();
    // The thread keeps one spare, and only a larger buffer replaces it.
    if (spares != nullptr && spares->readBuffer.getLength() < size && size <= longestSpare)
        spares->readBuffer = std::move(shp.readBuffer);
    else
        shp.readBuffer = {};
}

void noteOpenedElsewhere(SSLHandle& shp, std::uint32_t length) {
    // With a mark of 300 and a length of 300, only ciphertext is in the buffer. With a mark of
    // 5000, bytes 300 to 4999 may still be plaintext, so the mark stays.
    if (shp.readBufferUsed <= length)  // otherwise the buffer still holds the end of an earlier, longer record
        shp.readBufferUsed = 0;
}

int openRecord(SSLHandle& shp, std::uint32_t length, std::span<std::uint8_t> room) {
    Direction& direction = shp.read;
    TDEAHighwaterCheck(shp, direction, length);
    const RecordInfo info{CipherHighwaterCallback(shp, direction), shp.recordHeader[0], {shp.recordHeader[1], shp.recordHeader[2]}};
    const std::span<std::uint8_t> text = openFragment(direction, info, {shp.recordData, length}, isPaddingStrict(shp), room);
    // An equal start means that the text was written to the caller's room and not over the record.
    if (text.data() == room.data())
        noteOpenedElsewhere(shp, length);
    // The text need not start where the record did, and may lie in the caller's memory.
    shp.recordData = text.data();
    shp.recordLength = static_cast<std::uint32_t>(text.size());
    if (text.empty()) {
        traceMessage("Application data length = 0!!");
        return Code::emptyRecord;
    }
    return static_cast<int>(shp.recordLength);
}

int GetV3Header(SSLHandle& shp) {
    // Unread content comes first, then a buffered message, then a header whose body is still due.
    // Only after these is the socket read.
    if (shp.recordLength != 0)
        return static_cast<int>(shp.recordLength);
    if (holdsWholeMessage(shp)) {
        const std::uint32_t length = announcedLength(shp);
        // Callers take the type from here, and no header is read for a message from the buffer.
        // The message itself stays there until ReadMsg takes it.
        shp.recordHeader[0] = ContentType::handshake;
        return static_cast<int>(length);
    }
    if (shp.recordHeaderPresent)
        return isRecordHeader(shp) ? headerLength(shp) : Code::Engine::badMessage;
    return readHeader(shp);
}

int ReadMsg(SSLHandle& shp, std::span<std::uint8_t> room) {
    if (shp.recordLength != 0)
        return static_cast<int>(shp.recordLength);
    // Each turn adds one handshake record. A message of 304 bytes that is split into 200 and 104
    // needs two turns, and the third check finds it whole.
    for (;;) {
        // Checked as soon as the four header bytes are known. The three-byte length could announce
        // 16 MB, which would otherwise be collected first.
        if (announcedLength(shp) > static_cast<std::uint32_t>(shp.connection->environment->records->maxSslMessageSize))
            throwRecord(Code::Engine::ioFailed, "Length for reading handshake message was greater than application limit", Alert::decodeError);
        if (holdsWholeMessage(shp))
            return takeMessage(shp);
        if (shp.handshakeMessages.getRemaining() != 0)
            traceMessage("ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE");
        if (!shp.recordHeaderPresent) {
            const int length = readHeader(shp);
            if (length <= 0)
                return answerOrThrow(shp, length);
        }
        const int result = readBody(shp, room);
        if (result <= 0 || shp.recordHeader[0] != ContentType::handshake)
            return answerOrThrow(shp, result);
        shp.handshakeMessages.append(shp.recordLength, shp.recordData);
        // The fragment now belongs to handshakeMessages. If the next read blocks with a length
        // left here, the repeated call would return the fragment as a message.
        shp.recordLength = 0;
    }
}

int SSL_Read(SSLHandle& shp, std::uint8_t* destination, int capacity) {
    const int available = ReadMsg(shp, {destination, static_cast<std::size_t>(capacity)});
    if (available < 0) {
        traceMessage(available == Code::emptyRecord  ? "A valid empty Data segment read!!."
                     : available == Code::wouldBlock ? "Performing non-blocking read"
                                                     : "Read V3 Message returned negative number of bytes");
        return available;
    }
    // With 1000 bytes available and a capacity of 400, this call returns 400. The other 600 stay
    // at recordData, and the next call gets them without touching the socket.
    const int count = std::min(available, capacity);
    // Text that was opened directly in the destination is already in place.
    if (count > 0 && shp.recordData != destination)
        std::memcpy(destination, shp.recordData, static_cast<std::size_t>(count));
    shp.recordData += count;
    shp.recordLength -= static_cast<std::uint32_t>(count);
    return count;
}
