#include "validation/pool.h"

#include <csignal>

#include "state/frame.h"
#include "validation/service.h"

namespace {

// Signals are the application's. A new thread has the mask of its maker, so none can reach a worker even at its start.
class BlockedSignals {
public:
    BlockedSignals() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &d_before);
    }
    BlockedSignals(const BlockedSignals&) = delete;
    BlockedSignals& operator=(const BlockedSignals&) = delete;
    ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &d_before, nullptr); }

private:
    sigset_t d_before;
};

// It holds the queue itself: the pool may end on this very thread.
void threadMain(const std::shared_ptr<ZVTValQueue>& queue) {
    const ZVTValService service(queue, ZVTTraceMask::validationService);
    while (queue->waitForEntry()) {
        exceptionFrame("zvtThreadPool::threadMain", [&] {
            service();
            return 0;
        });
    }
}

}  // namespace

zvtThreadPool::zvtThreadPool(std::shared_ptr<ZVTValQueue> queue, int threadCount) : d_queue(std::move(queue)) {
    const BlockedSignals blocked;
    try {
        for (int i = 0; i < threadCount; ++i)
            d_workers.emplace_back(threadMain, d_queue);
    } catch (...) {
        stopAll();
        throw;
    }
}

void zvtThreadPool::stopAll() noexcept {
    d_queue->close();
    for (std::jthread& worker : d_workers) {
        if (worker.get_id() == std::this_thread::get_id())
            worker.detach();
    }
    d_workers.clear();
}
