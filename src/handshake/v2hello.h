#pragma once

#include "codec/tls/sslv2.h"
#include "state/forward.h"

// What the hello in SSLv2 format shares with SSL 2.0 itself.

constexpr unsigned v2ChallengeLength = 16;  // of the own hello; it stands at the end of clientRandom

// Queues a message as a record without protection, and counts that record.
void queueClearV2Message(SSLHandle& shp, ZVTASNCBuffer message);

// Error messages are never protected. Answers 0 or a code.
int sendV2Error(SSLHandle& shp, SSLV2ErrorCode::Value code);
