#pragma once

#include <locale>
#include <memory>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>

#include "cms/base/buffer.h"

// A text; it may hold NUL bytes, and comparisons run over its full length.
class ZVTString : public std::string {
public:
    using std::string::string;
    ZVTString() = default;
    ZVTString(const char* text) : std::string(text != nullptr ? text : "") {}
    ZVTString(const std::string& text) : std::string(text) {}
    ZVTString(std::string&& text) noexcept : std::string(std::move(text)) {}
    explicit ZVTString(std::string_view text) : std::string(text) {}
    explicit ZVTString(ZVTASNCBuffer bytes) : std::string(reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()) {}

    int compare_ignorecase(std::string_view other) const;  // ASCII letters, three-way
};

// For all text that the library writes. Numbers look the same in every program, even if its locale groups digits.
class ZVTTextStream : public std::stringstream {
public:
    ZVTTextStream() { imbue(std::locale::classic()); }
};

// An immutable text that is cheap to copy and fit as a map key.
class ZVTConstString {
public:
    static constexpr std::size_t npos = std::string::npos;

    ZVTConstString() = default;
    ZVTConstString(const char* text);
    ZVTConstString(const ZVTString& text);
    ZVTConstString(const ZVTConstString& text, std::size_t start, std::size_t length = npos);
    static ZVTConstString ofStatic(std::string_view text);  // text that lives as long as the program

    operator std::string_view() const { return d_text; }
    std::size_t length() const { return d_text.size(); }
    bool empty() const { return d_text.empty(); }
    char at(std::size_t index) const { return d_text.at(index); }
    int compare_ignorecase(const ZVTConstString& other) const;
    std::size_t find_first_of(std::string_view set, std::size_t start = 0) const { return d_text.find_first_of(set, start); }
    std::size_t find_first_not_of(std::string_view set, std::size_t start = 0) const { return d_text.find_first_not_of(set, start); }
    ZVTString substr(std::size_t start, std::size_t length = npos) const;

    friend bool operator==(const ZVTConstString& a, const ZVTConstString& b) { return a.d_text == b.d_text; }
    friend bool operator<(const ZVTConstString& a, const ZVTConstString& b) { return a.d_text < b.d_text; }

private:
    std::shared_ptr<const std::string> d_owner;  // null for a static text
    std::string_view d_text;
};
