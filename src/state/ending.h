#pragma once

#include <cstdint>
#include <optional>

#include "codec/numbers.h"

struct AlertRecord {
    std::uint32_t level, description;
    bool isClosing() const { return description == Alert::closeNotify; }
};

// How far a connection has ended, for all versions. The engine owns it, and it outlives the engine: see SecureSocHandle::getEnding.
struct Ending {
    std::optional<AlertRecord> receivedAlert, sentAlert;  // the last one of each direction (330 and 353, 354)
    bool closedForSending = false;                        // this side sent its closing alert
    // A failure is final: after a fatal alert of either side, or a handshake that was given up, nothing more is taken from the peer or sent to it.
    bool hasFailed = false;
    bool isFailureTold = false;  // a call has answered with it
    // Of the writes that have answered an event. The write of length 0 that finishes them reports it, also when a reader has sent the rest and has
    // met the end behind it.
    std::uint32_t pendingWriteLength = 0;

    bool isClosedByPeer() const { return receivedAlert && receivedAlert->isClosing(); }
    bool isOver() const { return hasFailed || isClosedByPeer(); }  // nothing more is taken from the peer
};
