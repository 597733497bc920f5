#pragma once

#include <map>
#include <optional>

#include "codec/dtls/flight.h"

struct ArrivedMessage {
    DTLSV10Handshake message;
    std::uint64_t recordNumber = 0;  // the highest number of the records that brought a part of it
};

// Assembles fragments into handshake messages, and delivers each message once, in the order of their numbers. Holds fragments of the next message and
// of a few after it. Memory is used only for bytes that have arrived, whatever length a fragment announces.
class HandshakeInbox {
public:
    explicit HandshakeInbox(unsigned largestMessage) : d_largestMessage(largestMessage) {}

    void add(const DTLSV10HandshakeFragment& fragment, std::uint64_t recordNumber);  // throws badMessage if the next message is too large
    std::optional<ArrivedMessage> take();                                            // the next one, if it is complete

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
