/*
 * Moves the bytes of records through the application's read and write callbacks, and decides
 * whether a stalled transfer is repeated, awaited or given up. moveSocketBytes alternates between
 * a run of callbacks in callSocket and a wait in waitForSocket; S_Read adds the bookkeeping that
 * lets an interrupted read resume. The connection lock is free during callbacks and waits, so the
 * state of the connection has to be checked again afterwards. Progress lives in the caller's
 * `done`, which for S_Read is the engine's readBufOffset and thus outlasts the call.
 */
#include "record/socketio.h"

#include <fcntl.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <optional>
#include <system_error>

#include "cms/base/clock.h"
#include "cms/base/presence.h"
#include "cms/base/process.h"
#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/codes.h"
#include "state/environment.h"
#include "state/frame.h"

namespace {

enum class Outcome { complete, closed, blocked, interrupted, failed };

// Calls back until nothing is left, and sorts the last answer into an Outcome. With a length of 5,
// answers of 3 and 2 move `done` to 3 and 5: complete. If the second answer is -1 with EAGAIN
// instead, `done` stays at 3 and the result is blocked. Needs `done` below `length`: otherwise no
// callback runs, and the 0 in `result` reads as a closed peer.
Outcome callSocket(SecureSocHandle& connection, SocketDirection direction, std::uint8_t* bytes, std::uint32_t length, std::uint32_t& done) {
    // User data, callback and descriptor are taken before the lock is freed, so that each round
    // uses the same ones even if the connection changes meanwhile.
    const LentUserData userData(connection, direction);
    const auto callback = direction == SocketDirection::read ? connection.settings.ioCallbacks.ioRead : connection.settings.ioCallbacks.ioWrite;
    const int fd = connection.fd;

    int result = 0, error = 0;
    traceProtectedIO(connection, direction);
    {
        ConnectionLockFreed freed(connection);
        while (done < length) {
            // A callback may fail without touching errno, and an old EAGAIN would then pass for a
            // blocked socket.
            zvt_errno() = 0;
            try {
                result = ZVTPresence::callOut(
                    [&] { return callback(fd, reinterpret_cast<char*>(bytes + done), static_cast<int>(length - done), userData.get()); });
                error = zvt_errno();
            } catch (...) {
                traceMessage(direction == SocketDirection::read ? "Exception from read callback caught" : "Exception from write callback caught");
                result = -1;
                // `error` may still hold a number from the round before, which must not make an
                // exception look like a wait.
                error = 0;
            }
            // An answer larger than the rest is not counted, because `length - done` would wrap
            // around. Being positive, it ends as failed below, like a read that stops short for a
            // close.
            if (result <= 0 || static_cast<std::uint32_t>(result) > length - done)
                break;
            done += static_cast<std::uint32_t>(result);
            if (direction == SocketDirection::read && connection.isToBeLeft())  // a close must not wait for a slow peer
                break;
        }
    }
    if (done == length && result > 0)
        return Outcome::complete;
    if (result == 0) {
        traceMessage(direction == SocketDirection::read ? "nb == 0 , peer closed connection" : "nb == 0, Peer closed connection",
                     ZVTTraceMask::failure);
        return Outcome::closed;
    }
    if (result == Code::wouldBlock || (result < 0 && error == EAGAIN))
        return Outcome::blocked;
    if (result < 0 && endsWaitOnly(connection, error))
        return Outcome::interrupted;
    traceMessage(
        [&](std::ostream& out) {
            out << "error in " << (direction == SocketDirection::read ? "S_Read()" : "S_Write()") << " with return code " << result;
        },
        ZVTTraceMask::failure);
    traceSystemError(error);
    return Outcome::failed;
}

using Clock = std::chrono::steady_clock;

// The time when a transfer first found its socket blocked.
struct FirstWait {
    Clock::time_point exact = Clock::now();
    long forCallback = static_cast<long>(ZVTClock::getDate()) - 1;  // whole seconds: the first wait counts as one
};

// Returns 0 as soon as the socket is ready, otherwise socketTimeIsUp. A close cannot wake this wait, so it checks regularly.
int S_IOWouldBlock(const SecureSocHandle& connection, int fd, SocketDirection direction, Clock::time_point deadline) {
    constexpr std::int64_t longestPoll = 100;  // ms
    pollfd socket{fd, static_cast<short>(direction == SocketDirection::write ? POLLOUT : POLLIN), 0};
    while (!connection.isToBeLeft()) {
        // Rounded up, so that a rest below one millisecond is still waited for. With 250 ms left,
        // the polls last up to 100, 100 and 50 ms; after a signal the rest is computed anew.
        const std::int64_t left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
        if (left <= 0)
            break;
        const int ready = poll(&socket, 1, static_cast<int>(std::min(left, longestPoll)));
        if (ready > 0)
            return 0;
        if (ready < 0 && zvt_errno() != EINTR)
            break;
    }
    return socketTimeIsUp;
}

// Returns 0 to try again; any other value is the caller's result.
int waitForSocket(SecureSocHandle& connection, SocketDirection direction, const FirstWait& start, std::uint32_t length, std::uint32_t done) {
    const int fd = connection.fd;
    if (connection.settings.skioTimeout > 0) {
        traceMessage("skwouldblock_timeout");
        // poll ignores a negative descriptor and would just sleep until the deadline.
        if (fd < 0) {
            traceMessage([&](std::ostream& out) { out << "FD: " << fd << " is less than 0"; });
            return Code::Engine::ioFailed;
        }
        // Counted from the first wait of the transfer, not from this one: with 1000 ms set, a
        // second wait that begins 600 ms after the first has 400 ms left.
        const Clock::time_point deadline = start.exact + std::chrono::milliseconds(connection.settings.skioTimeout);
        ConnectionLockFreed freed(connection);
        return S_IOWouldBlock(connection, fd, direction, deadline);
    }
    if (const auto callback = connection.settings.ioCallbacks.ioWouldBlock) {
        traceMessage("skwouldblock");
        ConnectionLockFreed freed(connection);
        try {
            const int answer = ZVTPresence::callOut([&] {
                return callback(&connection, fd, static_cast<int>(direction), start.forCallback, static_cast<int>(length), static_cast<int>(done));
            });
            if (answer >= 0)
                return 0;
            if (direction == SocketDirection::read)
                traceMessage("skwouldblock bad", ZVTTraceMask::failure);
            return answer == ZVT_IO_WOULD_BLOCK ? Code::wouldBlock : -1;  // other numbers could be mistaken for codes of the library
        } catch (...) {
            return -1;
        }
    }
    traceMessage("returning ZVTSUITE_ERROR_WOULD_BLOCK", ZVTTraceMask::failure);
    return Code::wouldBlock;
}

// Without a descriptor, only the application's callbacks know the state of the transport.
bool hasDescriptor(const SecureSocHandle& connection) {
    return connection.fd >= 0 && connection.isDescriptorSet;
}

}  // namespace

