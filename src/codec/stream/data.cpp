#include "codec/stream/data.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iomanip>
#include <limits>

#include "cms/base/exception.h"
#include "cms/base/trace.h"

namespace {
// The sum cannot wrap: both parts have 32 bits.
bool isInside(unsigned offset, unsigned count, unsigned length) {
    return std::uint64_t(offset) + count <= length;
}

[[noreturn]] void throwRange() {
    ZVTException range(__FILE__, __LINE__, ZVTError::outOfRange, "fewer bytes than asked for");
    ZVTTrace& tracer = *ZVTTrace::s_defaultTracePtr;
    if (tracer.wants(ZVTTraceMask::library, ZVTTraceMask::failure)) {
        tracer.write(__FILE__, __LINE__, ZVTTraceMask::library, ZVTTraceMask::failure, "catch in zvtsslData::getBoundsCheckedPointer");
        range.trace(ZVTTraceMask::library, tracer);
    }
    throw range;
}
}  // namespace

unsigned zvtsslData::advance(unsigned count) {
    // Stops at the top instead of wrapping back into the buffer.
    d_position = static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t(d_position) + count, std::numeric_limits<std::uint32_t>::max()));
    return count;
}

unsigned zvtsslData::stepBack(unsigned count) {
    if (count <= d_position)
        d_position -= count;
    return d_position;
}

const unsigned char* zvtsslData::getBoundsCheckedPointer(unsigned count, unsigned offset, bool noThrow) const {
    if (!isInside(offset, count, getLength())) {
        if (noThrow)
            return nullptr;
        throwRange();
    }
    return getLength() != 0 ? d_buffer.getValue() + offset : nullptr;
}

const unsigned char* zvtsslData::getBoundsCheckedPointer(unsigned count, bool noThrow) const {
    return getBoundsCheckedPointer(count, d_position, noThrow);
}

void zvtsslData::readBytes(ZVTFastBuffer& destination, unsigned count) {
    if (count == 0)
        return;
    const unsigned char* bytes = getBoundsCheckedPointer(count);
    if (isSensitiveData())
        destination.setSensitiveData();
    destination.append(count, bytes);
    d_position += count;
}

void zvtsslData::readInto(ZVTFastBuffer& destination, unsigned count) {
    destination.clear();
    readBytes(destination, count);
}

ZVTFastBuffer zvtsslData::read(unsigned count) {
    ZVTFastBuffer bytes;
    readBytes(bytes, count);
    return bytes;
}

void zvtsslData::readData(zvtsslData& destination, unsigned count) {
    if (count == 0)
        return;
    destination.d_buffer = read(count);
    destination.d_position = 0;
}

unsigned zvtsslData::write(const void* bytes, unsigned count) {
    if (count == 0)
        return 0;
    if (d_position > getLength())
        throwRange();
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

void zvtsslData::extend(unsigned count) {
    const std::uint64_t wanted = std::uint64_t(d_position) + count;
    if (wanted > std::numeric_limits<std::uint32_t>::max())
        throwRange();
    if (wanted > getLength())
        d_buffer.resize(static_cast<unsigned>(wanted));
}

void zvtsslData::prepend(ZVTFastBuffer bytes) {
    bytes.append(d_buffer);
    d_buffer = std::move(bytes);
}

void zvtsslData::assign(const ZVTFastBuffer& bytes) {
    d_buffer = bytes;
    d_position = 0;
}

void zvtsslData::assign(unsigned count, const void* bytes) {
    d_buffer.assign(count, bytes);
    d_position = 0;
}

void zvtsslData::truncate(unsigned keep) {
    d_buffer.truncate(keep);
    d_position = 0;
}

void zvtsslData::crop(unsigned drop) {
    d_buffer.crop(std::min(drop, getLength()));
    d_position = 0;
}

void zvtsslData::crop(unsigned first, unsigned last) {
    if (first > last || last > getLength())
        throwRange();
    d_buffer.crop(first, last);
    d_position = 0;
}

void zvtsslData::clear() {
    d_buffer.clear();
    d_position = 0;
}

void zvtsslData::wipe() {
    const unsigned length = getLength();
    clear();
    extend(length);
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

unsigned char zvtsslData::constantTimeMask(unsigned char value) {
    // For 1 to 255 the subtraction borrows; its sign bits are the mask.
    return static_cast<unsigned char>((0U - value) >> 8);
}

unsigned char zvtsslData::constantTimeByteDiffers(unsigned char a, unsigned char b) {
    // The way through an atomic keeps the compiler from turning the loop around this into one that ends at the first difference.
    std::atomic<unsigned> difference{0};
    difference.fetch_add(static_cast<unsigned>(a ^ b), std::memory_order_relaxed);
    return constantTimeMask(static_cast<unsigned char>(difference.fetch_add(0, std::memory_order_relaxed)));
}

unsigned char zvtsslData::constantTimeCompareBytes(const unsigned char* a, const unsigned char* b, unsigned count) {
    unsigned char differs = 0;
    for (unsigned i = 0; i < count; ++i)
        differs = static_cast<unsigned char>(differs | constantTimeByteDiffers(a[i], b[i]));
    return constantTimeMask(differs);
}

unsigned char zvtsslData::constantTimeCompare(const zvtsslData& a, const zvtsslData& b) {
    if (a.d_position > a.getLength() || b.d_position > b.getLength() || a.getRemaining() != b.getRemaining())
        return 0xFF;
    return constantTimeCompareBytes(a.getBoundsCheckedPointer(0), b.getBoundsCheckedPointer(0), a.getRemaining());
}

void ssl_ConstantTimeSelect(zvtsslData& destination, const zvtsslData& source, unsigned char flag, unsigned count) {
    const unsigned char* from = source.getBoundsCheckedPointer(count);
    const unsigned char* into = destination.getBoundsCheckedPointer(count);
    const volatile unsigned char keep = zvtsslData::constantTimeMask(flag);  // hides from the compiler that it is all or nothing
    if (source.isSensitiveData())
        destination.setSensitiveData();
    for (unsigned i = 0; i < count; ++i)
        destination.assignAt(destination.getPosition() + i, (into[i] & keep) | (from[i] & ~keep));
}
