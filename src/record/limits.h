#pragma once

#include "state/handle.h"

// Counts one record, the only place where a sequence number moves, and enforces the limits that the environment sets on records under one
// key. Answers the number that the record in hand bears. Throws sequenceExhausted and bytesExhausted.
std::uint64_t CipherHighwaterCallback(SSLHandle& shp, Direction& direction);

// Counts bytes and enforces the limit on triple DES. Throws bytesExhausted.
void TDEAHighwaterCheck(SSLHandle& shp, Direction& direction, std::uint32_t count);
