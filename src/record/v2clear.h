#pragma once

#include "codec/numbers.h"
#include "state/handle.h"

// Records of SSL 2.0 without protection. Peers of later versions meet them too: the hello, and the refusal of one.

ZVTFastBuffer makeClearV2Record(ZVTASNCBuffer message);

// Queues the message as such a record, and counts that record.
void queueClearV2Message(SSLHandle& shp, ZVTASNCBuffer message);

// Error messages are never protected. Answers 0 or a code.
int sendV2Error(SSLHandle& shp, SSLV2ErrorCode::Value code);
