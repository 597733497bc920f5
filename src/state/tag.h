#pragma once

#include <atomic>
#include <string_view>

// The six letters at the start of all that a handle points to. The close of a connection overwrites them while other threads look, so they are
// read and written one by one.
constexpr std::string_view environmentTag = "ZVTENV", connectionTag = "ZVTSOC";

inline bool tagReads(char (&tag)[6], std::string_view expected) {
#pragma GCC unroll 6
    for (std::size_t i = 0; i < sizeof tag; ++i) {
        if (std::atomic_ref<char>(tag[i]).load(std::memory_order_relaxed) != expected[i])
            return false;
    }
    return true;
}
