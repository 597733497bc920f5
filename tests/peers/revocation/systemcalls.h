#pragma once

#include <chrono>
#include <string>

#include "support/process.h"

// Replacements for two functions of the system whose real faults are rare or slow. libcurl and libldap use them too.

// While this object exists, a signal interrupts every second `poll` that does not wait.
class InterruptedPolls {
public:
    InterruptedPolls();
    ~InterruptedPolls();
    int count() const;  // the number of interrupted calls
};

// While this object exists, look-ups of `host` get no answer. After some time, the system gives them up.
class SilentNameServer {
public:
    static inline const std::string host = "silent.test";

    explicit SilentNameServer(std::chrono::milliseconds time = std::chrono::seconds(patienceSeconds));
    ~SilentNameServer();         // waits for the threads that ask
    int countOfWaiting() const;  // look-ups that have not come back
};
