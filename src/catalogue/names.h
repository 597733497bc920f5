#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "cms/base/text.h"

// Common to the lists of this folder: an application writes and reads each of them as one text with names.

using NameList = std::vector<ZVTConstString>;

// Fills a vector of codec fields, or of plain numbers, with codes.
template <class Value>
void assignCodes(std::vector<Value>& values, std::span<const std::uint32_t> codes) {
    values.clear();
    values.reserve(codes.size());
    for (std::uint32_t code : codes) {
        if constexpr (std::is_integral_v<Value>)
            values.push_back(static_cast<Value>(code));
        else
            values.emplace_back().set(code);
    }
}

// The text form, available through each list class.
class NameTexts {
public:
    // Splits at every run of separators. An empty text does not change the list; "NONE" in any letter case empties it.
    static void parse(const ZVTConstString& text, NameList& list, std::string_view separators = ", ");
    static void unparse(ZVTString& text, const NameList& list, char separator = ',');

protected:
    static ZVTString write(const NameList& list);  // in the form that attributes use
    ~NameTexts() = default;
};

// Lists whose items may contain a separator, written after a backslash.
//
// A text adds its items to the list; "NONE" empties it. Joining puts the first separator between two items. An item that ends in a backslash cannot
// be converted to a text and back, unless it is the last one.
void splitListString(const ZVTConstString& text, NameList& list, std::string_view separators = ", ");
void joinListString(ZVTString& text, const NameList& list, std::string_view separators = ", ");
NameList unescapeListItems(const NameList& list, std::string_view separators);
NameList escapeListItems(const NameList& list, std::string_view separators);
