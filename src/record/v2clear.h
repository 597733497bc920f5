#pragma once

#include "codec/numbers.h"
#include "state/handle.h"

// Unprotected records of SSL 2.0. Peers of later versions see them too: as a hello, and as the refusal of one.

ZVTFastBuffer makeClearV2Record(ZVTASNCBuffer message);

// Queues the message as an unprotected record, and counts the record.
void queueClearV2Message(SSLHandle& shp, ZVTASNCBuffer message);

// Error messages are never protected. Returns 0 or a code.
int sendV2Error(SSLHandle& shp, SSLV2ErrorCode::Value code);
