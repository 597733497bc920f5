#pragma once

#include <string_view>

// Returns how often a text occurs in the memory of this process, including freed memory. The caller's own copy does not count. Negative if the memory
// cannot be read.
int countInMemory(std::string_view text);
