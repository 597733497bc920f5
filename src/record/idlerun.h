#pragma once

// Counts the records and messages in a row with which a call makes no progress: warnings, empty records, new keys. Each of them is legal, but a peer
// that sends nothing else could keep the call busy forever, and with it an event loop.
class IdleRun {
public:
    [[nodiscard]] bool growsTooLong() { return ++d_length > longest; }
    void end() { d_length = 0; }

private:
    static constexpr unsigned longest = 4096;  // far beyond what an honest peer sends in a row
    unsigned d_length = 0;
};
