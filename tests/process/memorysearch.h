#pragma once

#include <string_view>

// How often a text stands in the memory of this process, freed memory included. The caller's own copy does not count. Negative where nobody can look.
int countInMemory(std::string_view text);
