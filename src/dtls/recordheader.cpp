/*
 * Reads and writes the fixed header of a record: the type, two bytes of version, eight bytes that
 * hold epoch and number as one value, and two bytes of length.
 */
#include "dtls/recordheader.h"

#include "cms/base/byteorder.h"

namespace {

constexpr unsigned versionAt = 1, sequenceAt = 3, lengthAt = 11;

}  // namespace

// Until a whole header is there, the answer is just its size, so ask again when more has arrived.
// Length bytes 1 and 2 announce 258 bytes after the header.
unsigned getAnnouncedSize(ZVTASNCBuffer begun) {
    if (begun.getLength() < dtlsRecordHeaderSize)
        return dtlsRecordHeaderSize;
    const std::uint8_t* const header = begun.getValue();
    return dtlsRecordHeaderSize + static_cast<unsigned>(header[lengthAt] << 8 | header[lengthAt + 1]);
}

RecordInfo readRecordHeader(ZVTASNCBuffer record) {
    const std::uint8_t* const header = record.sub(0, lengthAt).getValue();
    return {loadBigEndian64(header + sequenceAt), header[0], {header[versionAt], header[versionAt + 1]}};
}

// The span covers header and text, and must not be shorter than the header, or the subtraction
// wraps around.
void writeRecordHeader(std::span<std::uint8_t> record, const RecordInfo& info) {
    const std::size_t length = record.size() - dtlsRecordHeaderSize;
    record[0] = info.type;
    record[versionAt] = info.version.major;
    record[versionAt + 1] = info.version.minor;
    storeBigEndian64(&record[sequenceAt], info.sequence);
    record[lengthAt] = static_cast<std::uint8_t>(length >> 8);
    record[lengthAt + 1] = static_cast<std::uint8_t>(length);
}
