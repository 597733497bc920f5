#pragma once

#include <functional>

#include "record/socketio.h"

// Sends application data, in all versions of SSL and TLS. For DTLS, see dtls/sending.cpp.
//
// Success means that the transport has taken everything that was sealed so far. If the socket blocks, the result is wantWrite with I/O events and
// wouldBlock without. The other negative codes are failures, except for wantRead from writeData. No event is thrown.

// Whether application data must wait for a renegotiation: most peers end the connection if data arrives between this side's hello and its Finished.
// But some clients, such as Java's, go on sending data during that time, perhaps for long. They accept data then too, so a server need not wait.
bool areDataHeldBack(const SSLHandle& shp);

// Without events, a write is sealed step by step, and may take many calls. Returns true if one has started but not ended, on another thread or
// between two calls. After a closing alert at that point, the peer would mistake the part for the whole.
bool isInsideWrite(const SSLHandle& shp);

// Seals the next record of a write, and returns how many bytes of `rest` it holds.
using RecordSealer = std::function<std::uint32_t(ZVTASNCBuffer rest, bool isFirst)>;

// Returns the length of `data`, which must not be empty. With I/O events, all of it is sealed before anything can block, and finishWrite completes
// the write. Without events, the application repeats the call: what has been sealed is not sealed again, and a long write is never in memory as a
// whole. Repeating the call with other data returns badParameter. If a handshake starts meanwhile, the result is wantRead: repeat the call after it.
int writeData(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal);

// The write of length 0. Returns the length of the writes that it has completed.
int finishWrite(SSLHandle& shp, Waiting waiting);

// Returns 0 once everything that is queued now has been sent.
int sendQueued(SSLHandle& shp, Waiting waiting);

// Returns 0 once everything has been sent that was queued when output.appendedBytes was `end`. Does not wait for another thread that is sending.
int sendUpTo(SSLHandle& shp, std::uint64_t end, Waiting waiting);

// Notes bytes that the library has accepted but not sent, so that finishWrite can report them.
void oweWriteLength(SSLHandle& shp, std::uint32_t length);

SealedWrite describeSealed(ZVTASNCBuffer sealed);

void sealAll(ZVTASNCBuffer data, const RecordSealer& seal);

// The result for a socket that takes no more.
int blockedWriteCode(const SecureSocHandle& connection);

// If a call has nothing to read yet, but this side still has data to send, the application must not wait for the peer: the peer may be waiting too.
// Returns `code`, or blockedWriteCode in its place.
int preferWriteEvent(const SSLHandle& shp, int code);
