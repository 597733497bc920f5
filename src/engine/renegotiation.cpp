#include "engine/renegotiation.h"

#include <algorithm>

#include "cms/base/presence.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "engine/alerts.h"
#include "engine/events.h"
#include "engine/protocol.h"
#include "engine/protocolmanager.h"
#include "record/keptinput.h"
#include "record/readingturn.h"
#include "record/recordread.h"
#include "record/sending.h"
#include "state/connection.h"
#include "state/environment/hellos.h"
#include "state/states.h"

namespace {

// If another thread has done the reading so far, a write leaves the renegotiation to its next read. But that read may never come, so this is the
// longest wait for it.
constexpr std::chrono::seconds longestWaitForReader(10);

constexpr const char* onlyProtected = "Only RFC5746 Renegotiation allowed.";

// SSLv3 has no warning for "no renegotiation", so its peer gets a fatal alert.
[[noreturn]] void refuse(HandshakeEngine& protocol, const char* text) {
    try {
        if (protocol.shp->version == ProtocolVersion{3, 0})
            protocol.SendAlert(Alert::fatal, Alert::handshakeFailure);
        else
            protocol.SendAlert(Alert::warning, Alert::noRenegotiation);
    } catch (const ZVTSSLIOEventException&) {
        traceMessage("no_renegotiation could not be sent");  // the renegotiation is refused all the same
    }
    throwError<ZVTSSLException>(Code::Engine::badMessage, text);
}

bool allowsAnyRenegotiation(const SSLHandle& shp) {
    return shp.connection->environment->hellos->allowRenegotiation && !shp.session->longTermSupport;
}

// Whether the hello names the current session.
bool isResumingSameSession(const HandshakeEngine& protocol) {
    constexpr unsigned sessionIdAt = 38;  // after header, version and random
    const ZVTASNCBuffer hello(protocol.shp->recordData, protocol.shp->recordLength);
    if (hello.getLength() <= sessionIdAt || hello.getLength() - sessionIdAt - 1 < hello[sessionIdAt])
        return false;
    return protocol.isCurrentSessionID(hello.sub(sessionIdAt + 1, hello[sessionIdAt]));
}

// Continues the handshake until it is over, or until application data has arrived. That data is kept for the next reads. Returns wantRead if so much
// is kept already that the application has to read first.
int takeRecordsAside(HandshakeEngine& protocol) {
    SSLHandle& shp = *protocol.shp;
    if (!hasRoomForInput(shp))
        return Code::wantRead;
    const ReadingTurn turn(shp);
    std::uint8_t nothing;
    const int result = answerEvents([&] { return protocol.Receive(&nothing, 0); });
    keepInput(shp);
    releaseReadBuffer(shp);  // the next read may be a long time away
    return std::min(result, 0);
}

// Continues the handshake, and leaves application data where it is.
int takeMessages(HandshakeEngine& protocol) {
    const ReadingTurn turn(*protocol.shp);
    const int result = answerEvents([&] { return protocol.shp->state > state_Connect ? protocol.Receive() : protocol.Handshake(); });
    releaseReadBuffer(*protocol.shp);
    return result;
}

// Whether application data has to be set aside, because no thread will read it. Some programs repeat a call until it is done, and read only then.
// Other programs have a thread that waits until the descriptor has data, so the data must stay there.
bool isNobodyReading(const SSLHandle& shp) {
    if (shp.state <= state_Connect || !shp.readDueSince)
        return false;
    return shp.lastReadThread == zvtThread::current() || std::chrono::steady_clock::now() - *shp.readDueSince > longestWaitForReader;
}

// Waits until another thread may have read. Returns false if none can be expected to.
bool awaitReader(const SSLHandle& shp, bool isInside) {
    if (isInside)
        return !ReadingTurn::isOfThisThread(shp) && awaitOthers(*shp.connection);
    return shp.lastReadThread != zvtThread::current() && awaitOthers(*shp.connection, longestWaitForReader);
}

}  // namespace

void callCipherReset(SSLHandle& shp) {
    const auto callback = shp.connection->settings.cipherSessionResetCallback;
    if (callback == nullptr)
        return;
    try {
        ZVTPresence::callApplication([&] { callback(shp.connection); });
    } catch (...) {
        throwError<ZVTSSLException>(ZVTError::callbackThrew, "Caught exception from cipher reset callback");
    }
}

void checkIdentity(HandshakeEngine& protocol, ZVTASNCBuffer certificate) {
    const SSLHandle& shp = *protocol.shp;
    const ZVTBuffer& before = shp.session->peerCertificate;
    if (shp.renegotiating && !before.empty() && shp.connection->environment->hellos->renegotiationPeerIdentityCheck &&
        !(ZVTASNCBuffer(before) == certificate))
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage, "Peer has changed; Renegotiation not allowed.");
}

bool isPeerChanging(const SSLHandle& shp) {
    return shp.renegotiating && shp.provenPeer && !(shp.session->peerCertificate == shp.provenPeer->getCertificate());
}

