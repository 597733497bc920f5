#include "tls13/records/padding.h"

namespace {

// Hides from the compiler that a mask is all ones or all zeros, so that it does not generate a branch.
inline std::uint32_t hide(std::uint32_t value) {
    asm volatile("" : "+r"(value));
    return value;
}
inline std::uint32_t maskIfZero(std::uint32_t value) {  // value has 31 bits
    return hide(0U - ((value - 1) >> 31));
}
inline std::uint32_t select(std::uint32_t mask, std::uint32_t whenSet, std::uint32_t whenClear) {
    return (mask & whenSet) | (~mask & whenClear);
}

}  // namespace

tls13InnerType findInnerType(std::span<const std::uint8_t> plaintext) {
    for (std::size_t i = plaintext.size(); i-- > 0;) {
        if (plaintext[i] != 0)
            return {plaintext[i], static_cast<std::uint32_t>(i)};
    }
    return {0, static_cast<std::uint32_t>(plaintext.size())};
}

tls13InnerType findInnerTypeInConstantTime(std::span<const std::uint8_t> plaintext) {
    const auto length = static_cast<std::uint32_t>(plaintext.size());
    std::uint32_t type = 0, index = length - 1;
    for (std::uint32_t i = 0; i < length; ++i) {
        const std::uint32_t byte = plaintext[i], isPadding = maskIfZero(byte);
        type = select(isPadding, type, byte);
        index = select(isPadding, index, i);
    }
    return {static_cast<std::uint8_t>(type), index};
}
