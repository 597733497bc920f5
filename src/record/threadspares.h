#pragma once

#include <utility>

// What a thread keeps from one call for the next, so that records allocate nothing and idle connections hold no buffers. Null once the
// thread's objects are destroyed: exit handlers and destructors may still use a connection after that.
template <class Spares>
Spares* threadSpares() {
    thread_local Spares* current = nullptr;  // all that most calls look at: in a shared library each thread-local costs a call
    if (current != nullptr) [[likely]]
        return current;
    struct Holder {
        Spares spares;
        Holder() { current = &spares; }
        ~Holder() { current = nullptr; }
    };
    thread_local bool hasBeenMade = false;
    if (!std::exchange(hasBeenMade, true)) {
        thread_local Holder holder;
    }
    return current;
}
