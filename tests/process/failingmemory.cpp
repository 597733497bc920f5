#include "process/failingmemory.h"

#include <malloc.h>
#include <openssl/crypto.h>

#include <cstdlib>
#include <new>

namespace {

thread_local long allocationsLeft = -1;  // before the one that fails; negative: none will
thread_local long bytesInUse = 0;

bool isFailureDue() {
    return allocationsLeft >= 0 && allocationsLeft-- == 0;
}

void* allocate(std::size_t size) noexcept {
    return isFailureDue() ? nullptr : std::malloc(size != 0 ? size : 1);
}

void* allocateObject(std::size_t size) noexcept {
    void* const memory = allocate(size);
    bytesInUse += static_cast<long>(malloc_usable_size(memory));
    return memory;
}
void freeObject(void* memory) noexcept {
    bytesInUse -= static_cast<long>(malloc_usable_size(memory));
    std::free(memory);
}

// libcrypto takes other functions only before its first allocation.
[[maybe_unused]] const int isLibcryptoIncluded =
    CRYPTO_set_mem_functions([](std::size_t size, const char*, int) { return allocate(size); },
                             [](void* memory, std::size_t size, const char*, int) { return isFailureDue() ? nullptr : std::realloc(memory, size); },
                             [](void* memory, const char*, int) { std::free(memory); });

}  // namespace

FailingAllocation::FailingAllocation(long number) {
    allocationsLeft = number;
}
FailingAllocation::~FailingAllocation() {
    allocationsLeft = -1;
}
bool FailingAllocation::hasFailed() const {
    return allocationsLeft < 0;
}

long getBytesInUse() {
    return bytesInUse;
}

// Sanitizers bring all these forms along, so none can be left to fall back on another.
void* operator new(std::size_t size) {
    if (void* const memory = allocateObject(size))
        return memory;
    throw std::bad_alloc();
}
void* operator new[](std::size_t size) {
    return operator new(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return allocateObject(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return allocateObject(size);
}
void operator delete(void* memory) noexcept {
    freeObject(memory);
}
void operator delete[](void* memory) noexcept {
    freeObject(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    freeObject(memory);
}
void operator delete[](void* memory, std::size_t) noexcept {
    freeObject(memory);
}
