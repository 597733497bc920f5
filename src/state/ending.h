#pragma once

#include <cstdint>
#include <optional>

#include "codec/numbers.h"

struct AlertRecord {
    std::uint32_t level, description;
    bool isClosing() const { return description == Alert::closeNotify; }
};

// How far a connection has ended, for all versions. The engine owns this state, but it is kept after the engine is gone: see
// SecureSocHandle::getEnding.
struct Ending {
    std::optional<AlertRecord> receivedAlert, sentAlert;  // the last one in each direction (attributes 330 and 353, 354)
    bool closedForSending = false;                        // this side sent its closing alert
    // Final: after a fatal alert from either side, or another failure that ends the connection, nothing more is accepted from the peer or sent to it.
    bool hasFailed = false;
    bool isFailureTold = false;  // a call has returned the failure
    // Total length of the writes that have returned an event. The write of length 0 that completes them returns this number, even if a reader has
    // sent the rest meanwhile, and has then met the end of the connection.
    std::uint32_t pendingWriteLength = 0;

    bool isClosedByPeer() const { return receivedAlert && receivedAlert->isClosing(); }
    bool isOver() const { return hasFailed || isClosedByPeer(); }  // nothing more is accepted from the peer
};
