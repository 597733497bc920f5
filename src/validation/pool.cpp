/*
 * Starts worker threads for the two lanes of the validation queue, and stops them again. Each
 * worker sleeps until its lane has an entry, then lets the service empty it.
 */
#include "validation/pool.h"

#include <algorithm>

#include "cms/base/signals.h"
#include "state/frame.h"
#include "validation/service.h"

namespace {

// Holds its own reference to the queue, because the pool may be destroyed on this very thread.
void threadMain(const std::shared_ptr<ZVTValQueue>& queue, ZVTValLane lane) {
    const ZVTPresence presence(ZVTPresence::working);
    const ZVTValService service(queue, ZVTTraceMask::validationService);
    const auto waitForEntry = [&] {
        const ZVTPresence idle(ZVTPresence::waiting);
        return queue->waitForEntry(lane);
    };
    while (waitForEntry()) {
        // Keeps an exception inside this round. If it left the thread function, it would end the
        // process.
        exceptionFrame("zvtThreadPool::threadMain", [&] {
            service.serve(lane);
            return 0;
        });
    }
}

}  // namespace

zvtThreadPool::zvtThreadPool(std::shared_ptr<ZVTValQueue> queue, int threadCount, bool needsPatience) : d_queue(std::move(queue)) {
    constexpr int fewestPatient = 8;
    const BlockedSignals blocked;
    try {
        for (int i = 0; i < threadCount; ++i)
            d_workers.emplace_back(threadMain, d_queue, ZVTValLane::quick);
        // A threadCount of 2 gives 2 quick and 8 patient threads; 12 gives 12 of each.
        for (int i = 0; needsPatience && i < std::max(threadCount, fewestPatient); ++i)
            d_workers.emplace_back(threadMain, d_queue, ZVTValLane::patient);
    } catch (...) {
        // The destructor does not run for a constructor that throws.
        stopAll();
        throw;
    }
}

void zvtThreadPool::stopAll() noexcept {
    // Must come before clear, whose joins would otherwise wait for sleeping workers.
    d_queue->close();
    for (std::jthread& worker : d_workers) {
        if (worker.get_id() == std::this_thread::get_id() || ZVTPresence::isProcessEnding())
            worker.detach();
    }
    d_workers.clear();
}
