#include "cms/base/memory.h"

#include <cstdlib>
#include <cstring>
#include <new>

void* zvt_malloc(std::size_t size) {
    void* memory = std::malloc(size != 0 ? size : 1);
    if (memory == nullptr)
        throw std::bad_alloc();
    return memory;
}

char* zvt_strdup(const char* text) {
    const std::size_t size = std::strlen(text) + 1;
    return static_cast<char*>(std::memcpy(zvt_malloc(size), text, size));
}

void zvt_free(void* memory) {
    std::free(memory);
}

void zvt_memset(void* memory, int value, std::size_t size) {
    if (size == 0)
        return;
    std::memset(memory, value, size);
    __asm__ __volatile__("" : : "r"(memory) : "memory");  // makes the compiler assume that the memory is read
}
