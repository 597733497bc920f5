#pragma once

#include <openssl/err.h>

// Leaves the thread's error queue as it was: the application may use libcrypto too.
class ZVTErrorQueueGuard {
public:
    ZVTErrorQueueGuard() { ERR_set_mark(); }
    ~ZVTErrorQueueGuard() { ERR_pop_to_mark(); }
    ZVTErrorQueueGuard(const ZVTErrorQueueGuard&) = delete;
    ZVTErrorQueueGuard& operator=(const ZVTErrorQueueGuard&) = delete;
};
