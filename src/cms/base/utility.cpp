/*
 * Stateless helpers that turn text into numbers, addresses or upper case, bytes into readable
 * hexadecimal, and error codes into names, and that judge passwords. Character classes are plain
 * ASCII ranges, so no result depends on the locale. Unusable input is reported through the return
 * value: none, 0, an empty text or an error code.
 */
#include "cms/base/utility.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include <arpa/inet.h>

#include "cms/base/errors.h"

namespace {

constexpr char hexDigits[] = "0123456789ABCDEF";

bool isLower(unsigned char c) {
    return c >= 'a' && c <= 'z';
}
bool isUpper(unsigned char c) {
    return c >= 'A' && c <= 'Z';
}
bool isDigit(unsigned char c) {
    return c >= '0' && c <= '9';
}
bool isOther(unsigned char c) {
    return !isLower(c) && !isUpper(c) && !isDigit(c);
}

}  // namespace

ZVTString ZVTUtility::toUpper(const ZVTString& text) {
    ZVTString result = text;
    for (char& c : result) {
        if (isLower(static_cast<unsigned char>(c)))
            c = static_cast<char>(c - ('a' - 'A'));
    }
    return result;
}

std::optional<std::int32_t> ZVTUtility::parseInt(const ZVTString& text) {
    std::int32_t number = 0;
    // Accepts a leading minus, but neither a plus sign nor leading blanks. The comparison of `end`
    // below rejects trailing characters, as in "12x".
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

std::int32_t ZVTUtility::stringToInt(const ZVTString& text) {
    // The text "0" and an invalid text give the same result; parseInt tells them apart.
    return parseInt(text).value_or(0);
}

ZVTString ZVTUtility::binaryToHexString(ZVTASNCBuffer bytes) {
    ZVTString text;
    text.reserve(std::size_t{bytes.getLength()} * 2);
    for (const unsigned char byte : bytes) {
        text += hexDigits[byte >> 4];
        text += hexDigits[byte & 15];
    }
    return text;
}

// Below a heading, each line shows sixteen bytes: their offset, their values in hexadecimal, and the characters.
ZVTString ZVTUtility::hexdump(ZVTASNCBuffer bytes, const char* label) {
    constexpr unsigned perLine = 16;
    ZVTString text = ZVTString(label) + " (" + std::to_string(bytes.getLength()) + " bytes)";
    for (unsigned start = 0; start < bytes.getLength(); start += perLine) {
        const ZVTASNCBuffer line = bytes.sub(start, std::min(perLine, bytes.getLength() - start));
        char offset[16];
        std::snprintf(offset, sizeof offset, "\n%06X ", start);
        text += offset;
        ZVTString characters;
        for (const unsigned char byte : line) {
            text += {' ', hexDigits[byte >> 4], hexDigits[byte & 15]};
            characters += byte >= 0x20 && byte < 0x7F ? static_cast<char>(byte) : '.';
        }
        text.append((perLine - line.getLength()) * 3 + 2, ' ');
        text += characters;
        // Leaves before `start` is increased past the end, since near the largest unsigned length
        // it would wrap to 0 and the loop would not end.
        if (bytes.getLength() - start <= perLine)
            break;
    }
    return text;
}

ZVTString ZVTUtility::getErrorString(int code) {
    const int first = ZVTError::validation.front().code;
    if (code < first || code > ZVTError::validation.back().code)
        return {};
    // The code's distance from the first one is the index, so the table must list consecutive
    // codes in ascending order.
    return ZVTError::validation[static_cast<std::size_t>(code - first)].name;
}

int ZVTUtility::parseIpAddress(const ZVTString& text, ZVTBuffer& address) {
    unsigned char bytes[16];
    // inet_pton stops at the first NUL, so an address followed by NUL and more text would
    // otherwise be accepted.
    if (text.find('\0') == ZVTString::npos) {
        for (const auto& [family, length] : {std::pair{AF_INET, 4U}, std::pair{AF_INET6, 16U}}) {
            if (inet_pton(family, text.c_str(), bytes) == 1) {
                address.assign(length, bytes);
                return 0;
            }
        }
    }
    return ZVTError::badArgument;
}

bool ZVTUtility::checkPasswordStrength(ZVTASNCBuffer password) {
    // Bytes outside ASCII count as others. "abcdefghij12" has 12 bytes but two kinds and fails;
    // "abcdefghiJ12" has three and passes.
    const auto kinds = {isLower, isUpper, isDigit, isOther};
    return password.getLength() >= 12 &&
           std::count_if(kinds.begin(), kinds.end(), [&](auto kind) { return std::any_of(password.begin(), password.end(), kind); }) >= 3;
}
