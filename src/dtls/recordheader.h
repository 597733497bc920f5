#pragma once

#include <span>

#include "codec/dtls/messages.h"
#include "record/krycontext.h"

// The thirteen-byte header of a record, read and written in place, so that no record has to be copied.
//
//     type | version, 2 | epoch, 2 | number, 6 | length, 2
//
// In MACs and nonces, epoch and number together replace the sequence number of TLS.

// Each ChangeCipherSpec starts an epoch. There is no renegotiation, so there are only two.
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

// The total size of the record that starts with these bytes. If they are too few to tell, the size of a header.
unsigned getAnnouncedSize(ZVTASNCBuffer begun);
RecordInfo readRecordHeader(ZVTASNCBuffer record);  // throws if it is too short
void writeRecordHeader(std::span<std::uint8_t> record, const RecordInfo& info);