void traceProtectedIO(const SecureSocHandle& connection, SocketDirection direction) {
    if (connection.lock && connection.settings.sessionProtectionIo)
        traceMessage(direction == SocketDirection::read ? "Protected IO and retain mutex modes activated within S_Read()"
                                                        : "Protected IO and retain mutex modes activated within S_Write()");
}

void traceSystemError(int error) {
    if (error != 0)
        traceMessage([&](std::ostream& out) { out << "The system says: " << std::generic_category().message(error); }, ZVTTraceMask::failure);
}

bool endsWaitOnly(const SecureSocHandle& connection, int error) {
    return error == EINTR && (!connection.handshaker || connection.environment->useIoEventsHandshake);
}

bool awaitOthers(SecureSocHandle& connection, std::optional<std::chrono::milliseconds> limit) {
    // Without a lock there is nobody to wait for. A close is looked for on both sides of the wait:
    // before, so that none begins, and after, because it may have started meanwhile.
    const bool canOthersCome = connection.lock && !connection.isToBeLeft() && !ZVTPresence::isEndedHere();
    const bool hasWaited = canOthersCome && connection.lock->awaitChange(limit);
    if (connection.isToBeLeft())
        throwRecord(ZVT_INVALID_HANDLE, "the connection is being closed");
    return hasWaited;
}

void noteChange(const SecureSocHandle& connection) {
    if (connection.lock)
        connection.lock->noteChange();
}

bool isUsingIoEvents(const SecureSocHandle& connection) {
    return connection.environment->useIoEvents || connection.environment->useIoEventsHandshake;
}

