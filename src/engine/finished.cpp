// ChangeCipherSpec and Finished, SSLv3 to TLS 1.2.
//
//   full      client -> ChangeCipherSpec, Finished     server -> ChangeCipherSpec, Finished
//   resumed   server -> ChangeCipherSpec, Finished     client -> ChangeCipherSpec, Finished
//
// Each side queues its ChangeCipherSpec before it reads the peer's; that is when the keys of both directions are derived. The second side sends its
// Finished once it has verified the peer's. In a renegotiation, its ChangeCipherSpec waits too, because no application data may come between the
// ChangeCipherSpec and the Finished.

#include <array>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/tls/handshake.h"
#include "codec/tls/records.h"
#include "engine/alerts.h"
#include "engine/idle.h"
#include "engine/protocol.h"
#include "record/codes.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/states.h"

namespace {

constexpr std::uint32_t headerSize = SSLV3Handshake::headerSize;
using VerifyData = std::array<std::uint8_t, 36>;  // SSLv3 fills it, TLS uses 12 bytes

// The client's Finished comes first in a full handshake, the server's in a resumed one.
bool sendsFirstFinished(const SSLHandle& shp) {
    return shp.isServer != shp.session->newSession;
}

bool owesNextProtocol(const SSLHandle& shp) {
    return !shp.isServer && shp.npnReplyReceived && !shp.renegotiating;
}

bool isKeyChangeDeferred(const SSLHandle& shp) {
    return shp.renegotiating && !sendsFirstFinished(shp);
}

// Key derivation can fail with a positive code, which must not be mistaken for a count.
void demandSuccess(int result, const char* failure) {
    if (result != 0)
        throwError<ZVTSSLException>(result > 0 ? Code::unknown : result, failure);
}

// The ChangeCipherSpec is sealed under the old keys, and waits in the queue for this side's Finished.
void changeWriteKeys(HandshakeEngine& protocol) {
    const std::uint8_t one = 1;
    sealRecord(*protocol.shp, ZVTASNCBuffer(&one, 1), ContentType::changeCipherSpec);
    demandSuccess(protocol.UpdateWriteKey(), "write keys could not be used");
}

bool isStillCached(const SSLHandle& shp) {
    ZvtSSLSession cached = *shp.session;
    return shp.context->sidCacheManager->Peek(cached) && equalInConstantTime(cached.masterSecret, shp.session->masterSecret);
}

// Only a full handshake puts a session into the cache: a resumption must not bring back one that has been removed meanwhile.
void cacheSession(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    if (session.newSession)
        shp.newSessionDemanded = false;
    if (shp.keepsNoSession)
        return;
    if (shp.ticketKept) {
        const auto hold = shp.context->sidCacheManager->hold(session);
        if (session.newSession || isStillCached(shp)) {
            traceMessage("Add ticket to cache");
            shp.context->sidCacheManager->Replace(session);
        }
        return;
    }
    if (!session.newSession)
        return shp.context->sidCacheManager->countReturn(session);
    const bool isInTicket = shp.isServer && session.ticketSession;  // a server does not cache what its ticket contains
    if (!isInTicket && !session.sessionId.empty()) {
        traceMessage("Add Session to cache");
        shp.context->sidCacheManager->Insert(session);
    }
}

}  // namespace

int HandshakeEngine::SendChangeCipherSpec() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::SendChangeCipherSpec");
    if (const int result = SendNewSessionTicket(); result < 0)
        return result;
    demandSuccess(MakeReadWriteKeys(), "keys could not be made");

    if (!isKeyChangeDeferred(*shp))
        changeWriteKeys(*this);
    if (!sendsFirstFinished(*shp))
        return 0;
    if (owesNextProtocol(*shp)) {
        if (const int result = SendNextProtocol(true); result < 0)
            return result;
    }
    return SendFinished(true);
}

int HandshakeEngine::RcvChangeCipherSpec() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::RcvChangeCipherSpec");
    if (const int result = ReadMsg(); result < 0) {
        traceMessage("Length for reading change cipher spec was not correct");
        return result;
    }
    SSLV3ChangeCipherSpec message;
    try {
        shp->decodeCurrentRecord(message);
    } catch (const ZVTException&) {
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "bad decode");
    }
    shp->recordLength = 0;
    if (shp->handshakeMessages.getRemaining() != 0)
        failWithAlert(*this, Alert::unexpectedMessage, Code::Engine::badMessage, "handshake data before change cipher spec");
    ChangeState(state_FinishedPending);
    demandSuccess(UpdateReadKey(), "read keys could not be used");
    return 0;
}

int HandshakeEngine::SendFinished(bool record) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::SendFinished");
    VerifyData verifyData;
    std::uint32_t length = 0;
    demandSuccess(MakeFinishMessage(true, verifyData, &length), "Finished could not be made");
    (shp->isServer ? shp->serverVerifyData : shp->clientVerifyData).assign(length, verifyData.data());

    std::array<std::uint8_t, headerSize + sizeof(VerifyData)> message{HandshakeType::finished, 0, 0, static_cast<std::uint8_t>(length)};
    std::copy_n(verifyData.begin(), length, message.begin() + headerSize);
    const auto size = static_cast<int>(headerSize + length);
    if (record)
        SaveV3Msg(true, message.data(), size);
    shp->lastSentType = HandshakeType::finished;
    const int result = WriteHskMsg(message.data(), size);
    return result > 0 ? 0 : result == 0 ? Code::Engine::peerClosed : result;
}

int HandshakeEngine::RcvFinished() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::RcvFinished");
    if (const int result = shp->certificateStatusDue ? judgeKeptChain() : 0; result != 0)
        return result;

    VerifyData expected;
    std::uint32_t length = 0;
    if (const int result = MakeFinishMessage(false, expected, &length); result != 0)
        return result > 0 ? Code::unknown : result;
    const ZVTASNCBuffer message(shp->recordData, shp->recordLength);
    if (message.getLength() != headerSize + length)
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "Finished has a wrong length");
    const ZVTASNCBuffer received = message.sub(headerSize, length);
    if (!equalInConstantTime(received, ZVTASNCBuffer(expected.data(), length)))
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badPeer, "Finish is not as expected");
    (shp->isServer ? shp->clientVerifyData : shp->serverVerifyData).assign(length, received.getValue());

    SSLV3Handshake taken;
    GetHandshakeFromSHP(taken);
    // Everything is settled before the own Finished is sent. So if the socket does not take it at once, nothing else is left to do.
    const bool ownFinishedDue = !sendsFirstFinished(*shp);
    const bool nextProtocolDue = ownFinishedDue && owesNextProtocol(*shp);
    if (shp->isServer && !shp->postFinishedMessages.empty()) {
        shp->handshakeBuffer.append(shp->postFinishedMessages);
        shp->postFinishedMessages.clear();
    }
    if (isKeyChangeDeferred(*shp))
        changeWriteKeys(*this);
    ChangeState(state_Connect);
    provePeer(*shp);
    cacheSession(*shp);
    releaseHandshakeMemory(*shp);
    if (nextProtocolDue) {
        if (const int result = SendNextProtocol(true); result < 0)
            return result;
    }
    shp->renegotiating = false;
    shp->handshakeFlight.setFlightState(TLSV10HandshakeFlight::state_Done);  // from here on, every record is sent at once
    if (shp->newSessionDemanded && !shp->closedForSending)                   // the application has asked for a new session during this resumption
        return SendHelloRequest();
    return ownFinishedDue ? SendFinished(false) : 0;
}
