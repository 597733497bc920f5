// Names as text, in the form of RFC 2253.

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include <openssl/err.h>
#include <openssl/x509.h>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/utility.h"

namespace {

struct Keyword {
    std::string_view keyword;
    std::string_view oid;
    int stringType;  // for values that are made from text
};
// Used in both directions: appendAttribute searches by OID, setAttribute by keyword without regard
// to case. A type that is not listed is written with display() and its value in hexadecimal.
constexpr Keyword keywords[] = {
    {"CN", ZVTASNOID::VALUE_CommonName, 12},
    {"L", "2.5.4.7", 12},
    {"ST", "2.5.4.8", 12},
    {"O", "2.5.4.10", 12},
    {"OU", "2.5.4.11", 12},
    {"C", "2.5.4.6", 19},
    {"STREET", "2.5.4.9", 12},
    {"DC", "0.9.2342.19200300.100.1.25", 22},
    {"UID", "0.9.2342.19200300.100.1.1", 12},
    {"EMAIL", ZVTASNOID::VALUE_EmailAddress, 22},
    {"POSTALCODE", "2.5.4.17", 12},
};

constexpr std::string_view special = ",+\"\\<>;";

// Writes control characters as two digits: a name must not end a C string early, or start a new line in a log.
void appendEscaped(ZVTString& out, std::string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        // Where char is signed, octets from 0x80 up would be negative and pass for control
        // characters. As unsigned values they are copied unchanged.
        const auto octet = static_cast<unsigned char>(c);
        const bool atEdge = (i == 0 && (c == ' ' || c == '#')) || (i + 1 == text.size() && c == ' ');
        if (octet < 0x20 || octet == 0x7F) {
            out += '\\';
            out += ZVTUtility::binaryToHexString(ZVTASNCBuffer(&octet, 1));
            continue;
        }
        if (atEdge || special.find(c) != std::string_view::npos)
            out += '\\';
        out += c;
    }
}

// Prefers readable text and falls back to "#" with the hexadecimal encoding, either because the
// type has no keyword or because the value does not decode to text.
void appendAttribute(ZVTString& out, const ZVTASNAttribute& attribute) {
    const auto row =
        std::find_if(std::begin(keywords), std::end(keywords), [&](const Keyword& candidate) { return attribute.type == candidate.oid; });
    ZVTASNDirectoryString string;
    // read moves the cursor it is given, so it gets this one; the fallback below still needs the
    // whole value.
    ZVTASNCBuffer value = attribute.values;
    ZVTString text;
    if (row != std::end(keywords)) {
        out.append(row->keyword).append("=");
        if (string.read(value) == 0 && string.getText(text)) {
            appendEscaped(out, text);
            return;
        }
    } else {
        out.append(attribute.type.display()).append("=");
    }
    out.append("#").append(ZVTUtility::binaryToHexString(attribute.values));
}

std::string_view trim(std::string_view text) {
    while (!text.empty() && text.front() == ' ')
        text.remove_prefix(1);
    while (!text.empty() && text.back() == ' ')
        text.remove_suffix(1);
    return text;
}

