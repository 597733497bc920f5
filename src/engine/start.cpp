// How a handshake up to TLS 1.2 starts, and how it continues after an event.

#include "engine/start.h"

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/events.h"
#include "engine/protocol.h"
#include "record/codes.h"
#include "state/connection.h"
#include "state/states.h"

namespace {

// Both refusals return before answerEvents runs, so a call at the wrong time only leaves a trace:
// nothing is sent or read, and the handshake's state stays as it was.
int refuse(const char* reason) {
    traceMessage(reason, ZVTTraceMask::failure);
    return Code::internal;
}

}  // namespace

void takeRole(SSLHandle& shp, int how) {
    shp.isServer = how != HandshakeMode::client && how != HandshakeMode::clientWithV2Hello;
    shp.clientAuthRequired = how == HandshakeMode::serverThatRequires;
    // Reads the flag set just above, so the order matters. A server that requires a certificate
    // also requests one: serverThatRequires sets both flags, serverThatAsks only this one.
    shp.certificateRequested = how == HandshakeMode::serverThatAsks || shp.clientAuthRequired;
}

int HandshakeEngine::Handshake(int how) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::Handshake");
    // Must come before takeRole, which would turn an unknown value into a server. The test relies
    // on the two client modes being the lowest and highest values, with the server modes between
    // them.
    if (how < HandshakeMode::clientWithV2Hello || how > HandshakeMode::client) {
        traceMessage("UNKNOWN_ERROR set: unknown handshake type.", ZVTTraceMask::failure);
        return Code::unknown;
    }
    takeRole(*shp, how);
    return answerEvents([&] {
        if (how == HandshakeMode::client)
            return ClientHandshake();
        if (how != HandshakeMode::clientWithV2Hello)
            return ServerHandshake();
        const int result = SendV2ClientHello();
        return result < 0 ? result : Receive();
    });
}

int HandshakeEngine::ClientHandshake() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::ClientHandshake");
    if (shp->tls13FallbackPending) {
        // The TLS 1.3 engine has sent the hello, and the server's answer is waiting.
        shp->lastSentType = HandshakeType::clientHello;
        // From state_Initial this leads to state_Negotiate, the only state of a first handshake
        // whose rules let a client take a ServerHello.
        ChangeState(state_Negotiate);
        shp->handshakeFlight.nextFlight();
    } else if (const int result = SendClientHello(true); result < 0) {
        return result;
    }
    return Receive();
}

int HandshakeEngine::ServerHandshake() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::ServerHandshake");
    return Receive();
}

// Continues a handshake after an event. A message whose check was interrupted is still in the input, so reading on repeats its operation.
int HandshakeEngine::Handshake() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::Handshake");
    const int waiting = shp->connection->state;
    if (!shp->isUsingNonBlockingHandshakes() && !ConnectionState::isInChainCheck(waiting))
        return refuse("Not enabled");
    if (waiting < ConnectionState::wantRead || waiting > ConnectionState::wantHandshake)
        return refuse("bad state");
    return answerEvents([&] {
        // Output left over from the interrupted call goes first. A result of 0 here means a closed
        // peer, but 0 from the whole lambda means success, hence the translation.
        if (shp->output.writeBlocked()) {
            if (const int result = writeBlockedFragments(*shp); result <= 0)
                return result == 0 ? Code::Engine::peerClosed : result;
        }
        // The fragments just written may have been the last of the handshake. In state_Connect,
        // reading on would wait for a message that the peer need not send.
        return shp->state == state_Connect ? 0 : Receive();
    });
}
