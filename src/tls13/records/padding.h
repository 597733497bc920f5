#pragma once

#include <cstdint>
#include <span>

// The position of an inner plaintext's type byte: the last byte that is not zero.
struct tls13InnerType {
    std::uint8_t type;    // 0: there is none
    std::uint32_t index;  // everything before it is the content
};

tls13InnerType findInnerType(std::span<const std::uint8_t> plaintext);
// The same in a time that depends only on the length. `plaintext` must not be empty.
tls13InnerType findInnerTypeInConstantTime(std::span<const std::uint8_t> plaintext);
