#pragma once

#include <string>
#include <variant>
#include <vector>

#include "zvtssl.h"

// One attribute and its value: a number or a text. The ID determines the kind of setter.
struct Setting {
    int id;
    std::variant<int, std::string> value;

    int apply(void* handle) const {
        if (const auto* text = std::get_if<std::string>(&value))
            return zvt_attribute_set_buffer(handle, id, text->data(), static_cast<int>(text->size()));
        const int number = std::get<int>(value);
        const bool isNumeric = id >= 300 && id < 400;
        return isNumeric ? zvt_attribute_set_numeric_value(handle, id, number) : zvt_attribute_set_enum(handle, id, number);
    }
};
using Settings = std::vector<Setting>;

// Appends a list of settings, or of a program's arguments, to another.
template <class T>
std::vector<T> operator+(std::vector<T> first, const std::vector<T>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}
