#pragma once

#include "state/handle.h"

// Application data of the peer that a write or an operation has taken in while it drove a handshake on. They stand in front of all that is still to
// come, so reads take them first, and need no turn for that.

bool hasRoomForInput(const SSLHandle& shp);

// Bytes of the record at hand that have not been delivered, where it holds application data.
std::uint32_t countDataAtHand(const SSLHandle& shp);

// Puts them behind those kept before.
void keepInput(SSLHandle& shp);

// Answers how many bytes it has copied. `peek` leaves them there.
int takeKeptInput(SSLHandle& shp, std::span<std::uint8_t> buffer, bool peek);
