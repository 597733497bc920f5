#pragma once

#include "state/handle.h"

// Application data that a write or an operation has received while it continued a handshake. It precedes everything that is still to come, so reads
// take it first, and need no ReadingTurn for that.

bool hasRoomForInput(const SSLHandle& shp);

// Number of undelivered bytes in the current record, if it holds application data.
std::uint32_t countDataAtHand(const SSLHandle& shp);

// Moves the undelivered data of the current record to the end of the kept data.
void keepInput(SSLHandle& shp);

// Returns the number of bytes copied. `peek` leaves them in place.
int takeKeptInput(SSLHandle& shp, std::span<std::uint8_t> buffer, bool peek);
