#pragma once

#include <string_view>

// Remembers the content of every array that is freed while a probe exists. The secret need not be known before the end.
class MemoryProbe {
public:
    MemoryProbe();
    ~MemoryProbe();
    bool hasSeen(std::string_view secret) const;
};
