#include "cms/base/memoryprobe.h"

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <new>
#include <string>

#include <malloc.h>

namespace {

std::atomic<bool> isWatching = false;
std::mutex remembering;
std::string givenBack;  // a string does not allocate with new[], so the probe does not record itself

}  // namespace

MemoryProbe::MemoryProbe() {
    const std::scoped_lock lock(remembering);
    givenBack.clear();
    isWatching = true;
}

MemoryProbe::~MemoryProbe() {
    isWatching = false;
}

bool MemoryProbe::hasSeen(std::string_view secret) const {
    const std::scoped_lock lock(remembering);
    return givenBack.find(secret) != std::string::npos;
}

// Clears the memory, so that no array seems to hold what an earlier owner has left there.
void* operator new[](std::size_t size) {
    if (void* memory = std::calloc(size != 0 ? size : 1, 1))
        return memory;
    throw std::bad_alloc();
}

void operator delete[](void* memory) noexcept {
    if (memory != nullptr && isWatching) {
        const std::scoped_lock lock(remembering);
        givenBack.append(static_cast<const char*>(memory), malloc_usable_size(memory));
    }
    std::free(memory);
}

void operator delete[](void* memory, std::size_t) noexcept {
    operator delete[](memory);
}
