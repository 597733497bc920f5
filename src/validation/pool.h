#pragma once

#include <thread>
#include <vector>

#include "state/validation.h"

// The threads that run the validation service whenever the queue has an entry. They are the only ones that the library starts.
class zvtThreadPool {
public:
    // threadCount for each lane of the queue; the patient one gets eight at least, or none where nobody outside is ever asked.
    zvtThreadPool(std::shared_ptr<ZVTValQueue> queue, int threadCount, bool needsPatience);
    zvtThreadPool(const zvtThreadPool&) = delete;
    zvtThreadPool& operator=(const zvtThreadPool&) = delete;
    ~zvtThreadPool() { stopAll(); }

    // Closes the queue and waits for the workers. A worker may call it too: that one ends by itself afterwards.
    void stopAll() noexcept;

private:
    std::shared_ptr<ZVTValQueue> d_queue;
    std::vector<std::jthread> d_workers;
};
