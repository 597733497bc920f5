#pragma once

#include <functional>

#include "record/socketio.h"

// What the application sends, in all versions: the one place that decides what its call may be told.
//
// Success means that the transport has everything that was sealed so far. A blocked socket answers wantWrite with I/O events and wouldBlock without;
// the other negative codes are failures. No event is thrown.

// True while application data must wait for a renegotiation: most peers end the connection when some come between this side's hello and its Finished.
// A client that sends data there itself, as Java's do, also takes them, and may go on for long.
bool areDataHeldBack(const SSLHandle& shp);

// Without events a write is sealed step by step, and may be repeated for long. True while one has begun and not ended, on another thread or between
// two calls: behind a closing alert there, the peer would take a part for the whole.
bool isInsideWrite(const SSLHandle& shp);

// Seals the next record of a write, and answers how many bytes of `rest` it holds.
using RecordSealer = std::function<std::uint32_t(ZVTASNCBuffer rest, bool isFirst)>;

// Answers the length of `data`, which is not empty. With I/O events all of it is sealed before anything can block, and finishWrite goes on.
// Without, the application repeats the call: what was sealed is not sealed again, and a long write never stands whole in memory. Other data answer
// badParameter. When a handshake begins meanwhile, the answer is wantRead: repeat the call behind it.
int writeData(SSLHandle& shp, ZVTASNCBuffer data, Waiting waiting, const RecordSealer& seal);

// The write of length 0. Answers the length of the writes that it has finished.
int finishWrite(SSLHandle& shp, Waiting waiting);

// 0 once all that stands in the queue now has left.
int sendQueued(SSLHandle& shp, Waiting waiting);

// The same for what stood there when output.appendedBytes was `end`. It waits for no other thread that is sending.
int sendUpTo(SSLHandle& shp, std::uint64_t end, Waiting waiting);

// Notes bytes that the library has taken without sending them, for finishWrite to report.
void oweWriteLength(SSLHandle& shp, std::uint32_t length);

SealedWrite describeSealed(ZVTASNCBuffer sealed);

void sealAll(ZVTASNCBuffer data, const RecordSealer& seal);

// The code for a socket that takes no more.
int blockedWriteCode(const SecureSocHandle& connection);

// A call that has nothing to read yet must not have the application wait for the peer while the peer waits for this side. Answers `code`, or
// blockedWriteCode in its place.
int preferWriteEvent(const SSLHandle& shp, int code);
