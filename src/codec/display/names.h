#pragma once

#include <algorithm>
#include <span>

#include "cms/base/text.h"

// The names of protocol numbers in traces and transcripts.

struct ValueName {
    unsigned value;
    const char* name;
};

constexpr bool isSorted(std::span<const ValueName> table) {
    return std::ranges::is_sorted(table, {}, &ValueName::value);
}

enum class NameTable {
    cipherSuites,
    cipherKinds,
    extensionTypes,
    contentTypes,
    handshakeTypes,
    dtlsHandshakeTypes,
    versions,
    pointFormats,
    namedCurves,
    hashes,
    signatures,
    alertLevels,
    alertDescriptions,
    heartbeatTypes,
    count
};

ZVTString nameOf(std::span<const ValueName> table, unsigned value);  // the table must be sorted; "unknown" if it lacks the value
ZVTString nameOf(NameTable table, unsigned value);

// Joins the texts of all elements with ",".
template <class Elements, class TextOf>
ZVTString joinNames(const Elements& elements, TextOf textOf) {
    ZVTString text;
    for (const auto& element : elements) {
        if (&element != &*std::begin(elements))
            text += ',';
        text += textOf(element);
    }
    return text;
}
