#pragma once

#include <cstddef>
#include <functional>

// Memory for the arrays and C lists that the application sees. The first two throw std::bad_alloc.
void* zvt_malloc(std::size_t size);
char* zvt_strdup(const char* text);
void zvt_free(void* memory);                                 // null is fine
void zvt_memset(void* memory, int value, std::size_t size);  // never optimised away

// Makes each one as new. Unlike clear(), that gives the storage of a buffer or a vector back.
template <class... Value>
void discard(Value&... values) {
    ((values = Value()), ...);
}

// For what an environment finds out once and then lives with: a first failure may have been want of memory, which passes.
template <class Attempt, class Test = std::identity>
auto zvtTryTwice(Attempt attempt, Test isGood = {}) {
    auto result = attempt();
    if (!isGood(result))
        result = attempt();
    return result;
}
