/*
 * Converts between lists of suite names, suite codes and the code strings of the old interface by
 * looking them up in `catalogue`. The parse functions turn a code string into names; the getters
 * go the other way, from the stored codes of one protocol to names or to a code string. Codes
 * above 0xFFFF are the SSLv2 kinds, and a shift by 16 bits tells them from the two-byte codes.
 */
#include "catalogue/ciphersuite.h"
#include "catalogue/suites.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"

// The code strings of the old interface identify an SSLv2 kind by its first byte, as one digit, and any other suite by its last byte, as two
// hexadecimal digits. So they cover only suites whose first byte is 00, and the two of SSLv3 that start with FE.

using Suites::catalogue;

// An SSLv2 code has a nonzero third byte, so its `code >> 8` is at least 0x100 and fails both
// tests.
static bool hasShortCode(std::uint32_t code) {
    return code >> 8 == 0x00 || code >> 8 == 0xFE;
}

// Suites with DHE are accepted, but never written.
static bool isWrittenShort(std::uint32_t code) {
    return hasShortCode(code) && !nameOf(catalogue, code).starts_with("TLS_DHE_");
}

static int hexDigit(char character) {
    if (character >= '0' && character <= '9')
        return character - '0';
    if (character >= 'a' && character <= 'f')
        return character - 'a' + 10;
    if (character >= 'A' && character <= 'F')
        return character - 'A' + 10;
    return -1;
}

void CipherSuite::parse_oldAPI_V2(const ZVTConstString& text, NameList& list) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::parse_oldAPI_V2");
    if (text.empty())
        return;
    // From here on the old contents are gone. If a later character is refused, the names found
    // before it stay in the list.
    list.clear();
    if (text.compare_ignorecase("NONE") == 0)
        return;
    for (char digit : std::string_view(text)) {
        const auto first = static_cast<std::uint32_t>(hexDigit(digit));
        // The test for a nonzero first byte keeps '0' from matching the two-byte suites. A
        // character that is no digit has become 0xFFFFFFFF, which no `code >> 16` can equal, so it
        // ends in badV2Cipher.
        auto kind = std::ranges::find_if(catalogue, [&](const NamedCode& suite) { return suite.code >> 16 != 0 && suite.code >> 16 == first; });
        if (kind == std::end(catalogue))
            throwError<ZVTSSLException>(Code::badV2Cipher);
        list.push_back(ZVTConstString::ofStatic(kind->name));
    }
}

void CipherSuite::parse_oldAPI_V3(const ZVTConstString& text, NameList& list) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::parse_oldAPI_V3");
    if (text.empty())
        return;
    list.clear();
    if (text.compare_ignorecase("NONE") == 0)
        return;
    if (text.length() % 2 != 0)
        throwError<ZVTSSLException>(ZVT_INVALID_PARAMETER, "INVALID_PARAMETER");
    for (std::size_t i = 0; i < text.length(); i += 2) {
        const int high = hexDigit(text.at(i)), low = hexDigit(text.at(i + 1));
        auto suite = std::ranges::find_if(catalogue, [&](const NamedCode& entry) {
            // Both digits must be checked before the sum: "1G" would give 16 - 1 = 15 and match a
            // suite ending in 0F. A valid "2F" gives 2 * 16 + 15 = 47.
            return hasShortCode(entry.code) && high >= 0 && low >= 0 && static_cast<int>(entry.code & 0xFF) == high * 16 + low;
        });
        if (suite == std::end(catalogue))
            throwError<ZVTSSLException>(Code::badV3Cipher);
        list.push_back(ZVTConstString::ofStatic(suite->name));
    }
}

ZVTString CipherSuite::getCipherString(CipherProtocol protocol) const {
    TraceFunctionGuard guard(ZVTTraceMask::library, "CipherSuite::unparse");
    return write(namesOf(catalogue, (*this)[protocol]));
}

ZVTString CipherSuite::getCipherString_oldAPI(CipherProtocol protocol) const {
    TraceFunctionGuard guard(ZVTTraceMask::library,
                             protocol == CipherProtocol::SSLV20 ? "CipherSuite::unparse_oldAPI_V2" : "CipherSuite::unparse_oldAPI_V3");
    ZVTString text;
    for (std::uint32_t code : (*this)[protocol]) {
        constexpr char digits[] = "0123456789ABCDEF";
        // The code itself decides between one digit and two; `protocol` only selects the stored
        // list and the trace name. Codes that fit neither form are skipped without an error, so
        // the text can describe fewer suites than are stored.
        if (code >> 16 != 0) {
            text += digits[code >> 16];
        } else if (isWrittenShort(code)) {
            text += digits[code >> 4 & 0xF];
            text += digits[code & 0xF];
        }
    }
    return text;
}

bool CipherSuite::getCipherSpecName(std::uint32_t code, ZVTConstString& name) {
    // Only two-byte codes are looked up here, so an SSLv2 kind gives false even if the catalogue
    // names it. On false, `name` keeps its value.
    const std::string_view found = code >> 16 == 0 ? nameOf(catalogue, code) : std::string_view();
    if (found.empty())
        return false;
    name = ZVTConstString::ofStatic(found);
    return true;
}
