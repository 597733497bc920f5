// The application's read, write and close, up to TLS 1.2.

#include <algorithm>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/alerts.h"
#include "engine/events.h"
#include "engine/protocol.h"
#include "engine/protocolmanager.h"
#include "engine/renegotiation.h"
#include "record/codes.h"
#include "record/idlerun.h"
#include "record/readingturn.h"
#include "record/sending.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/states.h"

namespace {

bool isKnownContent(std::uint8_t type) {
    return type >= ContentType::changeCipherSpec && type <= ContentType::applicationData;
}

// Handles bytes that are no record of these versions: a hello in SSLv2 format, or garbage.
int takeForeignBytes(HandshakeEngine& protocol, std::uint8_t* buffer, int length) {
    const SSLHandle& shp = *protocol.shp;
    const bool speaksSSLv2 = shp.protocolManager->getSSLV2Engine() != nullptr;
    if (speaksSSLv2 || (shp.isServer && shp.connection->settings.sslv2HelloServerEnable))
        return protocol.ReceiveV2(buffer, length);
    if (shp.isServer && shp.enabledProtocols == ProtocolMask::SSLV2)
        traceMessage("Only SSLv2 Enabled and ZVT_SSLV2HELLO_SERVER_ENALBE set to false");
    protocol.SendAlert(Alert::fatal, Alert::unexpectedMessage);
    return Code::Engine::badMessage;
}

bool endsTheCall(int result) {
    return result < 0 && result != Code::emptyRecord;
}

int receiveRecords(HandshakeEngine& protocol, std::uint8_t* buffer, int length) {
    SSLHandle& shp = *protocol.shp;
    for (IdleRun idle; !idle.growsTooLong();) {
        const int next = protocol.GetV3Header();
        if (next == Code::Engine::badMessage)
            return takeForeignBytes(protocol, buffer, length);
        if (endsTheCall(next))
            return next;

        const std::uint8_t type = shp.recordHeader[0];
        if (type == ContentType::alert) {
            if (const int result = protocol.ProcessAlertMsg(); endsTheCall(result))
                return result;
            continue;
        }
        if (!isKnownContent(type))
            failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "RFC 5246 SSL_Unexpected_Message");

        const bool wasNegotiating = shp.state != state_Connect;
        bool done = false;
        const int result = protocol.StateMachine(buffer, length, done);
        if (done || endsTheCall(result))
            return result;
        if (wasNegotiating && shp.state == state_Connect)
            idle.end();
    }
    failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "Too many records without progress");
}

// The transport has failed, or another thread has closed the connection: an alert would reach nobody.
bool isOutOfReach(int code) {
    constexpr int codes[] = {Code::Engine::ioFailed, Code::Engine::peerClosed, Code::wrongState, ZVT_INVALID_HANDLE, ZVT_INVALID_STATE};
    return std::ranges::find(codes, code) != std::end(codes);
}

// Tells the peer why the connection ends, even if the failure came from a lower layer, which cannot send alerts. During a handshake, the peer would
// wait for an answer, so it is told even of failures that do not concern it.
void sendAlertFor(HandshakeEngine& protocol, const ZVTException& exception) {
    if (protocol.shp->hasFailed || protocol.shp->version.major == 2)  // SSL 2.0 knows no alerts
        return;
    if (dynamic_cast<const ZVTSSLException*>(&exception) != nullptr) {
        if (exception.getExtra() != noAlert)
            protocol.SendAlert(Alert::fatal, static_cast<std::uint8_t>(exception.getExtra()));
        else if (protocol.shp->state != state_Connect && !isOutOfReach(exception.getError()))
            protocol.SendAlert(Alert::fatal, Alert::handshakeFailure);
    } else if (dynamic_cast<const zvtsslDissectorException*>(&exception) != nullptr) {
        protocol.SendAlert(Alert::fatal, Alert::decodeError);
    } else {
        protocol.SendAlert(Alert::fatal, Alert::handshakeFailure);
    }
}

// A read also sends what is left in the queue, because no other call may ever follow to do it: a flight that met a full socket, and data held back by
// a handshake that an earlier read has completed.
int sendBeforeReading(SSLHandle& shp) {
    if (shp.state == state_Connect && !shp.pendingData.empty()) {
        sealKeptData(shp);
        shp.output.isAwaited = true;
    }
    const int result = sendAwaited(shp);
    return result == 0 ? Code::Engine::peerClosed : std::min(result, 0);
}

bool isEvent(int code) {
    return code == Code::wantRead || code == Code::wantWrite || code == Code::wantValidate || code == Code::wantHandshake;
}

