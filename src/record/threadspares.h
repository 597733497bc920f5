#pragma once

#include "cms/base/buffer.h"

// What a thread keeps from one call for the next, so that records allocate nothing and idle connections hold no buffers.
struct ThreadSpares {
    ZVTFastBuffer readBuffer;  // wiped
    ZVTFastBuffer record;
};

// Null once the thread's objects are destroyed: exit handlers and destructors may still use a connection after that. Ask anew after each callback of
// the application, which may come back on another thread.
ThreadSpares* threadSpares();
