/*
 * Looks up names and codes in small constant tables by linear search, where the first match
 * counts. The functions for whole lists are built on those for a single entry.
 */
#include "catalogue/tables.h"

std::uint32_t codeOf(std::span<const NamedCode> table, std::string_view name) {
    auto entry = std::ranges::find(table, name, &NamedCode::name);
    return entry != table.end() ? entry->code : noCode;
}

// The result refers to the characters of the table entry, so it must not outlive them.
std::string_view nameOf(std::span<const NamedCode> table, std::uint32_t code) {
    auto entry = std::ranges::find(table, code, &NamedCode::code);
    return entry != table.end() ? entry->name : std::string_view();
}

// Keeps the positions of `names`: an unknown one yields noCode in its place. Callers that must not
// store noCode have to check the names first.
std::vector<std::uint32_t> codesOf(std::span<const NamedCode> table, const NameList& names) {
    std::vector<std::uint32_t> codes;
    codes.reserve(names.size());
    for (const ZVTConstString& name : names)
        codes.push_back(codeOf(table, name));
    return codes;
}

NameList namesOf(std::span<const NamedCode> table, std::span<const std::uint32_t> codes) {
    NameList names;
    names.reserve(codes.size());
    // The result can be shorter than `codes`, so positions in the two need not match.
    for (std::uint32_t code : codes)
        if (std::string_view name = nameOf(table, code); !name.empty())
            names.push_back(ZVTConstString::ofStatic(name));
    return names;
}

NameList namesOf(std::span<const NamedCode> table) {
    NameList names;
    names.reserve(table.size());
    for (const NamedCode& entry : table)
        names.push_back(ZVTConstString::ofStatic(entry.name));
    return names;
}
