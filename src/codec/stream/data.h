#pragma once

#include <cstdint>
#include <ostream>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// The stream that all codecs read from and write to: a buffer with a position.
//
// Reads check their range, so data of a peer can be read without additional tests. The position can be set to any value; beyond the end, nothing
// remains.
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
    unsigned advance(unsigned count);

    // Reading at the position. Throws a ZVTException if too little remains.
    ZVTFastBuffer read(unsigned count);
    ZVTFastBuffer readRest() { return read(getRemaining()); }
    void readInto(ZVTFastBuffer& destination, unsigned count);                                 // replaces its content and keeps its storage
    void readBytes(ZVTFastBuffer& destination, unsigned count);                                // appends
    const unsigned char* getBoundsCheckedPointer(unsigned count, bool noThrow = false) const;  // with noThrow, null if too few remain

    // Writing at the position: overwrites what is there, and extends the buffer if necessary.
    unsigned write(const void* bytes, unsigned count);
    unsigned write(ZVTASNCBuffer bytes) { return write(bytes.getValue(), bytes.getLength()); }
    unsigned write(const ZVTFastBuffer& bytes);
    // A hint, so that a new stream does not have to grow step by step.
    void expect(unsigned count) {
        if (d_buffer.empty())
            d_buffer.reserve(count);
    }

    // The whole content. `append` does not change the position; assign, crop, clear and takeBuffer set it to 0.
    void append(unsigned count, const void* bytes) { d_buffer.append(count, bytes); }
    void append(ZVTASNCBuffer bytes) { d_buffer.append(bytes); }
    void append(const ZVTFastBuffer& bytes) { d_buffer.append(bytes); }
    void append(const zvtsslData& other) { d_buffer.append(other.d_buffer); }
    void assign(unsigned count, const void* bytes);
    void crop(unsigned drop);
    void clear();
    const ZVTFastBuffer& getBuffer() const { return d_buffer; }
    ZVTFastBuffer takeBuffer();  // moves the content out of the stream

    void setSensitiveData() { d_buffer.setSensitiveData(); }
    bool isSensitiveData() const { return d_buffer.isSensitiveData(); }

    // A hexadecimal dump, 16 bytes per line. The label is printed as a frame around it, unless it is " ". Leaves the stream's upper-case flag set, so
    // numbers printed after a dump are in upper case.
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const { return display(out, indent, label, d_buffer); }
    static std::ostream& display(std::ostream& out, int indent, const ZVTString& label, ZVTASNCBuffer bytes);

    // Returns 0xFF if the two differ, otherwise 0, without branching on either.
    static unsigned char constantTimeByteDiffers(unsigned char a, unsigned char b);

private:
    std::uint32_t d_position = 0;
    ZVTFastBuffer d_buffer;
};

// Lets codecs read the elements inside one of their buffers without a copy: the bytes move into this stream, and back when it is destroyed.
class zvtsslInnerData : public zvtsslData {
public:
    explicit zvtsslInnerData(ZVTFastBuffer& bytes) : zvtsslData(std::move(bytes)), d_home(bytes) {}
    ~zvtsslInnerData() { d_home = takeBuffer(); }
    zvtsslInnerData(const zvtsslInnerData&) = delete;
    zvtsslInnerData& operator=(const zvtsslInnerData&) = delete;

private:
    ZVTFastBuffer& d_home;
};
