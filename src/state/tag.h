#pragma once

#include <atomic>

// Every object behind a handle starts with six letters. The close of a connection overwrites them one by one while other threads may look. The first
// letter is overwritten first, so it is enough to test that one.
constexpr char brokenTagLetter = 'x';

inline bool isTagWhole(char (&tag)[6]) {
    return std::atomic_ref<char>(tag[0]).load(std::memory_order_relaxed) != brokenTagLetter;
}