// Returns -1 for a character that is no hexadecimal digit.
int hexDigit(char c) {
    return c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// Reads one "type=value" after the other. Escapes and quotes are resolved in the value. If isDER is set, the value is still "#" and hexadecimal DER.
class Reader {
public:
    explicit Reader(std::string_view text) : d_rest(text) {}

    // Points into the text given to the constructor, which must outlive it. value is a copy,
    // because resolving escapes changes it.
    std::string_view type;
    std::string value;
    bool isDER = false;
    bool beginsRDN = true;

    // Becomes true when a value ends with the text. After a trailing separator, as in "CN=a,", it
    // stays false, and the following next() fails because there is no "=".
    bool atEnd() const { return d_atEnd; }

    bool next() {  // false if the text is malformed
        // Must come before readValue, which replaces d_separator. In "CN=a+OU=b,O=c" the flag is
        // true for CN, false for OU and true for O.
        beginsRDN = d_separator != '+';
        const std::size_t equals = d_rest.find('=');
        if (equals == std::string_view::npos)
            return false;
        type = trim(d_rest.substr(0, equals));
        d_rest.remove_prefix(equals + 1);
        while (!d_rest.empty() && d_rest.front() == ' ')
            d_rest.remove_prefix(1);
        // Looks at the raw text, so an escaped or quoted "#" at the start still counts as an
        // ordinary character.
        isDER = !d_rest.empty() && d_rest.front() == '#';
        return !type.empty() && readValue();
    }

private:
    std::string_view d_rest;
    char d_separator = ',';
    bool d_atEnd = false;

    bool readValue() {
        value.clear();
        std::size_t keep = 0;  // trailing spaces count only if they are escaped or quoted
        bool quoted = false;
        std::size_t i = 0;
        for (; i < d_rest.size(); ++i) {
            const char c = d_rest[i];
            if (c == '\\') {
                if (++i == d_rest.size())
                    return false;
                // Two hexadecimal digits stand for one octet, so "\C3\A9" adds two octets.
                // Otherwise the single character after the backslash is taken literally, as in
                // "\,".
                const int high = hexDigit(d_rest[i]), low = i + 1 < d_rest.size() ? hexDigit(d_rest[i + 1]) : -1;
                if (high >= 0 && low >= 0) {
                    value += static_cast<char>(high << 4 | low);
                    ++i;
                } else {
                    value += d_rest[i];
                }
                keep = value.size();
            } else if (c == '"') {
                quoted = !quoted;
                // Protects spaces before the closing quote; those after it are cut off again
                // unless more text follows.
                keep = value.size();
            } else if (!quoted && (c == ',' || c == '+' || c == ';')) {
                break;
            } else {
                value += c;
                if (quoted || c != ' ')
                    keep = value.size();
            }
        }
        value.resize(keep);
        d_atEnd = i == d_rest.size();
        d_separator = d_atEnd ? '\0' : d_rest[i];
        d_rest.remove_prefix(d_atEnd ? i : i + 1);
        // A quote that is still open has swallowed the separators after it, so the value is
        // malformed.
        return !quoted;
    }
};

bool sameType(std::string_view a, std::string_view b) {
    return ZVTString(a).compare_ignorecase(b) == 0;
}

// Empty if the count of digits is odd or a character is no digit. No digits at all give an empty
// buffer, which is not a failure.
std::optional<ZVTBuffer> fromHex(std::string_view digits) {
    ZVTBuffer bytes;
    if (digits.size() % 2 != 0)
        return std::nullopt;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        const int high = hexDigit(digits[i]), low = hexDigit(digits[i + 1]);
        if (high < 0 || low < 0)
            return std::nullopt;
        bytes.append(static_cast<unsigned char>(high << 4 | low));
    }
    return bytes;
}

[[noreturn]] void malformed() {
    throwError<ZVTASNException>(ZVTError::badDER, "The text of a name is malformed");
}

// Fills one attribute from what the reader holds after a successful next(). Failures found here go
// through malformed(), so callers see one kind of error for bad text.
void setAttribute(ZVTASNAttribute& attribute, const Reader& reader) {
    const auto row =
        std::find_if(std::begin(keywords), std::end(keywords), [&](const Keyword& candidate) { return sameType(reader.type, candidate.keyword); });
    const bool known = row != std::end(keywords);
    try {
        attribute.type = known ? row->oid : reader.type;
    } catch (const ZVTASNException&) {
        malformed();
    }
    if (reader.isDER) {
        // substr(1) removes the "#", which is there whenever isDER is set.
        const std::optional<ZVTBuffer> der = fromHex(std::string_view(reader.value).substr(1));
        ZVTBuffer check;
        if (!der)
            malformed();
        attribute.values = *der;
        // The output is thrown away; writing only tests whether the octets can be encoded as a
        // value.
        if (attribute.values.write(check) != 0)
            malformed();
        return;
    }
    ZVTASNDirectoryString string(reader.value);
    ZVTString text;
    string.setType(known ? row->stringType : 12);
    // Also a test: text that cannot be read back under the chosen string type is refused before it
    // is encoded.
    if (!string.getText(text))
        malformed();
    attribute.values = ZVTASNUtility::getDEREncoding(string);
}

