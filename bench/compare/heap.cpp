#include "heap.h"

#include <malloc.h>

#include <cstddef>

// The C library's own functions. Those at the end of this file replace them for every library in the process.
extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* memory, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);
void __libc_free(void* memory);
}

namespace {

thread_local constinit Heap heap;  // the work whose heap is measured runs on one thread

void* taken(void* memory) {
    ++heap.allocations;
    heap.bytes += static_cast<std::int64_t>(malloc_usable_size(memory));
    return memory;
}
void givenBack(void* memory) {
    heap.bytes -= static_cast<std::int64_t>(malloc_usable_size(memory));
}

}  // namespace

Heap readHeap() {
    return heap;
}

extern "C" {
void* malloc(std::size_t size) {
    return taken(__libc_malloc(size));
}
void* calloc(std::size_t count, std::size_t size) {
    return taken(__libc_calloc(count, size));
}
void* realloc(void* memory, std::size_t size) {
    givenBack(memory);
    return taken(__libc_realloc(memory, size));
}
void* aligned_alloc(std::size_t alignment, std::size_t size) {
    return taken(__libc_memalign(alignment, size));
}
void free(void* memory) {
    givenBack(memory);
    __libc_free(memory);
}
}
