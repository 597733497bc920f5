#pragma once

#include <string_view>

#include "cms/base/exception.h"

inline ZVTBuffer hex(std::string_view digits) {
    const auto value = [](char c) { return static_cast<unsigned>(c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10); };
    ZVTBuffer bytes;
    for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.append(static_cast<unsigned char>(value(digits[i]) << 4 | value(digits[i + 1])));
    return bytes;
}
inline ZVTASNCBuffer text(std::string_view characters) {
    return ZVTASNCBuffer(characters);
}

// Returns the number that a call throws, or 0.
template <class F>
int errorOf(F&& call) {
    try {
        (void)call();
        return 0;
    } catch (const ZVTException& failure) {
        return failure.getError();
    }
}
