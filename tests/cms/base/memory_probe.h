#pragma once

#include <string_view>

// Looks into every array that is given back while a probe lives: did it still hold the secret?
class MemoryProbe {
public:
    explicit MemoryProbe(std::string_view secret);
    ~MemoryProbe();
    int leaks() const;  // arrays that went with the secret in them
};