bool isBlocking(const SecureSocHandle& connection) {
    const int flags = hasDescriptor(connection) ? fcntl(connection.fd, F_GETFL) : -1;
    return !isUsingIoEvents(connection) && flags >= 0 && (flags & O_NONBLOCK) == 0;
}

bool isReadyToWrite(const SecureSocHandle& connection) {
    pollfd socket{connection.fd, POLLOUT, 0};
    // The time of 0 only asks and does not wait. An error of poll counts as ready too, so that the
    // write itself meets the trouble.
    return !hasDescriptor(connection) || poll(&socket, 1, 0) != 0;
}

int moveSocketBytes(SecureSocHandle& connection, SocketDirection direction, std::uint8_t* bytes, std::uint32_t length, std::uint32_t& done,
                    Waiting waiting) {
    // Only compared, never followed. While the old object lives, no new engine can have its
    // address and pass for it.
    const SSLHandle* const engine = connection.sslHandle.get();  // every exported function that runs an engine keeps it alive
    // A callback may have closed the connection, and its descriptor may have been reused since. A reader that meets the end of the connection removes
    // the engine, but data that was sealed before is still sent.
    const auto demandConnection = [&] {
        const bool isEngineThere = direction == SocketDirection::write || connection.sslHandle.get() == engine;
        if (isEngineThere && connection.liveLock != nullptr) [[likely]]
            return;
        reportUnexpected();
        throwRecord(Code::wrongState, "");
    };
    demandConnection();
    std::optional<FirstWait> start;
    for (;;) {
        const Outcome outcome = callSocket(connection, direction, bytes, length, done);
        if (outcome == Outcome::complete) [[likely]]
            return static_cast<int>(length);
        demandConnection();
        if (outcome == Outcome::closed)
            return 0;
        if (outcome == Outcome::failed)
            return Code::Engine::ioFailed;
        if (waiting == Waiting::never || outcome == Outcome::interrupted)
            return Code::wouldBlock;
        if (connection.isToBeLeft())
            return Code::Engine::ioFailed;
        // Set once and kept over later rounds, so that a peer that sends a byte now and then
        // cannot stretch the time-out.
        if (!start)
            start = FirstWait();
        const int answer = waitForSocket(connection, direction, *start, length, done);
        demandConnection();
        if (answer == 0)
            continue;
        if (direction == SocketDirection::write)
            traceMessage([&](std::ostream& out) { out << "rc: " << answer; });
        return answer;
    }
}

int S_Read(SSLHandle& shp, std::uint8_t* buffer, int length, Waiting waiting) {
    traceMessage([&](std::ostream& out) { out << "S_Read trying to read : " << length << " bytes"; });
    const auto wanted = static_cast<std::uint32_t>(length);
    if (length < 0 || shp.readBufOffset > wanted) {
        traceMessage("unexpected error in S_Read()", ZVTTraceMask::failure);
        return Code::Engine::ioFailed;
    }
    SecureSocHandle& connection = *shp.connection;
    const bool isInsideRecord = shp.recordHeaderPresent || shp.readBufOffset != 0;
    // Between records, a close ends the read without a callback. Inside one, the callback is still
    // asked, so that bytes that have arrived can complete the record.
    if (!isInsideRecord && connection.isToBeLeft())
        return Code::Engine::ioFailed;
    // readBufOffset serves as `done`. If 2 of 5 bytes arrive before the socket blocks, it stays at
    // 2, and the repeated call fetches the other 3 to buffer + 2.
    const int result = moveSocketBytes(connection, SocketDirection::read, buffer, wanted, shp.readBufOffset, waiting);
    if (result > 0) {
        shp.readBufOffset = 0;
        if (shp.recordHeaderPresent && shp.recordHeader[0] != ContentType::applicationData)
            traceMessage([&](std::ostream& out) { out << "Data Read: " << ZVTUtility::hexdump({buffer, wanted}); });
        return result;
    }
    // A would-block callback that gives up yields the same -1 as a time-out. Only a set
    // skioTimeout tells them apart, since the callback is then not used.
    const bool canResume = result == Code::wouldBlock || (result == socketTimeIsUp && connection.settings.skioTimeout > 0);
    return canResume && isUsingIoEvents(connection) ? Code::wantRead : result;
}
