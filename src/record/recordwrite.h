#pragma once

#include "state/handle.h"

// Writing. Every record is sealed into the single output queue of the connection, and sent from there, in the order of the calls.
//
// All functions return the given length, or 1 if none was given, once everything is sealed and, as far as it is due, sent; 0 if the peer has closed;
// otherwise a negative code. If the socket would block, sealed bytes stay in the queue. With I/O events on, the want-write event is thrown after
// everything has been sealed: the step is complete, and the queue only has to be drained later. With events off, the result is wouldBlock.
// Application data is written as described in record/sending.h. If a message of a renegotiation cannot be sent, its call does not fail: the next read
// tries again.

// Splits the bytes into records of one type.
int SSL_Write(SSLHandle& shp, const std::uint8_t* bytes, int length, std::uint8_t type);

// Writes ONE complete handshake message. Everything that this side sends before it waits for the peer is sent together, ChangeCipherSpec included: it
// stays in the queue until ClientHello, ServerHelloDone, Finished, HelloRequest, an alert or application data follows.
int WriteHskMsg(SSLHandle& shp, const std::uint8_t* message, int length);

// Sends the queued records, the blocked one first.
int writeBlockedFragments(SSLHandle& shp);

// Drains the queue, and starts this side's next flight.
int sendFlight(SSLHandle& shp);

// Sends the queue if the peer is waiting for it. A full socket is no failure: the next read continues.
int sendAwaited(SSLHandle& shp);

// Queues the application data that was held back during a handshake.
void sealKeptData(SSLHandle& shp);

// The highest version in the mask, from TLS 1.2 down; SSLv3 if there is none.
ProtocolVersion getHighestV3Version(std::uint32_t protocolMask);

// Seals one record of at most getRecordPlaintextLimit bytes and queues it.
void sealRecord(SSLHandle& shp, ZVTASNCBuffer fragment, std::uint8_t type);
