#pragma once

#include <chrono>
#include <optional>

#include "state/connection.h"
#include "state/handle.h"
#include "state/loan.h"
#include "state/lockfreed.h"

// Waits until another thread inside the connection has noted a change. Check your condition under the lock first, and again after each call.
// Returns false if the time is up, or if no other thread could come. Throws ZVT_INVALID_HANDLE if the connection is being closed.
bool awaitOthers(SecureSocHandle& connection, std::optional<std::chrono::milliseconds> limit = std::nullopt);
// Wakes the threads in awaitOthers. Call this under the lock whenever something ends that they may wait for, like a turn or a handshake.
void noteChange(const SecureSocHandle& connection);

enum class SocketDirection { read = 0, write = 1 };  // the numbers that a would-block callback sees
enum class Waiting { asSet, never };                 // never: a blocked call returns at once, whatever the connection's settings are

// The user data for an I/O callback. It stays valid even if the application sets other data while the callback runs.
class LentUserData {
public:
    LentUserData(SecureSocHandle& connection, SocketDirection direction)
        : d_loan(connection.userData, (direction == SocketDirection::read ? connection.forReading : connection.forWriting).userData) {}
    void* get() const { return d_loan.get() != nullptr ? d_loan.get()->getValue() : nullptr; }

private:
    Loan<ZVTBuffer> d_loan;
};

// Notes in the trace that other threads may use the connection during the next callback.
void traceProtectedIO(const SecureSocHandle& connection, SocketDirection direction);

// Traces why a callback has failed, as far as `errno` tells; 0 traces nothing.
void traceSystemError(int error);

// Whether the call can be repeated after this error: a signal has only interrupted its wait. A handshake without events cannot continue after that.
bool endsWaitOnly(const SecureSocHandle& connection, int error);

constexpr int socketTimeIsUp = -1;  // a result of moveSocketBytes only: as a code it would mean something else

// Moves bytes between memory and the peer through the application's callbacks, until `done` has reached `length`. `done` is correct however the
// function ends, so that a later call continues where this one stopped. Waits according to the connection's settings: with a time-out, with the
// application's would-block callback, or not at all. TLS 1.3 never waits.
//
// Returns `length`; 0 if the peer has closed; wouldBlock; ioFailed; or socketTimeIsUp, also if the would-block callback gives up. Throws wrongState
// if the connection was closed while its lock was free, or has lost the engine that reads. `done` still includes what the transport has moved by
// then.
//
// The lock is free during the callbacks: the engine object is kept alive meanwhile, and the caller holds the connection.
int moveSocketBytes(SecureSocHandle& connection, SocketDirection direction, std::uint8_t* bytes, std::uint32_t length, std::uint32_t& done,
                    Waiting waiting = Waiting::asSet);

// Fills the buffer. Repeat an interrupted call with the same arguments. Returns the results of moveSocketBytes. But with I/O events, it returns
// wantRead instead of wouldBlock, and after a time-out.
int S_Read(SSLHandle& shp, std::uint8_t* buffer, int length, Waiting waiting = Waiting::asSet);

// OutputQueue::drain with a choice of waiting, and without an event: if the socket blocks, the result is wouldBlock.
int drainQueue(OutputQueue& queue, SecureSocHandle& connection, Waiting waiting);

bool isUsingIoEvents(const SecureSocHandle& connection);
bool isBlocking(const SecureSocHandle& connection);  // no events, and a descriptor that waits

// False while the socket is full: then a write to a blocking socket would hold up its caller.
bool isReadyToWrite(const SecureSocHandle& connection);

// Returns once no other thread is sending from the queue, or none could finish. Application data waits here, so that a blocked socket slows its
// sender down. Alerts and handshake messages do not wait, because a reader that waits for a writer may wait forever.
void waitForWriter(SSLHandle& shp);
