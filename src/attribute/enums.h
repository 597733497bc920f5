#pragma once

#include "attribute/values.h"

const SpecialValue* findSecurityMode(int id);  // securitymodes.cpp
const ConnectionQuery* findEnumQuery(int id);  // enumqueries.cpp

// The values of a setting that accepts only a few.
class ChoiceOf {
public:
    template <class... Value>
    constexpr ChoiceOf(Value... values) : d_values{static_cast<std::uint32_t>(values)...}, d_count(sizeof...(values)) {}
    constexpr bool contains(int value) const {
        return std::find(d_values.begin(), d_values.begin() + d_count, static_cast<std::uint32_t>(value)) != d_values.begin() + d_count;
    }

private:
    std::array<std::uint32_t, 4> d_values;
    std::ptrdiff_t d_count;
};

struct Choice : Attribute {
    Handles handles;
    Place<std::uint32_t> setting;
    ChoiceOf values;
    int (*rule)(const Target& target, int value) = nullptr;  // runs before the value is stored; any code but 0 refuses it
};
const Choice* findModeChoice(int id);  // securitymodes.cpp
