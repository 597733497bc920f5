#pragma once

#include <array>

#include "state/handle.h"

// The records of SSL 2.0.
//
//   1, 15 bits of length                                 | MAC | data
//   0, escape bit, 14 bits of length, length of padding  | MAC | data | padding
//
// Everything after the header is encrypted, and the state of the cipher continues from record to record. Before there are keys, a record contains
// only the message. Both directions count every record, including unprotected ones.

// The most data that one record can have. With MAC and padding, its length still fits the longer header.
constexpr std::uint32_t largestV2Data = 16359;

// Seals as much data as fits into one record into the output queue, and returns how much that was.
std::uint32_t sealV2Record(SSLHandle& shp, ZVTASNCBuffer data);

class SSLV2RecordReader {
public:
    explicit SSLV2RecordReader(SSLHandle& shp) : d_shp(shp) {}

    // Reads until the next record with data, and stores it in recordData and recordLength. Returns its length, 0 if the peer has closed, or the code
    // of a socket that blocks or fails: the next call continues where this one stopped. Throws for a record that ends the connection.
    int readMessage();

private:
    enum class Awaited { length, padding, body };

    SSLHandle& d_shp;
    Awaited d_awaited = Awaited::length;
    std::array<std::uint8_t, 2> d_lengthBytes{};
    std::uint8_t d_paddingLength = 0;
    std::uint32_t d_bodyLength = 0;

    int readHeader();
    int readRecord();
    std::span<std::uint8_t> open(std::span<std::uint8_t> body);
};
