/*
 * Splits texts into items and joins items into texts, in a plain form and in one where a backslash
 * protects a separator. Both forms share the same splitter and joiner; the second one unescapes
 * items after splitting and escapes them before joining. `parse` replaces the contents of its
 * list, whereas `splitListString` adds to them.
 */
#include "catalogue/names.h"

#include <algorithm>
#include <iterator>

// Appends every run of characters between separators. With `escapes`, a separator after a backslash belongs to its item.
static void splitAtSeparators(const ZVTConstString& text, std::string_view separators, bool escapes, NameList& items) {
    std::size_t start = text.find_first_not_of(separators);
    while (start != ZVTConstString::npos) {
        std::size_t end = text.find_first_of(separators, start);
        // `start` is never at a separator, so `end - 1` is always inside the item. The backslash
        // stays in the item: "a\,b c" gives "a\,b" and "c".
        while (escapes && end != ZVTConstString::npos && text.at(end - 1) == '\\')
            end = text.find_first_of(separators, end + 1);
        items.emplace_back(text, start, end == ZVTConstString::npos ? end : end - start);
        start = end == ZVTConstString::npos ? end : text.find_first_not_of(separators, end);
    }
}

static ZVTString joinItems(const NameList& list, char separator) {
    ZVTString text;
    for (const ZVTConstString& item : list) {
        // Compares addresses, not texts, so an item equal to the first one still gets its
        // separator.
        if (&item != &list.front())
            text += separator;
        text += std::string_view(item);
    }
    return text;
}

void NameTexts::parse(const ZVTConstString& text, NameList& list, std::string_view separators) {
    if (text.empty())
        return;
    list.clear();
    if (text.compare_ignorecase("NONE") != 0)
        splitAtSeparators(text, separators, false, list);
}

void NameTexts::unparse(ZVTString& text, const NameList& list, char separator) {
    text = joinItems(list, separator);
}

ZVTString NameTexts::write(const NameList& list) {
    return joinItems(list, ',');
}

void splitListString(const ZVTConstString& text, NameList& list, std::string_view separators) {
    if (text.empty())
        return;
    if (text.compare_ignorecase("NONE") == 0) {
        list.clear();
        return;
    }
    NameList items;
    // Splits into a list of its own, because unescaping must not touch the items that `list`
    // already holds. A text with only separators adds nothing.
    splitAtSeparators(text, separators, true, items);
    std::ranges::move(unescapeListItems(items, separators), std::back_inserter(list));
}

void joinListString(ZVTString& text, const NameList& list, std::string_view separators) {
    // `separators` must not be empty, since its first character joins the items.
    text = joinItems(escapeListItems(list, separators), separators.front());
}

NameList unescapeListItems(const NameList& list, std::string_view separators) {
    NameList items;
    for (std::string_view escaped : list) {
        ZVTString item;
        for (std::size_t i = 0; i < escaped.size(); ++i) {
            // A backslash is dropped only before a separator; any other one, also at the end of an
            // item, is kept as an ordinary character.
            if (escaped[i] == '\\' && i + 1 < escaped.size() && separators.find(escaped[i + 1]) != separators.npos)
                ++i;
            item += escaped[i];
        }
        items.emplace_back(item);
    }
    return items;
}

NameList escapeListItems(const NameList& list, std::string_view separators) {
    NameList items;
    for (std::string_view plain : list) {
        ZVTString item;
        for (char character : plain) {
            // Every separator is escaped, not just the one used for joining, because splitting
            // stops at each of them. Backslashes are not doubled: "a\,b" becomes "a\\,b", and
            // unescaping keeps the first backslash and drops the second.
            if (separators.find(character) != separators.npos)
                item += '\\';
            item += character;
        }
        items.emplace_back(item);
    }
    return items;
}
