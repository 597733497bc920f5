#pragma once

#include "state/connection.h"
#include "state/handle.h"

// Marks the one thread that sends, for as long as it does: the connection lock is free meanwhile. waitForWriter waits for its end.
class WriterInside {
public:
    WriterInside(OutputQueue& queue, const SecureSocHandle& connection) : d_queue(queue), d_lock(connection.lock.get()) {
        d_queue.writerInside = zvtThread::current();
    }
    ~WriterInside() {
        d_queue.writerInside = {};
        if (d_lock != nullptr)
            d_lock->noteChange();
    }
    WriterInside(const WriterInside&) = delete;
    WriterInside& operator=(const WriterInside&) = delete;

private:
    OutputQueue& d_queue;
    ZVTSSLSOCMutex* d_lock;  // outlives a close, which only retires it
};
