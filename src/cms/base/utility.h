#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

namespace ZVTUtility {
ZVTString toUpper(const ZVTString& text);                     // ASCII
std::optional<std::int32_t> parseInt(const ZVTString& text);  // none unless the text is a decimal number that fits
std::int32_t stringToInt(const ZVTString& text);              // 0 unless the text is a decimal number that fits
ZVTString binaryToHexString(ZVTASNCBuffer bytes);             // upper-case digits, no separators
ZVTString hexdump(ZVTASNCBuffer bytes, const char* label = "HEX");
ZVTString getErrorString(int code);                             // Chain::expired: "ZVTVAL_ERR_CERT_EXPIRED"; unknown: ""
int parseIpAddress(const ZVTString& text, ZVTBuffer& address);  // returns 0 and 4 or 16 bytes, or badArgument
bool checkPasswordStrength(ZVTASNCBuffer password);             // at least 12 bytes, with three of: lower case, upper case, digits, others
}  // namespace ZVTUtility
