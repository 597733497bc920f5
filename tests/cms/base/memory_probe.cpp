/*
 * Replaces array new and delete for the whole program, so that each array can be searched for the
 * watched secret just before it is freed.
 */
#include "cms/base/memory_probe.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>

#include <malloc.h>

namespace {

std::atomic<const char*> watched = nullptr;
std::atomic<std::size_t> watchedLength = 0;
std::atomic<int> found = 0;

}  // namespace

MemoryProbe::MemoryProbe(std::string_view secret) {
    found = 0;
    watchedLength = secret.size();
    // Set last, because operator delete[] takes a pointer that is not null as the sign that the
    // length is in place.
    watched = secret.data();
}

MemoryProbe::~MemoryProbe() {
    watched = nullptr;
}

int MemoryProbe::leaks() const {
    return found;
}

void* operator new[](std::size_t size) {
    // malloc(0) may return null, which would look like a lack of memory here.
    if (void* memory = std::malloc(size != 0 ? size : 1))
        return memory;
    throw std::bad_alloc();
}

void operator delete[](void* memory) noexcept {
    const char* secret = watched;
    if (memory != nullptr && secret != nullptr && memmem(memory, malloc_usable_size(memory), secret, watchedLength) != nullptr)
        ++found;
    std::free(memory);
}

void operator delete[](void* memory, std::size_t) noexcept {
    operator delete[](memory);
}
