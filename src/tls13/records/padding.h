#pragma once

#include <cstdint>
#include <span>

// Where the type byte of an inner plaintext stands: the last one that is not zero.
struct tls13InnerType {
    std::uint8_t type;    // 0: there is none
    std::uint32_t index;  // what stands in front of it is the content
};

tls13InnerType findInnerType(std::span<const std::uint8_t> plaintext);
// The same in a time that tells the length alone. `plaintext` is not empty.
tls13InnerType findInnerTypeInConstantTime(std::span<const std::uint8_t> plaintext);
