#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

namespace ZVTUtility {
ZVTString toUpper(const ZVTString& text);                     // ASCII
std::optional<std::int32_t> parseInt(const ZVTString& text);  // none unless the text is a decimal number that fits
std::int32_t stringToInt(const ZVTString& text);              // the same, but 0 instead of none
ZVTString binaryToHexString(ZVTASNCBuffer bytes);             // upper-case digits, no separators
ZVTString hexdump(ZVTASNCBuffer bytes, const char* label = "HEX");
ZVTString getErrorString(int code);                             // Chain::expired: "ZVTVAL_ERR_CERT_EXPIRED"; unknown: ""
int parseIpAddress(const ZVTString& text, ZVTBuffer& address);  // 0 with 4 or 16 bytes, else badArgument
bool checkPasswordStrength(ZVTASNCBuffer password);             // 12 bytes, three of: lower, upper, digit, other
}  // namespace ZVTUtility
