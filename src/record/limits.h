#pragma once

#include "state/handle.h"

// Counts one record, and enforces the environment's limits on records under one key. Returns the number of the current record. Throws
// sequenceExhausted and bytesExhausted. In SSLv3 to TLS 1.2, nothing else changes the sequence number of protected records.
std::uint64_t CipherHighwaterCallback(SSLHandle& shp, Direction& direction);

// Call this when application data has been sealed and queued. Tells the application, once, that the key is near its limit. The application may start
// a renegotiation right there, whose messages have to follow that record.
void warnOfLimit(SSLHandle& shp);

// Counts bytes and enforces the limit on triple DES. Throws bytesExhausted.
void TDEAHighwaterCheck(SSLHandle& shp, Direction& direction, std::uint32_t count);
