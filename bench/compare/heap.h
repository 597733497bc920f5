#pragma once

#include <cstdint>

// Counts what this thread takes from the heap, also inside libraries.
struct Heap {
    std::uint64_t allocations = 0;  // calls so far; a reallocation counts as one
    std::int64_t bytes = 0;         // in use, as rounded by the allocator
};
Heap readHeap();
