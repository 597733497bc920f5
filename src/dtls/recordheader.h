#pragma once

#include <span>

#include "codec/dtls/messages.h"
#include "record/krycontext.h"

// The thirteen bytes in front of a record, read and written where they stand: no record is copied for them.
//
//     type | version, 2 | epoch, 2 | number, 6 | length, 2
//
// Epoch and number together take the place of the sequence number of TLS in MACs and nonces.

// Each ChangeCipherSpec begins an epoch. Without renegotiation there are two.
namespace Epoch {
enum Value : unsigned { plain = 0, keyed = 1 };
}

constexpr unsigned dtlsRecordHeaderSize = 13;
constexpr unsigned recordNumberBits = 48;
constexpr std::uint64_t largestRecordNumber = (std::uint64_t{1} << recordNumberBits) - 1;

constexpr std::uint64_t joinEpochAndNumber(unsigned epoch, std::uint64_t number) {
    return std::uint64_t{epoch} << recordNumberBits | number;
}
constexpr unsigned getRecordEpoch(const RecordInfo& info) {
    return static_cast<unsigned>(info.sequence >> recordNumberBits);
}
constexpr std::uint64_t getRecordNumber(const RecordInfo& info) {
    return info.sequence & largestRecordNumber;
}

// The whole size of the record that begins with these bytes, as far as they tell it: that of a header while there are fewer.
unsigned getAnnouncedSize(ZVTASNCBuffer begun);
RecordInfo readRecordHeader(ZVTASNCBuffer record);  // throws when it is short
void writeRecordHeader(std::span<std::uint8_t> record, const RecordInfo& info);
