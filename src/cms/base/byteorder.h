#pragma once

#include <endian.h>

#include <cstdint>
#include <cstring>

// Big-endian sequence numbers. They are read and written as whole words: a processor stalls when it reads a word that was just written byte by byte.

inline std::uint32_t loadBigEndian32(const std::uint8_t* bytes) {
    std::uint32_t word;
    std::memcpy(&word, bytes, sizeof word);
    return be32toh(word);
}

inline std::uint64_t loadBigEndian64(const std::uint8_t* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return be64toh(word);
}

inline void storeBigEndian64(std::uint8_t* bytes, std::uint64_t number) {
    const std::uint64_t word = htobe64(number);
    std::memcpy(bytes, &word, sizeof word);
}

// The nonce of a record: twelve fixed bytes, with the record number XORed into the last eight.
inline void writeRecordNonce(std::uint8_t* nonce, const std::uint8_t* fixed, std::uint64_t number) {
    constexpr std::size_t numberAt = 4;
    std::memcpy(nonce, fixed, numberAt);
    storeBigEndian64(nonce + numberAt, loadBigEndian64(fixed + numberAt) ^ number);
}
