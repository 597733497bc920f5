/*
 * Replaces the global new and delete and hooks libcrypto's memory functions, so that a test can
 * make a chosen allocation fail, look for a secret in freed memory and count the bytes taken with
 * new. Both sources share one countdown and one search, but only the operators keep the byte
 * count. The state is thread_local, so what other threads allocate neither uses up the countdown
 * nor shows in the results.
 */
#include "process/failingmemory.h"

#include <malloc.h>
#include <openssl/crypto.h>

#include <cstdlib>
#include <cstring>
#include <new>

namespace {

thread_local long allocationsLeft = -1;  // the number of allocations before the one that fails; negative: none fails
thread_local long bytesInUse = 0;
thread_local std::string_view watchedSecret;
thread_local int findCount = 0;

bool isFailureDue() {
    // With 2, two calls pass and leave 0, then the third fails and leaves -1, which hasFailed()
    // reads. A negative value is not decremented further.
    return allocationsLeft >= 0 && allocationsLeft-- == 0;
}

void* allocate(std::size_t size) noexcept {
    // malloc(0) may return null, which would look like a failure.
    return isFailureDue() ? nullptr : std::malloc(size != 0 ? size : 1);
}

void release(void* memory) noexcept {
    // An empty secret would be found in every block.
    if (memory != nullptr && !watchedSecret.empty())
        findCount += memmem(memory, malloc_usable_size(memory), watchedSecret.data(), watchedSecret.size()) != nullptr;
    std::free(memory);
}

void* allocateObject(std::size_t size) noexcept {
    void* const memory = allocate(size);
    // The usable size of null is 0, so a failed allocation adds nothing.
    bytesInUse += static_cast<long>(malloc_usable_size(memory));
    return memory;
}
void freeObject(void* memory) noexcept {
    // The size must be read before the block is freed.
    bytesInUse -= static_cast<long>(malloc_usable_size(memory));
    release(memory);
}

// libcrypto accepts other functions only before its first allocation.
[[maybe_unused]] const int isLibcryptoIncluded =
    CRYPTO_set_mem_functions([](std::size_t size, const char*, int) { return allocate(size); },
                             [](void* memory, std::size_t size, const char*, int) { return isFailureDue() ? nullptr : std::realloc(memory, size); },
                             [](void* memory, const char*, int) { release(memory); });

}  // namespace

FailingAllocation::FailingAllocation(long number) {
    allocationsLeft = number;
}
FailingAllocation::~FailingAllocation() {
    allocationsLeft = -1;
}
bool FailingAllocation::hasFailed() const {
    // A negative number makes this true from the start, so a loop that begins at -1 goes on to 0.
    return allocationsLeft < 0;
}

ReleaseWatch::ReleaseWatch(std::string_view secret) {
    watchedSecret = secret;
    findCount = 0;
}
ReleaseWatch::~ReleaseWatch() {
    watchedSecret = {};
}
int ReleaseWatch::countFinds() const {
    return findCount;
}

long getBytesInUse() {
    return bytesInUse;
}

// All forms that are in use are defined here, because a sanitizer's own forms would not call these.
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
