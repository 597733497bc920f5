#pragma once

#include "state/validation.h"

// Judges the chains in a queue, on the calling thread. Several threads may do so at the same time.
//
//   handshake: want-validate --> queue --> worker, or ZVT_ENV_VALIDATE_QUEUED --> verdict into the connection, callback
//
// Each request of a connection that is still open ends with a verdict and one callback. Any failure on the way refuses the chain.
class ZVTValService {
public:
    ZVTValService(std::shared_ptr<ZVTValQueue> queue, unsigned traceComponent) : d_queue(std::move(queue)), d_traceComponent(traceComponent) {}
    void serve(ZVTValLane lane) const;  // for a worker; runs until the lane is empty
    void operator()() const;            // for the application's own thread; runs until the whole queue is empty

private:
    void serve(ZVTValLane lane, unsigned places) const;
    std::shared_ptr<ZVTValQueue> d_queue;
    unsigned d_traceComponent;
};
