#pragma once

#include "state/handle.h"

// Writing. Every record is sealed into the connection's one output queue, in the order of the calls, and leaves from there in this order.
//
// All answer the length they were given once everything is sealed and, as far as it is due, sent; 0 when the peer closed; else a negative
// code. When the socket would block, sealed bytes stay in the queue. With I/O events on, the want-write event is thrown after everything was
// sealed: the step is complete, and the queue needs nothing but a later drain. With events off the answer is wouldBlock. Application data are
// written as record/sending.h says. A message of a renegotiation that cannot leave is no failure of its call: the next read tries again.

// Cuts the bytes into records of one type.
int SSL_Write(SSLHandle& shp, const std::uint8_t* bytes, int length, std::uint8_t type);

// ONE complete handshake message. What this side says before it waits for the peer leaves together, ChangeCipherSpec included: it stays in the
// queue until ClientHello, ServerHelloDone, Finished, HelloRequest, an alert or application data follow.
int WriteHskMsg(SSLHandle& shp, const std::uint8_t* message, int length);

// Sends what is queued, the blocked record first.
int writeBlockedFragments(SSLHandle& shp);

// Drains the queue, and moves on to this side's next flight.
int sendFlight(SSLHandle& shp);

// The same, if the peer waits for it. What a full socket leaves behind is no failure: the next read goes on with it.
int sendAwaited(SSLHandle& shp);

// Queues the application data that were kept back during a handshake.
void sealKeptData(SSLHandle& shp);

// From TLS 1.2 down. SSLv3 also for a mask that has none of them.
ProtocolVersion getHighestV3Version(std::uint32_t protocolMask);

// Seals one record of at most getRecordPlaintextLimit bytes and queues it.
void sealRecord(SSLHandle& shp, ZVTASNCBuffer fragment, std::uint8_t type);
