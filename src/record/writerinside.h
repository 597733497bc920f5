#pragma once

#include "state/connection.h"
#include "state/handle.h"

// Marks the one thread that is sending; the connection lock is free meanwhile. waitForWriter waits until this object is gone.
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
    ZVTSSLSOCMutex* d_lock;  // survives a close, which only retires it
};
