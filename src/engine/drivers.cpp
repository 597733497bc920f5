// How a handshake up to TLS 1.2 starts, and how it is taken up again after an event.

#include "cms/base/trace.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/protocol.h"
#include "record/codes.h"
#include "record/flight.h"
#include "state/connection.h"

namespace {

constexpr std::uint32_t established = 4;

// An event ends the call with its code; everything else goes on to the export.
template <class Work>
int answerEvents(Work&& work) {
    try {
        return work();
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        return event.getCode();
    }
}

int refuse(const char* reason) {
    traceMessage(reason, ZVTTraceMask::failure);
    return RecordCode::internal;
}

}  // namespace

int SSLV3Protocol::Handshake(int how) {
    enum Mode { clientWithV2Hello, server, serverThatAsks, serverThatRequires, client };
    if (how < clientWithV2Hello || how > client) {
        traceMessage("UNKNOWN_ERROR set: unknown handshake type.", ZVTTraceMask::failure);
        return -99;
    }
    if (how == server || how == serverThatAsks || how == serverThatRequires) {
        shp->isServer = true;
        shp->certificateRequested = how != server;
        if (how == serverThatRequires) {
            shp->clientAuthRequired = true;
            shp->clientCertificateReceived = false;
        }
    }
    return answerEvents([&] {
        if (how == client)
            return ClientHandshake();
        if (how != clientWithV2Hello)
            return ServerHandshake();
        const int result = SendV2ClientHello();
        return result < 0 ? result : Receive();
    });
}

int SSLV3Protocol::ClientHandshake() {
    if (shp->tls13FallbackPending) {
        // The TLS 1.3 engine has sent the hello, and the server's answer to it waits.
        shp->lastSentType = HandshakeType::clientHello;
        ChangeState(1);
        shp->handshakeFlight->nextFlight();
    } else if (const int result = SendClientHello(true); result < 0) {
        return result;
    }
    return Receive();
}

int SSLV3Protocol::ServerHandshake() {
    return Receive();
}

// A message whose check was interrupted still stands in the input, so reading on runs its operation again.
int SSLV3Protocol::Handshake() {
    if (shp->version.major == 2)
        return refuse("Not allowed for V2");
    if (!shp->isUsingNonBlockingHandshakes())
        return refuse("Not enabled");
    enum Waiting { wantsRead = 3, wantsWrite = 4, validationPending = 5, validationFinished = 6 };
    const int waiting = shp->connection->state;
    if (waiting < wantsRead || waiting > validationFinished)
        return refuse("bad state");
    return answerEvents([&] {
        if (shp->output.writeBlocked()) {
            if (const int result = writeBlockedFragments(*shp); result <= 0)
                return result == 0 ? int{RecordCode::peerClosed} : result;
        }
        return shp->state == established ? 0 : Receive();
    });
}
