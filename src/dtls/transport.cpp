/*
 * Hands one buffer at a time to the application's read or write callback and sorts the answer into
 * a few outcomes. Both directions take the same path: check the connection, free its lock for the
 * call, judge the result together with errno, and check the connection again unless bytes have
 * moved. Callers look at the outcome itself or turn it into a result code.
 */
#include "dtls/transport.h"

#include <cerrno>

#include "cms/base/process.h"
#include "cms/base/trace.h"
#include "record/codes.h"
#include "record/socketio.h"
#include "state/frame.h"

namespace {

[[noreturn]] void failUnexpectedly(const char* text) {
    reportUnexpected();
    throwRecord(Code::wrongState, text);
}

// After a close, the descriptor may belong to something else, so it must not be used any more. A reader that meets the end of the connection only
// removes the engine: data that was sealed before is still sent.
void demandOpenConnection(const SSLHandle& shp, SocketDirection direction) {
    const bool isEngineThere = direction == SocketDirection::write || shp.connection->sslHandle.get() == &shp;
    if (!isEngineThere || shp.connection->liveLock == nullptr)
        failUnexpectedly("bad state");
}

// Error counts only if the result is negative. A count above `most` is never taken as moved: 600
// for a buffer of 548 bytes would push the callers' offsets past its end.
Transported judgeCallback(const SecureSocHandle& connection, int result, int error, std::size_t most) {
    if (result > 0 && static_cast<std::size_t>(result) <= most)
        return {Transported::moved, static_cast<unsigned>(result)};
    if (result == ZVT_IO_DATAGRAM_TOO_LARGE)
        return {Transported::tooLarge};
    if (result == ZVT_IO_WOULD_BLOCK || (result < 0 && (error == EAGAIN || endsWaitOnly(connection, error))))
        return {Transported::blocked};
    traceMessage([&](std::ostream& out) { out << "DTLS I/O callback answered " << result; }, ZVTTraceMask::failure);
    if (result < 0)
        traceSystemError(error);
    return {result == 0 ? Transported::closed : Transported::failed};
}

Transported callApplication(SSLHandle& shp, SocketDirection direction, std::span<std::uint8_t> bytes, const char* whenThrown) {
    SecureSocHandle& connection = *shp.connection;
    const auto& callbacks = connection.settings.dtlsIoCallbacks;
    const auto callback = direction == SocketDirection::read ? callbacks.dtlsRead : callbacks.dtlsWrite;
    if (callback == nullptr)
        failUnexpectedly("No IO callback function defined");
    demandOpenConnection(shp, direction);
    const LentUserData userData(connection, direction);
    // Copied while the lock is still held, because the connection can change during the callback.
    const int fd = connection.fd;
    // These values stand if the callback throws, so that an exception is judged like a result of
    // -1 with errno 0.
    int result = -1, error = 0;
    traceProtectedIO(connection, direction);
    try {
        const ConnectionLockFreed freed(connection);
        // Otherwise an EAGAIN left from an earlier call could make a failure look like a blocked
        // transport.
        zvt_errno() = 0;
        result = ZVTPresence::callOut(
            [&] { return callback(&connection, fd, reinterpret_cast<char*>(bytes.data()), static_cast<int>(bytes.size()), userData.get()); });
        // Read before the guard takes the lock back, which might change errno.
        error = zvt_errno();
    } catch (...) {
        traceMessage(whenThrown);
    }
    const Transported transported = judgeCallback(connection, result, error, bytes.size());
    if (transported.outcome != Transported::moved)  // otherwise the transport's answer counts, even if the connection has changed meanwhile
        demandOpenConnection(shp, direction);
    return transported;
}

}  // namespace

// Blocked and tooLarge share a code, so the writer has to test for tooLarge before it asks for
// this.
int Transported::getCode() const {
    switch (outcome) {
        case moved:
            return 0;
        case blocked:
        case tooLarge:
            return Code::wouldBlock;
        case closed:
            return Code::Engine::peerClosed;
        default:
            return Code::Engine::ioFailed;
    }
}

Transported callDatagramRead(SSLHandle& shp, std::span<std::uint8_t> buffer) {
    if (shp.connection->isToBeLeft())
        return {Transported::failed};
    return callApplication(shp, SocketDirection::read, buffer, "Exception from read callback caught");
}

Transported callDatagramWrite(SSLHandle& shp, std::span<std::uint8_t> bytes) {
    return callApplication(shp, SocketDirection::write, bytes, "Exception from write callback caught");
}

// The writer stores its path MTU in this same setting, but not in stream mode, so the 0 lasts.
bool isStreamMode(const SSLHandle& shp) {
    return shp.connection->settings.dtlsPmtu == 0;
}
