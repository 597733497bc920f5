#pragma once

#include "attribute/target.h"

// An enum or numeric attribute that does more than store one value. `set` returns a public code.
struct SpecialValue : Attribute {
    Handles settable, readable;
    int (*set)(Target& target, int value);
    void (*get)(const Target& target, int& value);
};

template <auto setting>
void readValue(const Target& target, int& value) {
    value = at<setting>(target);
}

// An attribute that reports what a connection has agreed on. `get` returns a public code.
struct ConnectionQuery : Attribute {
    int (*get)(const SecureSocHandle& connection, int& value);
};

inline bool isTruth(int value) {
    return value == ZVT_TRUE || value == ZVT_FALSE;
}
