#pragma once

#include <span>

#include "state/handle.h"

// One call of one of the application's two DTLS callbacks. The connection lock is free meanwhile.

struct Transported {
    enum Outcome { moved, blocked, tooLarge, closed, failed };
    Outcome outcome;
    unsigned count = 0;  // number of bytes, if any have moved

    int getCode() const;  // 0, wouldBlock, peerClosed or ioFailed
};

// Both throw wrongState if there is no callback, or if the connection is closed. If it was closed during the callback, but bytes have moved, they
// return normally.
Transported callDatagramRead(SSLHandle& shp, std::span<std::uint8_t> buffer);
Transported callDatagramWrite(SSLHandle& shp, std::span<std::uint8_t> bytes);

// ZVT_DTLS_PMTU 0: the callbacks carry a stream of bytes, which may be split anywhere.
bool isStreamMode(const SSLHandle& shp);
