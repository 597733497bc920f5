#pragma once

#include <cstddef>
#include <functional>

// Memory for the arrays and C lists that the application sees. zvt_malloc and zvt_strdup throw std::bad_alloc.
void* zvt_malloc(std::size_t size);
char* zvt_strdup(const char* text);
void zvt_free(void* memory);                                 // null is fine
void zvt_memset(void* memory, int value, std::size_t size);  // never optimised away

// Resets each value to a newly constructed one. Unlike clear(), this also releases the storage of a buffer or vector.
template <class... Value>
void discard(Value&... values) {
    ((values = Value()), ...);
}

// For results that an environment computes once and keeps: the first failure may be a passing lack of memory, so try a second time.
template <class Attempt, class Test = std::identity>
auto zvtTryTwice(Attempt attempt, Test isGood = {}) {
    auto result = attempt();
    if (!isGood(result))
        result = attempt();
    return result;
}
