#pragma once

#include "state/handle.h"

// Counts one record, and enforces the environment's limits on records under one key. Returns the number of the current record. Throws
// sequenceExhausted and bytesExhausted. In SSLv3 to TLS 1.2, nothing else changes the sequence number of protected records.
std::uint64_t CipherHighwaterCallback(SSLHandle& shp, Direction& direction);

// Tells the application, once, that the key is near its limit. Call this after application data has been sealed and queued: in its callback, the
// application may start a renegotiation, whose messages have to follow that data.
void warnOfLimit(SSLHandle& shp);

// Counts bytes and enforces the limit on triple DES. Throws bytesExhausted.
void TDEAHighwaterCheck(SSLHandle& shp, Direction& direction, std::uint32_t count);
