#pragma once

#include <chrono>
#include <optional>

#include "state/connection.h"
#include "state/handle.h"
#include "state/loan.h"
#include "state/lockfreed.h"

// Waits for another thread that is inside the connection, until one of them has noted a change: ask under the lock what you wait for, and again
// after each change. False when the time is up, and when nobody could come. Throws ZVT_INVALID_HANDLE when the connection is being closed.
bool awaitOthers(SecureSocHandle& connection, std::optional<std::chrono::milliseconds> limit = std::nullopt);
// To be called under the lock whenever a turn ends, or a handshake.
void noteChange(const SecureSocHandle& connection);

enum class SocketDirection { read = 0, write = 1 };  // the numbers that a would-block callback sees
enum class Waiting { asSet, never };                 // never: a blocked call answers at once, whatever the connection's settings are

// The user data for an I/O callback: the application may set others while it runs.
class LentUserData {
public:
    LentUserData(SecureSocHandle& connection, SocketDirection direction)
        : d_loan(connection.userData, (direction == SocketDirection::read ? connection.forReading : connection.forWriting).userData) {}
    void* get() const { return d_loan.get() != nullptr ? d_loan.get()->getValue() : nullptr; }

private:
    Loan<ZVTBuffer> d_loan;
};

// Tells in the trace that other threads may use the connection during the callback that follows.
void traceProtectedIO(const SecureSocHandle& connection, SocketDirection direction);

// Why a callback has failed, as far as `errno` tells; 0 traces nothing.
void traceSystemError(int error);

// A signal ends a call that waits, as programs expect, and the call can be repeated. Only a handshake without events cannot go on.
bool endsWaitOnly(const SecureSocHandle& connection, int error);

constexpr int socketTimeIsUp = -1;  // a result of moveSocketBytes alone: as a code it would mean something else

// Moves bytes between memory and the peer through the application's callbacks, until `done` has reached `length`. `done` counts on every way
// out, so that a later call goes on where this one stopped. Waits as the connection is set to: with a time-out, with the application's
// would-block callback, or not at all. TLS 1.3 never waits.
//
// Answers `length`; 0 when the peer closed; wouldBlock; ioFailed; socketTimeIsUp, also when the would-block callback gives up.
// Throws wrongState when the connection was closed while its lock was free, or has lost the engine that reads. What the transport has moved by then
// counts all the same.
//
// The lock is free during the callbacks: the engine object is kept alive meanwhile, and the caller holds the connection.
int moveSocketBytes(SecureSocHandle& connection, SocketDirection direction, std::uint8_t* bytes, std::uint32_t length, std::uint32_t& done,
                    Waiting waiting = Waiting::asSet);

// Fills the buffer. An interrupted call is repeated with the same arguments. Answers as above, and wantRead in place of wouldBlock when I/O events
// are on.
int S_Read(SSLHandle& shp, std::uint8_t* buffer, int length, Waiting waiting = Waiting::asSet);

// OutputQueue::drain with a choice, and without an event: a blocked socket answers wouldBlock.
int drainQueue(OutputQueue& queue, SecureSocHandle& connection, Waiting waiting);

bool isUsingIoEvents(const SecureSocHandle& connection);
bool isBlocking(const SecureSocHandle& connection);  // no events, and a descriptor that waits

// False while the socket is full, so that a write to a blocking one would hold its caller up.
bool isReadyToWrite(const SecureSocHandle& connection);

// Returns once no other thread is sending from the queue, or none could come back. Application data wait here, so that a blocked socket slows their
// sender down; alerts and handshake messages do not, since a reader that waits for a writer may wait for ever.
void waitForWriter(SSLHandle& shp);
