#pragma once

#include "cms/base/buffer.h"

// What a thread keeps from one call to the next, so that records allocate nothing and idle connections hold no buffers.
struct ThreadSpares {
    ZVTFastBuffer readBuffer;  // wiped
    ZVTFastBuffer record;
};

// Null once the thread's objects have been destroyed: exit handlers and destructors may still use a connection after that. Ask again after each
// callback of the application, because it may return on another thread.
ThreadSpares* threadSpares();
