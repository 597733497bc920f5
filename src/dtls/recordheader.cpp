#include "dtls/recordheader.h"

#include <algorithm>

namespace {

constexpr unsigned versionAt = 1, sequenceAt = 3, lengthAt = 11;

std::uint64_t readBigEndian(ZVTASNCBuffer bytes, unsigned from, unsigned to) {
    std::uint64_t number = 0;
    for (const unsigned char byte : bytes.sub(from, to - from))
        number = number << 8 | byte;
    return number;
}

}  // namespace

unsigned getAnnouncedSize(ZVTASNCBuffer begun) {
    constexpr unsigned headerSize = DTLSV10Record::headerSize;
    return begun.getLength() < headerSize ? headerSize : headerSize + static_cast<unsigned>(readBigEndian(begun, lengthAt, headerSize));
}

RecordInfo readRecordHeader(ZVTASNCBuffer record) {
    return {readBigEndian(record, sequenceAt, lengthAt), record[0], {record[versionAt], record[versionAt + 1]}};
}

// The MAC covers the same fields, with epoch and number in front.
void writeRecordHeader(std::span<std::uint8_t> record, const RecordInfo& info) {
    const RecordMacHeader fields = encodeMacHeader(info, record.size() - DTLSV10Record::headerSize);
    std::rotate_copy(fields.begin(), fields.begin() + sizeof info.sequence, fields.begin() + lengthAt, record.begin());
    std::copy(fields.begin() + lengthAt, fields.end(), record.begin() + lengthAt);
}
