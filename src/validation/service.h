#pragma once

#include "state/validation.h"

// Judges the chains that wait in a queue, on the calling thread. Any number of threads may do so at once.
//
//   handshake: want-validate --> queue --> worker, or ZVT_ENV_VALIDATE_QUEUED --> verdict into the connection, callback
//
// Each request of a connection that is still open ends with a verdict and one callback. What goes wrong on the way refuses the chain.
class ZVTValService {
public:
    ZVTValService(std::shared_ptr<ZVTValQueue> queue, unsigned traceComponent) : d_queue(std::move(queue)), d_traceComponent(traceComponent) {}
    void serve(ZVTValLane lane) const;  // for a worker; until the lane is empty
    void operator()() const;            // the whole queue, where nobody else serves it

private:
    void serve(ZVTValLane lane, unsigned places) const;
    std::shared_ptr<ZVTValQueue> d_queue;
    unsigned d_traceComponent;
};
