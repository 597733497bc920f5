#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "catalogue/names.h"

// Lookups in the fixed tables of this folder.

// A configuration name and its number on the wire.
struct NamedCode {
    std::string_view name;
    std::uint32_t code;
};
constexpr std::uint32_t noCode = 0xFFFFFFFF;

std::uint32_t codeOf(std::span<const NamedCode> table, std::string_view name);                // case-sensitive; noCode if there is none
std::string_view nameOf(std::span<const NamedCode> table, std::uint32_t code);                // empty if there is none
std::vector<std::uint32_t> codesOf(std::span<const NamedCode> table, const NameList& names);  // one for each name
NameList namesOf(std::span<const NamedCode> table, std::span<const std::uint32_t> codes);     // unknown codes are left out
NameList namesOf(std::span<const NamedCode> table);                                           // all, in the order of the table

template <class Range, class T>
constexpr bool contains(const Range& range, const T& value) {
    return std::ranges::find(range, value) != std::ranges::end(range);
}

// The usual rule for a list that an application sets: not empty, only members of `allowed`, none repeated.
template <class List, class Range>
bool isSelectionOf(const Range& allowed, const List& list) {
    for (auto item = list.begin(); item != list.end(); ++item)
        if (!contains(allowed, *item) || std::find(list.begin(), item, *item) != item)
            return false;
    return !list.empty();
}
