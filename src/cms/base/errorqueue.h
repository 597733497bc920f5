#pragma once

#include <openssl/err.h>

// Restores the thread's error queue on destruction: the application may use libcrypto too.
class ZVTErrorQueueGuard {
public:
    ZVTErrorQueueGuard() { ERR_set_mark(); }
    ~ZVTErrorQueueGuard() { ERR_pop_to_mark(); }
    ZVTErrorQueueGuard(const ZVTErrorQueueGuard&) = delete;
    ZVTErrorQueueGuard& operator=(const ZVTErrorQueueGuard&) = delete;
};