using Name = std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)>;

// Null if the library cannot parse the name. d2i_X509_NAME advances the pointer it gets, hence the
// local copy.
Name toLibrary(ZVTASNCBuffer der) {
    const unsigned char* at = der.getValue();
    return Name(d2i_X509_NAME(nullptr, &at, static_cast<long>(der.getLength())), X509_NAME_free);
}

}  // namespace

// Equal encodings settle the matter cheaply. Otherwise the library compares the names, which
// tolerates differences such as letter case. A name that cannot be written equals nothing, not
// even itself.
bool operator==(const ZVTASNx500Name& a, const ZVTASNx500Name& b) {
    ZVTBuffer first, second;
    if (a.write(first) != 0 || b.write(second) != 0)
        return false;
    if (first.compare(second) == 0)
        return true;
    // A failed parse leaves entries in the library's error queue. The mark lets them be removed
    // without touching those the caller already had.
    ERR_set_mark();
    const Name left = toLibrary(first), right = toLibrary(second);
    const bool equal = left && right && X509_NAME_cmp(left.get(), right.get()) == 0;
    ERR_pop_to_mark();
    return equal;
}

ZVTString ZVTASNUtility::getRFC2253String(const ZVTASNx500Name& name) {
    ZVTString text;
    // Runs from the last RDN to the first, as the text form requires; parseRFC2253Name reverses it
    // again. The decrement inside the condition lets the unsigned index stop after 0, and an empty
    // name gives empty text.
    for (unsigned i = name.get_child_count(); i-- > 0;) {
        if (!text.empty())
            text += ',';
        const auto& rdn = static_cast<const ZVTASNAttributes&>(*name.get_child(i));
        bool first = true;
        for (const ZVTASNAttribute& attribute : rdn) {
            if (!std::exchange(first, false))
                text += '+';
            appendAttribute(text, attribute);
        }
    }
    return text;
}

ZVTString ZVTASNUtility::parseRFC2253String(const ZVTString& text, const ZVTString& prefix) {
    // Accepts "CN=" as well as "CN": without a "=", find returns npos and the whole prefix is
    // used.
    const std::string_view wanted = std::string_view(prefix).substr(0, prefix.find('='));
    // Returns the first match in text order, so malformed text behind it goes unnoticed. Malformed
    // text before it ends the search with an empty result.
    for (Reader reader(text); !reader.atEnd() && reader.next();) {
        if (sameType(reader.type, wanted))
            return ZVTString(reader.value);
    }
    return {};
}

ZVTASNx500Name ZVTASNUtility::parseRFC2253Name(const ZVTString& text) {
    ZVTASNx500Name name;
    // Blank text is the empty name. Reader would reject it for lack of a "=".
    if (trim(text).empty())
        return name;
    ZVTASNAttributes* rdn = nullptr;
    for (Reader reader(text); !reader.atEnd();) {
        if (!reader.next())
            malformed();
        // True for the first attribute, since the reader starts as if after a comma; so rdn is set
        // before it is used below.
        if (reader.beginsRDN)
            rdn = name.add_child_before();  // the text starts with the last RDN
        setAttribute(*rdn->add_child(), reader);
    }
    return name;
}

// Goes through the name in its stored order, not in that of the text form. Values a and b in one
// RDN and c in the next give "a + b, c".
ZVTString ZVTASNUtility::joinValues(const ZVTASNx500Name& name, std::string_view type, ZVTString (*textOf)(const ZVTASNAttribute& attribute)) {
    ZVTString all;
    const ZVTASNAttributes* last = nullptr;
    for (const ZVTASNAttributes& rdn : name) {
        for (const ZVTASNAttribute& attribute : rdn) {
            if (!(attribute.type == type))
                continue;
            if (!all.empty())
                all += last == &rdn ? " + " : ", ";
            all += textOf(attribute);
            last = &rdn;
        }
    }
    return all;
}
