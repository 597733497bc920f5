#pragma once

// What a thread keeps from one call for the next, so that records allocate nothing and idle connections hold no buffers. Null once the
// thread's objects are destroyed: exit handlers and destructors may still use a connection after that.
template <class Spares>
Spares* threadSpares() {
    thread_local bool isGone = false;
    struct Holder {
        Spares spares;
        ~Holder() { isGone = true; }
    };
    if (isGone)
        return nullptr;
    thread_local Holder holder;
    return &holder.spares;
}
