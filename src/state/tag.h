#pragma once

#include <atomic>

// Six letters stand at the start of all that a handle points to. The close of a connection overwrites them one by one while other threads look, the
// first one first: it tells.
constexpr char brokenTagLetter = 'x';

inline bool isTagWhole(char (&tag)[6]) {
    return std::atomic_ref<char>(tag[0]).load(std::memory_order_relaxed) != brokenTagLetter;
}
