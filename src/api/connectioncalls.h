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

// The protocol versions that a connection can still offer. What the application allows stays as it is, but for the hello in SSLv2 format and for what
// the provider does not do.
std::uint32_t usableProtocols(SecureSocSettings& settings, const EnvironmentHandle& environment, const ProviderLimits& limits = {});

// Caches find a client session by 16 bytes: the last ones of the peer id, behind zeros when it is shorter.
constexpr unsigned peerIdSize = 16;
ZVTBuffer sessionPeerId(ZVTASNCBuffer peerId);
// A session that is equal to the one with this ID, as far as caches look.
ZvtSSLSession serverSession(ZVTASNCBuffer base64Id);

// Runs an operation of the protocol engine. What it throws counts like the same code returned.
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

// A handshake reads and writes, so nobody else does meanwhile. The connection lock does not see to that: it is free during socket calls, and other
// threads may still ask the connection something or close it. Throws ZVT_INVALID_HANDLE when somebody is reading, writing or running an operation.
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

// A handshake that waits for something: the engine's code, and the state in which the connection remembers it.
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

// Nothing is lost, and the call can be made again.
inline bool isInterruption(int code) {
    return code == Code::wouldBlock || std::ranges::find(pendingEvents, code, &PendingEvent::code) != std::end(pendingEvents);
}
inline bool isFailure(int code) {
    return code != 0 && !isInterruption(code);
}

// What fails while a close waits for it has failed because of the close.
inline int answerBesideClose(const SecureSocHandle* connection, int publicCode) {
    return publicCode != 0 && connection != nullptr && connection->isToBeLeft() ? ZVT_INVALID_HANDLE : publicCode;
}

// A failure is final. Once a handshake has failed, or a fatal alert has gone either way, no call on the connection moves data, shakes hands or
// answers 0. The getters still tell what happened.
inline void endConnection(SecureSocHandle& connection) {
    Ending& ending = connection.getEnding();
    ending.hasFailed = ending.isFailureTold = true;
}

// Before TLS 1.3 the peer's closing alert ends both directions: a read answers it at once. From then on it only tells that the peer sends no more.
inline bool isEndedByPeer(const SSLHandle& engine) {
    return engine.isClosedByPeer() && engine.version != ProtocolVersion{3, 4};
}
// Without events: a write has stopped, and is to be repeated. Where another message has blocked its beginning, nothing of it is sealed yet.
inline bool isWriteOpen(const SSLHandle& engine) {
    return engine.sealedWrite.length != 0 || engine.isWriteCut;
}

// Functions of the application may lead anywhere.
inline bool isWritingItself(const SecureSocHandle& connection) {
    const auto write = connection.settings.ioCallbacks.ioWrite;
    return write == defWRITE || write == defWRITE_KALDO;
}
// In TLS 1.3 the application says goodbye. Who leaves the connection without one is helped out, unless something is missing in front, or the
// descriptor and the process are no longer those that have served the connection.
inline bool isGoodbyeOwed(const SSLHandle& engine) {
    const SecureSocHandle& connection = *engine.connection;
    const bool isWhole = !engine.holdsOutput() && !isWriteOpen(engine) && !engine.hasWriteFailed;
    const bool isOwed = isWhole && engine.isClosedByPeer() && !isEndedByPeer(engine) && !engine.closedForSending && !engine.hasFailed;
    return isOwed && (connection.isDescriptorSet || isWritingItself(connection)) && engine.knownSocket.isStill(connection.fd);
}

// The closing alert has been sealed, or waits for the end of a write: nothing else is taken.
inline bool isClosing(const SSLHandle& engine) {
    return engine.closedForSending || isEndedByPeer(engine) || engine.interruptedOperation == ZVT_SOC_SHUTDOWN;
}

// Whether the protocol in use is TLS 1.3. Throws when the handshake has not chosen one.
bool isTLS13(const SSLHandle& engine);
inline bool isSSLv2(const SSLHandle& engine) {
    return engine.version.major == 2;
}

// Checks a chain on request, for the role of its owner. Answers a public code.
enum class ChainOwner { peer, self };
int validateChain(SecureSocHandle& connection, ZVTASNCBuffer chain, ChainOwner owner);

// Goes on with the handshake that an event has interrupted.
int continueHandshake(SecureSocHandle& connection);
// Runs an operation of zvt_secure_soc_misc, or goes on with it. The caller holds the connection lock, once.
int runOperation(SecureSocHandle& connection, int id);
