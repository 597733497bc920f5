#pragma once

#include "state/handle.h"

// Counts one record, the only place where a sequence number moves, and enforces the limits that the environment sets on records under one
// key. Answers the number that the record in hand bears. Throws sequenceExhausted and bytesExhausted.
std::uint64_t CipherHighwaterCallback(SSLHandle& shp, Direction& direction);

// To be called when application data have been sealed and stand in the queue. Tells the application, once, that the key they used is near its limit:
// it may begin a renegotiation there and then, whose messages have to come behind that record.
void warnOfLimit(SSLHandle& shp);

// Counts bytes and enforces the limit on triple DES. Throws bytesExhausted.
void TDEAHighwaterCheck(SSLHandle& shp, Direction& direction, std::uint32_t count);
