#pragma once

#include <string>

// Replacements for two functions of the system whose real faults are rare or slow. libcurl and libldap use them too.

// While this object exists, a signal interrupts every second `poll` that does not wait.
class InterruptedPolls {
public:
    InterruptedPolls();
    ~InterruptedPolls();
    int count() const;  // the number of interrupted calls
};

// While this object exists, look-ups of `host` get no answer.
class SilentNameServer {
public:
    static inline const std::string host = "silent.test";

    SilentNameServer();
    ~SilentNameServer();         // waits for the threads that ask
    int countOfWaiting() const;  // look-ups that have not come back
};