int answerHelloRequest(HandshakeEngine& protocol) {
    SSLHandle& shp = *protocol.shp;
    const EnvironmentHandle& environment = *shp.connection->environment;
    traceMessage("renegotiation request from Server.");
    shp.recordLength = 0;
    // After a failed write, no hello can be sent. And another thread may have started a renegotiation while this message arrived.
    if (shp.closedForSending || shp.hasWriteFailed || shp.state != state_Connect)
        return 0;

    bool accepted = false;
    if (environment.hellos->allowOnlyExtendedRenegotiation) {
        if (!shp.renegotiation_protected)
            refuse(protocol, onlyProtected);
        traceMessage("renegotiation_protected = true and RFC5746 Renegotiation allowed.");
        accepted = true;
    } else if (allowsAnyRenegotiation(shp)) {
        traceMessage("allow_any_renegotiation = true");
        accepted = true;
    } else {
        traceMessage("Renegotiation request from server not allowed and ignored.", ZVTTraceMask::failure);
    }
    if (shp.isUsingNonBlockingHandshakes()) {
        traceMessage("isUsingNonBlockingHandshakes() == true");
        accepted = false;
    }
    if (accepted) {
        shp.Reset();
        shp.renegotiating = true;
        protocol.SendClientHello(true);
    }
    return 0;
}

int answerRenegotiationHello(HandshakeEngine& protocol) {
    SSLHandle& shp = *protocol.shp;
    const EnvironmentHandle& environment = *shp.connection->environment;
    traceMessage("renegotiation request.");
    if (shp.closedForSending)
        throwError<ZVTSSLException>(Code::Engine::badMessage, "Renegotiation after the closing alert.");
    callCipherReset(shp);

    if (environment.hellos->allowOnlyExtendedRenegotiation) {
        if (!shp.renegotiation_protected)
            refuse(protocol, onlyProtected);
        traceMessage("renegotiation_protected = true and RFC5746 Renegotiation allowed.");
    } else if (environment.hellos->allowAbbreviatedRenegotiation) {
        if (shp.renegotiation_protected)
            traceMessage("renegotiation_protected = true and allow_abbreviated_renegotiation set.");
        else if (isResumingSameSession(protocol))
            traceMessage("ResumingSameSession = true and allow_abbreviated_renegotiation set.");
        else
            refuse(protocol, "ResumingSameSession = false and allow_abbreviated_renegotiation set.");
    } else if (allowsAnyRenegotiation(shp)) {
        traceMessage("allow_any_renegotiation = true");
    } else {
        refuse(protocol, "Renegotiation not allowed.");
    }
    if (shp.version.major != 3)
        failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "Handshake restarted with different protocol.");

    // A resumed session can have a certificate that this connection never asked for. The server asks for it now, because a new session would lack it.
    const bool certificateRequested = shp.certificateRequested || !shp.session->peerCertificate.empty();
    shp.Reset();
    shp.certificateRequested = certificateRequested;
    shp.renegotiating = true;
    const int result = protocol.RcvClientHello();
    if (result < 0)
        throwError<ZVTSSLException>(result);
    return result;
}

int driveHandshake(HandshakeEngine& protocol, bool isRepeated) {
    SSLHandle& shp = *protocol.shp;
    if (shp.state != state_Connect && shp.output.writerInside)  // the peer may need a message that is queued behind another thread's write
        return blockedWriteCode(*shp.connection);
    int result = 0;
    if (shp.state != state_Connect && ReadingTurn::isFree(shp)) {
        result = isRepeated && isNobodyReading(shp) ? takeRecordsAside(protocol) : takeMessages(protocol);
    }
    if (result >= 0 && shp.state == state_Connect)
        return 0;
    return preferWriteEvent(shp, result < 0 ? result : Code::wantRead);
}

int finishHandshakeBeforeData(HandshakeEngine& protocol) {
    SSLHandle& shp = *protocol.shp;
    while (areDataHeldBack(shp)) {
        if (shp.hasFailed || shp.connection->sslHandle.get() != &shp)
            return Code::wrongState;
        const bool isReaderInside = !ReadingTurn::isFree(shp);
        const int result = isReaderInside ? Code::wantRead : takeRecordsAside(protocol);
        if (result < 0 && !(result == Code::wantRead && awaitReader(shp, isReaderInside)))
            return result;
    }
    return 0;
}

int HandshakeEngine::SendHelloRequest() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::SendHelloRequest");
    constexpr std::uint8_t message[] = {0, 0, 0, 0};
    shp->lastSentType = 0;  // another thread may receive the answer before the socket call returns
    const int result = WriteHskMsg(message, sizeof message);
    if (result == sizeof message)
        return 0;
    if (result == Code::wouldBlock)
        return result;
    traceMessage("SendHelloRequest bad return", ZVTTraceMask::failure);
    return Code::Engine::badPeer;
}

int HandshakeEngine::ReHandshake() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::ReHandshake");
    if (shp->hasFailed)
        return Code::wrongState;
    if (shp->state > state_Connect)  // the handshake under way serves the purpose
        return shp->isServer ? 0 : driveHandshake(*this, true);
    if (shp->isServer)
        return answerEvents([&] { return SendHelloRequest(); });
    shp->Reset();
    ChangeState(state_Negotiate);
    shp->renegotiating = true;
    const int result = SendClientHello(false);
    return result < 0 ? result : driveHandshake(*this, false);
}
