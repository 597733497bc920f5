#pragma once

#include <algorithm>
#include <memory>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "state/connection.h"
#include "state/frame.h"
#include "state/handle.h"
#include "state/providerlimits.h"
#include "state/states.h"

// Returns the protocol versions that a connection can still offer. Keeps the application's settings, except for the hello in SSLv2 format and for
// what the provider does not support.
std::uint32_t usableProtocols(SecureSocSettings& settings, const EnvironmentHandle& environment, const ProviderLimits& limits = {});

// Caches identify a client session by 16 bytes: the peer id, after leading zeros if it is shorter.
constexpr unsigned peerIdSize = 16;
ZVTBuffer sessionPeerId(ZVTASNCBuffer peerId);
// A session that caches treat as equal to the one with this ID.
ZvtSSLSession serverSession(ZVTASNCBuffer base64Id);

// Runs an operation of the protocol engine. Converts exceptions to the corresponding internal codes.
template <class Operation>
int runEngine(Operation&& operation) {
    try {
        return std::forward<Operation>(operation)();
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        return event.getCode();
    } catch (...) {
        return caughtToInternalCode();
    }
}

// A handshake both reads and writes, so no other call may do so meanwhile. The connection lock does not ensure that: it is free during socket calls,
// so that other threads can query or close the connection. Throws ZVT_INVALID_HANDLE if a read, a write or an operation is under way.
class HandshakePlace {
public:
    explicit HandshakePlace(SecureSocHandle& connection) : d_connection(connection) {
        const SSLHandle* const engine = connection.sslHandle.get();
        const bool isInEngine = engine != nullptr && (engine->output.writerInside || engine->readerInside);
        if (isInEngine || connection.activeReader.load() || connection.activeWriter.load())
            throwError<ZVTSSLException>(ZVT_INVALID_HANDLE, "handle busy");
        connection.activeReader = connection.activeWriter = connection.handshaker = zvtThread::current();
    }
    ~HandshakePlace() { d_connection.activeReader = d_connection.activeWriter = d_connection.handshaker = zvtThread(); }
    HandshakePlace(const HandshakePlace&) = delete;
    HandshakePlace& operator=(const HandshakePlace&) = delete;

private:
    SecureSocHandle& d_connection;
};

// An event that interrupts a handshake: the engine's code, and the state in which the connection remembers it.
struct PendingEvent {
    int code;
    std::int32_t state;
};
constexpr PendingEvent pendingEvents[] = {
    {Code::wantRead, ConnectionState::wantRead},
    {Code::wantWrite, ConnectionState::wantWrite},
    {Code::wantValidate, ConnectionState::wantValidate},
    {Code::wantHandshake, ConnectionState::wantHandshake},
};
inline bool isHandshakePending(const SecureSocHandle& connection) {
    return std::ranges::find(pendingEvents, connection.state, &PendingEvent::state) != std::end(pendingEvents);
}

// An interruption loses nothing: the call can be repeated.
inline bool isInterruption(int code) {
    return code == Code::wouldBlock || std::ranges::find(pendingEvents, code, &PendingEvent::code) != std::end(pendingEvents);
}
inline bool isFailure(int code) {
    return code != 0 && !isInterruption(code);
}

// If a call fails while a close is waiting for it, the close is the reason.
inline int answerBesideClose(const SecureSocHandle* connection, int publicCode) {
    return publicCode != 0 && connection != nullptr && connection->isToBeLeft() ? ZVT_INVALID_HANDLE : publicCode;
}

// A failure is final. Once a handshake has failed, or either side has sent a fatal alert, every later read, write, handshake and operation fails.
// Only data that was set aside for reads before can still be read. The getters report what happened.
inline void endConnection(SecureSocHandle& connection) {
    Ending& ending = connection.getEnding();
    ending.hasFailed = ending.isFailureTold = true;
}

// Before TLS 1.3, the peer's closing alert ends both directions, and a read answers it at once. In TLS 1.3, it only means that the peer sends no
// more.
inline bool isEndedByPeer(const SSLHandle& engine) {
    return engine.isClosedByPeer() && engine.version != ProtocolVersion{3, 4};
}
// Without events: whether an interrupted write has to be repeated. If another message blocked it at its beginning, nothing of it is sealed yet, and
// only `isWriteCut` tells.
inline bool isWriteOpen(const SSLHandle& engine) {
    return engine.sealedWrite.length != 0 || engine.isWriteCut;
}

// Whether the library writes to the socket itself. The application's own functions could lead anywhere.
inline bool isWritingItself(const SecureSocHandle& connection) {
    const auto write = connection.settings.ioCallbacks.ioWrite;
    return write == defWRITE || write == defWRITE_KALDO;
}
// In TLS 1.3, it is up to the application to send a closing alert. If it leaves without one after the peer's, the library sends it, unless some data
// before it has not been sent, or the descriptor or the process is no longer the one that served the connection.
inline bool isGoodbyeOwed(const SSLHandle& engine) {
    const SecureSocHandle& connection = *engine.connection;
    const bool isWhole = !engine.holdsOutput() && !isWriteOpen(engine) && !engine.hasWriteFailed;
    const bool isOwed = isWhole && engine.isClosedByPeer() && !isEndedByPeer(engine) && !engine.closedForSending && !engine.hasFailed;
    return isOwed && (connection.isDescriptorSet || isWritingItself(connection)) && engine.knownSocket.isStill(connection.fd);
}

// The closing alert has been sealed, or waits for the end of a write: no other data is accepted.
inline bool isClosing(const SSLHandle& engine) {
    return engine.closedForSending || isEndedByPeer(engine) || engine.interruptedOperation == ZVT_SOC_SHUTDOWN;
}

// Whether the protocol in use is TLS 1.3. Throws if the handshake has not chosen one.
bool isTLS13(const SSLHandle& engine);
inline bool isSSLv2(const SSLHandle& engine) {
    return engine.version.major == 2;
}

// Checks a chain because the application asks for it. `owner` tells whose role the certificate must fit. Returns a public code.
enum class ChainOwner { peer, self };
int validateChain(SecureSocHandle& connection, ZVTASNCBuffer chain, ChainOwner owner);

// Continues the handshake that an event has interrupted.
int continueHandshake(SecureSocHandle& connection);
// Starts or continues an operation of zvt_secure_soc_misc. The caller holds the connection lock, once.
int runOperation(SecureSocHandle& connection, int id);
