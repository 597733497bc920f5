#pragma once

#include <cstdint>
#include <ostream>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// The stream that every codec reads from and writes to: a position over one buffer.
//
// Reads check their range, so bytes of a peer can be read without a test of one's own. The position itself may be set anywhere; beyond
// the end nothing remains.
class zvtsslData {
public:
    zvtsslData() = default;
    explicit zvtsslData(ZVTFastBuffer bytes) : d_buffer(std::move(bytes)) {}
    explicit zvtsslData(ZVTASNCBuffer bytes) : d_buffer(bytes) {}

    // Position
    unsigned getPosition() const { return d_position; }
    void setPosition(unsigned position) { d_position = position; }
    unsigned getLength() const { return d_buffer.getLength(); }
    unsigned getRemaining() const { return d_position < getLength() ? getLength() - d_position : 0; }
    void rewind() { d_position = 0; }
    unsigned seekEnd() { return d_position = getLength(); }
    unsigned advance(unsigned count);
    unsigned stepBack(unsigned count);  // changes nothing when that would pass the start; answers the position

    // Reading at the position. What does not remain throws a ZVTException.
    ZVTFastBuffer read(unsigned count);
    ZVTFastBuffer readRest() { return read(getRemaining()); }
    void readInto(ZVTFastBuffer& destination, unsigned count);                                 // replaces its content and keeps its storage
    void readBytes(ZVTFastBuffer& destination, unsigned count);                                // appends
    void readData(zvtsslData& destination, unsigned count);                                    // replaces; a count of 0 leaves it alone
    const unsigned char* getBoundsCheckedPointer(unsigned count, bool noThrow = false) const;  // null when too few remain and noThrow is set
    const unsigned char* getBoundsCheckedPointer(unsigned count, unsigned offset, bool noThrow) const;

    // Writing at the position: replaces what stands there and grows past the end.
    unsigned write(const void* bytes, unsigned count);
    unsigned write(ZVTASNCBuffer bytes) { return write(bytes.getValue(), bytes.getLength()); }
    unsigned write(const ZVTFastBuffer& bytes);
    unsigned write(const zvtsslData& other) { return write(other.d_buffer); }
    void extend(unsigned count);  // zero bytes, until so many remain
    void reserve(unsigned count) { extend(count); }
    // A hint that saves a fresh stream from growing step by step.
    void expect(unsigned count) {
        if (d_buffer.empty())
            d_buffer.reserve(count);
    }
    void assignAt(unsigned index, unsigned value) { d_buffer.assignAt(index, static_cast<unsigned char>(value)); }

    // The whole content. Appending and prepending leave the position alone, all others set it to 0.
    void append(unsigned count, const void* bytes) { d_buffer.append(count, bytes); }
    void append(ZVTASNCBuffer bytes) { d_buffer.append(bytes); }
    void append(const ZVTFastBuffer& bytes) { d_buffer.append(bytes); }
    void append(const zvtsslData& other) { d_buffer.append(other.d_buffer); }
    void prepend(ZVTFastBuffer bytes);
    void prepend(ZVTASNCBuffer bytes) { prepend(ZVTFastBuffer(bytes)); }
    void prepend(const zvtsslData& other) { prepend(other.d_buffer); }
    void assign(unsigned count, const void* bytes);
    void assign(ZVTASNCBuffer bytes) { assign(bytes.getLength(), bytes.getValue()); }
    void assign(const ZVTFastBuffer& bytes);
    void truncate(unsigned keep);
    void crop(unsigned drop);
    void crop(unsigned first, unsigned last);  // keeps [first, last); throws when that leaves the buffer
    void clear();
    void wipe();  // the same length, all zero
    void copyTo(ZVTFastBuffer& destination) const { destination = d_buffer; }
    const ZVTFastBuffer& getBuffer() const { return d_buffer; }
    ZVTFastBuffer takeBuffer();  // moves the content out

    void setSensitiveData() { d_buffer.setSensitiveData(); }
    bool isSensitiveData() const { return d_buffer.isSensitiveData(); }

    // A hexadecimal dump, 16 bytes to a line. The label stands in an armour around it, unless it is " ". Leaves the stream's upper-case
    // flag set: numbers printed after a dump are upper-case.
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const { return display(out, indent, label, d_buffer); }
    static std::ostream& display(std::ostream& out, int indent, const ZVTString& label, ZVTASNCBuffer bytes);

    // For MACs. 0 when both hold the same bytes from their positions on, else 0xFF; the time tells the length alone.
    static unsigned char constantTimeCompare(const zvtsslData& a, const zvtsslData& b);
    static unsigned char constantTimeMask(unsigned char value);  // 0xFF unless the value is 0
    static unsigned char constantTimeByteDiffers(unsigned char a, unsigned char b);
    static unsigned char constantTimeCompareBytes(const unsigned char* a, const unsigned char* b, unsigned count);

private:
    std::uint32_t d_position = 0;
    ZVTFastBuffer d_buffer;
};

// Copies `count` bytes of the source over the destination when the flag is 0, both from their positions on. Reads and writes the same bytes
// whatever the flag: time tells nothing about it. Throws when either holds fewer.
void ssl_ConstantTimeSelect(zvtsslData& destination, const zvtsslData& source, unsigned char flag, unsigned count);

// Lets codecs read the elements inside a buffer of theirs without a copy: the bytes move into a stream and return on every way out.
class zvtsslInnerData : public zvtsslData {
public:
    explicit zvtsslInnerData(ZVTFastBuffer& bytes) : zvtsslData(std::move(bytes)), d_home(bytes) {}
    ~zvtsslInnerData() { d_home = takeBuffer(); }
    zvtsslInnerData(const zvtsslInnerData&) = delete;
    zvtsslInnerData& operator=(const zvtsslInnerData&) = delete;

private:
    ZVTFastBuffer& d_home;
};
