#pragma once

#include <cstdint>

#include "state/cipherspec.h"

// The numbers in the header of a record.

// Each ChangeCipherSpec begins an epoch. Without renegotiation there are two.
namespace Epoch {
enum Value : unsigned { plain = 0, keyed = 1 };
}

constexpr unsigned recordNumberBits = 48;

// What takes the place of the sequence number of TLS in MACs and nonces.
constexpr std::uint64_t joinEpochAndNumber(unsigned epoch, std::uint64_t number) {
    return std::uint64_t{epoch} << recordNumberBits | number;
}

constexpr ProtocolVersion versionDTLS10{1, 0}, versionDTLS12{1, 2};
