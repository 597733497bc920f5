/*
 * Compares texts without regard to the case of ASCII letters, and builds immutable texts whose
 * slices share one string instead of copying it.
 */
#include "cms/base/text.h"

#include <algorithm>

namespace {

// The unsigned result makes bytes from 0x80 upwards sort after all ASCII characters.
unsigned char lower(char c) {
    return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c);
}

int compareIgnoringCase(std::string_view a, std::string_view b) {
    for (std::size_t i = 0; i < a.size() && i < b.size(); ++i) {
        if (const int difference = lower(a[i]) - lower(b[i]); difference != 0)
            return difference;
    }
    // With a common prefix the shorter text sorts first: "ab" against "ABC" gives 0 - 1 = -1.
    return (a.size() > b.size()) - (a.size() < b.size());
}

}  // namespace

int ZVTString::compare_ignorecase(std::string_view other) const {
    return compareIgnoringCase(*this, other);
}

ZVTConstString::ZVTConstString(const char* text) : ZVTConstString(ZVTString(text)) {}

// The view must refer to the shared copy, not to the argument, so d_owner has to be initialised
// before d_text.
ZVTConstString::ZVTConstString(const ZVTString& text) : d_owner(std::make_shared<const std::string>(text)), d_text(*d_owner) {}

ZVTConstString::ZVTConstString(const ZVTConstString& text, std::size_t start, std::size_t length)
    : d_owner(text.d_owner), d_text(text.d_text.substr(std::min(start, text.length()), length)) {}

ZVTConstString ZVTConstString::ofStatic(std::string_view text) {
    ZVTConstString result;
    result.d_text = text;
    return result;
}

int ZVTConstString::compare_ignorecase(const ZVTConstString& other) const {
    return compareIgnoringCase(d_text, other.d_text);
}

ZVTString ZVTConstString::substr(std::size_t start, std::size_t length) const {
    return ZVTString(d_text.substr(std::min(start, d_text.size()), length));
}
