#pragma once

#include <string_view>

// Remembers what every array held that is given back while a probe lives. The secret need not be known before the end.
class MemoryProbe {
public:
    MemoryProbe();
    ~MemoryProbe();
    bool hasSeen(std::string_view secret) const;
};
