#pragma once

// Counts the records and messages that one call takes from the peer without getting anywhere: warnings, empty records, new keys. Each of them is
// legal, but a peer that sends nothing else would hold the call, and with it an event loop, for as long as it likes.
class IdleRun {
public:
    [[nodiscard]] bool growsTooLong() { return ++d_length > longest; }
    void end() { d_length = 0; }

private:
    static constexpr unsigned longest = 4096;  // far beyond what an honest peer sends in a row
    unsigned d_length = 0;
};
