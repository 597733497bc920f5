#pragma once

#include "attribute/target.h"

// An enum or numeric attribute that does more than keep one value. `set` answers a public code.
struct SpecialValue : Attribute {
    Handles settable, readable;
    int (*set)(Target& target, int value);
    void (*get)(const Target& target, int& value);
};

template <auto setting>
void readValue(const Target& target, int& value) {
    value = at<setting>(target);
}

// One that tells what came of a connection. `get` answers a public code, too.
struct ConnectionQuery : Attribute {
    int (*get)(const SecureSocHandle& connection, int& value);
};

inline bool isTruth(int value) {
    return value == ZVT_TRUE || value == ZVT_FALSE;
}
