#pragma once

#include <string>

// Stand-ins for two functions of the system whose real troubles are rare, or slow to come. They serve the drivers too.

// While it lives, each `poll` that does not wait is interrupted by a signal every other time.
class InterruptedPolls {
public:
    InterruptedPolls();
    ~InterruptedPolls();
    int count() const;  // of those that were interrupted
};

// While it lives, nobody answers who `host` is.
class SilentNameServer {
public:
    static inline const std::string host = "silent.test";

    SilentNameServer();
    ~SilentNameServer();         // waits for the threads that ask
    int countOfWaiting() const;  // look-ups that have not come back
};
