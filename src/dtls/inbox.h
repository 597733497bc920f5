#pragma once

#include <map>
#include <optional>

#include "codec/dtls/flight.h"

struct ArrivedMessage {
    DTLSV10Handshake message;
    std::uint64_t recordNumber = 0;  // the highest of those that brought a piece of it
};

// From fragments to whole handshake messages, in the order of their numbers and each once. Holds the next message and a few behind it, and of each
// no more than has arrived.
class HandshakeInbox {
public:
    explicit HandshakeInbox(unsigned largestMessage) : d_largestMessage(largestMessage) {}

    void add(const DTLSV10HandshakeFragment& fragment, std::uint64_t recordNumber);  // throws badMessage when the next message is too large
    std::optional<ArrivedMessage> take();                                            // the next one, if it is whole

    void expect(unsigned messageNumber);
    void clear() { d_unfinished.clear(); }

private:
    struct Unfinished {
        DTLSV10HandshakeReadProcessor pieces;
        std::uint64_t recordNumber = 0;
    };

    const unsigned d_largestMessage;
    unsigned d_next = 0;
    std::map<unsigned, Unfinished> d_unfinished;

    bool isAwaited(unsigned messageNumber) const;
};
