#pragma once

#include <atomic>

// Counts a thread that waits for its turn to read or write, on whatever connection. There is hardly ever one, and waking nobody would have all
// cores write to the same memory for each record. It is made, and asked for, under the connection lock: so no waiter is overlooked.
class TurnWaiter {
public:
    TurnWaiter() { ++s_count; }
    ~TurnWaiter() { --s_count; }
    TurnWaiter(const TurnWaiter&) = delete;
    TurnWaiter& operator=(const TurnWaiter&) = delete;

    static bool isAny() { return s_count.load(std::memory_order_relaxed) != 0; }

private:
    static inline std::atomic<int> s_count{0};
};
