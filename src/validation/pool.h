#pragma once

#include <thread>
#include <vector>

#include "state/validation.h"

// The threads that run the validation service whenever the queue has an entry. The library starts no others, except for name lookups.
class zvtThreadPool {
public:
    // threadCount applies to each lane of the queue. The patient lane gets at least eight threads, or none if no other servers are ever asked.
    zvtThreadPool(std::shared_ptr<ZVTValQueue> queue, int threadCount, bool needsPatience);
    zvtThreadPool(const zvtThreadPool&) = delete;
    zvtThreadPool& operator=(const zvtThreadPool&) = delete;
    ~zvtThreadPool() { stopAll(); }

    // Closes the queue and waits for the workers. A worker may call this too, and then ends by itself afterwards.
    void stopAll() noexcept;

private:
    std::shared_ptr<ZVTValQueue> d_queue;
    std::vector<std::jthread> d_workers;
};