// Moves data that had to wait for a handshake into the output queue. Returns 0 once it is there.
int releaseKeptData(HandshakeEngine& protocol, bool isRepeated) {
    SSLHandle& shp = *protocol.shp;
    const int code = driveHandshake(protocol, isRepeated);
    if (code != 0 && !(isEvent(code) && shp.state > state_Connect && !areDataHeldBack(shp)))
        return code;
    sealKeptData(shp);
    return 0;
}

// With events, data waits for the end of the current handshake.
int sendBehindHandshake(HandshakeEngine& protocol, const std::uint8_t* data, int length) {
    SSLHandle& shp = *protocol.shp;
    if (length != 0) {
        shp.pendingData.emplace_back(static_cast<unsigned>(length), data);
        oweWriteLength(shp, static_cast<std::uint32_t>(length));
    }
    // If a reader is inside, the writer must not wait for input: the reader takes it.
    const bool asksForWrite = length != 0 || !ReadingTurn::isFree(shp);
    if (const int code = releaseKeptData(protocol, length == 0); code != 0)
        return isEvent(code) && asksForWrite ? Code::wantWrite : code;
    const int result = finishWrite(shp, Waiting::asSet);
    return result < 0 || length == 0 ? result : length;
}

// Without events, a handshake can start in the middle of a long write, which goes on after it.
int sendBetweenHandshakes(HandshakeEngine& protocol, const std::uint8_t* data, int length) {
    for (;;) {
        if (const int code = finishHandshakeBeforeData(protocol); code != 0)
            return code;
        const int result = protocol.SSL_Write(data, length, ContentType::applicationData);
        if (result != Code::wantRead)
            return result;
    }
}

}  // namespace

int HandshakeEngine::Receive() {
    return Receive(nullptr, 0);
}

int HandshakeEngine::Receive(std::uint8_t* buffer, int length) {
    traceMessage([&](std::ostream& out) { out << "rlen " << length; });
    if (shp->hasFailed)
        return Code::wrongState;
    if (shp->isClosedByPeer())  // a write has received the closing alert, and has left it to the reads to report that
        return Code::Engine::peerClosed;
    try {
        const int unsent = sendBeforeReading(*shp);
        if (unsent != 0 && buffer == nullptr)  // a pure handshake call would wait for an answer to an unsent message
            return unsent;
        const int result = receiveRecords(*this, buffer, length);
        if (unsent != 0 && (isEvent(result) || result == Code::wouldBlock))  // an answer of the peer goes first: it may tell why sending failed
            return unsent;
        if (result == Code::otherVersion && !shp->hasFailed)
            SendAlert(Alert::fatal, Alert::protocolVersion);
        return result;
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        sendAlertFor(*this, exception);
        shp->hasFailed = true;
        // The engine's own codes are returned as they are. A code that could be mistaken for a byte count has to be thrown.
        const bool own = dynamic_cast<const ZVTSSLException*>(&exception) != nullptr;
        const int code = own ? exception.getError() : cms_exceptionToError(exception);
        if (code >= 0)
            throw;
        return code;
    }
}

int HandshakeEngine::Send(const std::uint8_t* data, int length) {
    const bool hasEvents = isUsingIoEvents(*shp->connection);
    if (hasEvents && length > static_cast<int>(shp->maxRecordPlaintext))
        return Code::badBufferSize;
    if (shp->hasFailed)
        return Code::wrongState;
    const bool isConnected = shp->state >= state_Connect;
    if (!isConnected && !shp->isUsingNonBlockingHandshakes())
        return Code::wrongState;
    const bool isHeldUp = !isConnected || !shp->pendingData.empty() || (length != 0 && areDataHeldBack(*shp));
    if (isHeldUp && hasEvents)
        return sendBehindHandshake(*this, data, length);
    if (length != 0)
        return hasEvents ? SSL_Write(data, length, ContentType::applicationData) : sendBetweenHandshakes(*this, data, length);
    const bool isAnythingOpen = hasEvents && (shp->pendingWriteLength != 0 || shp->output.writeBlocked());
    return isAnythingOpen ? finishWrite(*shp, Waiting::asSet) : Code::badBufferSize;
}

int HandshakeEngine::Close() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::Close");
    if (shp->version.major != 3)
        return 0;
    if (!shp->pendingData.empty()) {
        if (const int code = releaseKeptData(*this, true); code != 0)
            return code;
    }
    if (shp->closedForSending)  // the alert has left, or is in the queue
        return 0;
    return std::min(answerEvents([&] { return SendAlert(Alert::warning, Alert::closeNotify); }), 0);
}
