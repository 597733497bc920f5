#pragma once

#include <atomic>

#include "record/turnwaiter.h"
#include "state/handle.h"

// Marks the one thread that sends, for as long as it does: the connection lock is free meanwhile. waitForWriter waits for its end.
class WriterInside {
public:
    explicit WriterInside(OutputQueue& queue) : d_flag(queue.writerInside) { d_flag.store(true, std::memory_order_release); }
    ~WriterInside() {
        d_flag.store(false, std::memory_order_release);
        if (TurnWaiter::isAny())
            d_flag.notify_all();
    }
    WriterInside(const WriterInside&) = delete;
    WriterInside& operator=(const WriterInside&) = delete;

private:
    std::atomic_ref<bool> d_flag;
};
