/*
 * Moves bytes in and out of a buffer at a 32-bit position. Copying reads pass one bounds check,
 * and the position moves on only after the copy, so a read that throws leaves it where it was.
 * Writes share that position: they replace what lies under it and append the rest. Operations that
 * replace, shorten or remove the content start again at 0. The dump and the byte comparison touch
 * neither buffer nor position.
 */
#include "codec/stream/data.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iomanip>
#include <limits>

#include "cms/base/exception.h"
#include "cms/base/trace.h"

namespace {
// The sum cannot overflow, because both parts have 32 bits.
bool isInside(unsigned offset, unsigned count, unsigned length) {
    // With 32 bits, offset 0xFFFFFFFF and count 1 would add up to 0 and pass; here the sum is
    // 0x100000000 and fails.
    return std::uint64_t(offset) + count <= length;
}

[[noreturn]] void throwRange() {
    ZVTException range(__FILE__, __LINE__, ZVTError::outOfRange, "fewer bytes than asked for");
    traceMessage("catch in zvtsslData::getBoundsCheckedPointer", ZVTTraceMask::failure);
    range.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    throw range;
}
}  // namespace

unsigned zvtsslData::advance(unsigned count) {
    // Stops at the maximum instead of wrapping around into the buffer.
    d_position = static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t(d_position) + count, std::numeric_limits<std::uint32_t>::max()));
    return count;
}

const unsigned char* zvtsslData::getBoundsCheckedPointer(unsigned count, bool noThrow) const {
    // A position beyond the end fails even for a count of 0: with 4 bytes and position 5, 5 + 0
    // exceeds 4.
    if (!isInside(d_position, count, getLength())) {
        if (noThrow)
            return nullptr;
        throwRange();
    }
    return getLength() != 0 ? d_buffer.getValue() + d_position : nullptr;
}

void zvtsslData::readBytes(ZVTFastBuffer& destination, unsigned count) {
    // Returning before the range check lets readRest work beyond the end, where 0 bytes remain but
    // the check would throw.
    if (count == 0)
        return;
    const unsigned char* bytes = getBoundsCheckedPointer(count);
    if (isSensitiveData())
        destination.setSensitiveData();
    destination.append(count, bytes);
    d_position += count;
}

void zvtsslData::readInto(ZVTFastBuffer& destination, unsigned count) {
    // Cleared first, so a read that throws leaves the destination empty.
    destination.clear();
    readBytes(destination, count);
}

ZVTFastBuffer zvtsslData::read(unsigned count) {
    ZVTFastBuffer bytes;
    readBytes(bytes, count);
    return bytes;
}

unsigned zvtsslData::write(const void* bytes, unsigned count) {
    if (count == 0)
        return 0;
    // A position equal to the length appends; a larger one would make the subtraction below wrap
    // around.
    if (d_position > getLength())
        throwRange();
    // With 10 bytes, position 8 and count 5, 2 bytes are replaced and 3 appended; length and
    // position end at 13.
    const unsigned replaced = std::min(count, getLength() - d_position);
    if (replaced != 0)
        std::memcpy(d_buffer.getValue() + d_position, bytes, replaced);
    d_buffer.append(count - replaced, static_cast<const unsigned char*>(bytes) + replaced);
    d_position += count;
    return count;
}

unsigned zvtsslData::write(const ZVTFastBuffer& bytes) {
    if (bytes.isSensitiveData())
        setSensitiveData();
    return write(bytes.getValue(), bytes.getLength());
}

void zvtsslData::assign(unsigned count, const void* bytes) {
    d_buffer.assign(count, bytes);
    d_position = 0;
}

void zvtsslData::crop(unsigned drop) {
    d_buffer.crop(std::min(drop, getLength()));
    d_position = 0;
}

void zvtsslData::clear() {
    d_buffer.clear();
    d_position = 0;
}

ZVTFastBuffer zvtsslData::takeBuffer() {
    d_position = 0;
    return std::move(d_buffer);
}

std::ostream& zvtsslData::display(std::ostream& out, int indent, const ZVTString& label, ZVTASNCBuffer bytes) {
    if (bytes.empty())
        return out;
    constexpr unsigned perLine = 16;
    const std::string margin(static_cast<std::size_t>(std::max(indent, 0)), ' ');
    const bool armoured = label != " ";
    const char fill = out.fill('0');
    const std::streamsize width = out.width(0);

    if (armoured)
        out << margin << "-----BEGIN " << label << "-----\n";
    out << std::hex << std::uppercase;
    for (unsigned start = 0; start < bytes.getLength(); start += perLine) {
        const unsigned count = std::min(perLine, bytes.getLength() - start);
        const unsigned char* line = bytes.getValue() + start;
        out << margin;
        for (unsigned i = 0; i < count; ++i)
            out << std::setw(2) << unsigned(line[i]) << ' ';
        // Each missing byte leaves 3 columns, so the text column lines up: 14 bytes get 3 * 2 + 4
        // = 10 spaces, a full line gets 4.
        out << std::string(3 * (perLine - count) + 4, ' ');
        for (unsigned i = 0; i < count; ++i)
            out << (line[i] >= 0x20 && line[i] <= 0x7E ? static_cast<char>(line[i]) : '.');
        out << '\n';
    }
    if (armoured)
        out << margin << "-----END " << label << "-----\n";

    out.fill(fill);
    out.width(width);
    return out << std::dec;
}

unsigned char zvtsslData::constantTimeByteDiffers(unsigned char a, unsigned char b) {
    // The atomic keeps the compiler from changing the surrounding loop into one that stops at the first difference.
    std::atomic<unsigned> difference{0};
    // For 0x12 and 0x13 the difference is 1: 0 - 1 is 0xFFFFFFFF, and the low byte after the shift
    // is 0xFF. Equal bytes give 0.
    difference.fetch_add(static_cast<unsigned>(a ^ b), std::memory_order_relaxed);
    // For 1 to 255, the subtraction borrows; its sign bits form the mask.
    return static_cast<unsigned char>((0U - difference.fetch_add(0, std::memory_order_relaxed)) >> 8);
}
