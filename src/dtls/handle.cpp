// The flights of this side: what they contain, and when they are sent again.

#include "dtls/handle.h"

#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "dtls/protocol.h"
#include "dtls/versions.h"
#include "engine/protocolmanager.h"
#include "record/codes.h"
#include "state/connection.h"
#include "state/environment/records.h"

DTLSHandle::DTLSHandle(std::uint32_t protocolMask, SecureSocHandle* owner, bool server)
    : SSLHandle(protocolMask, owner, server),
      d_reader(*this),
      d_writer(*this),
      d_inbox(static_cast<unsigned>(owner->environment->records->maxSslMessageSize)),
      d_cookies(getAlgorithmFactory(*this)) {
    keepsNoSession = true;
    protocolManager = SSLProtocolManager::Create(this, makeProtocolUpToTLS12);
    d_firstProtocol = makeDTLSProtocol(*this, getHighestDTLSVersion(protocolMask));
    protocolManager->useProtocol(d_firstProtocol);
}

SSLV3Protocol& DTLSHandle::getProtocol() const {
    return static_cast<SSLV3Protocol&>(*protocolManager->getProtocol());
}

// Adds the message to the transcript as if it had arrived in a single fragment.
void DTLSHandle::RecordHandshake(DTLSV10Handshake& message) {
    zvtsslData encoded;
    message.encode(encoded);
    handshakeBuffer.append(encoded.getBuffer());
    traceMessage([&](std::ostream& out) { out << "handshake len " << encoded.getLength() << "\nhandshake is " << message.getTypeString(); },
                 ZVTTraceMask::dump);
}

void DTLSHandle::WriteHskMsg(ZVTASNCBuffer bytes) {
    zvtsslData encoded(bytes);
    SSLV3Handshake message;
    message.decode(encoded);
    const auto type = static_cast<std::uint8_t>(message.hs_msg_type.get());
    zvtsslData body(std::move(message.hs_body.value));
    if (type == HandshakeType::clientHello)
        return SendClientHello(std::move(body));
    if (type == HandshakeType::serverHello)
        DTLSVersion(version.major, version.minor).encode(body);  // replaces the TLS form
    SendHandshakeMessageToFlight(type, body.takeBuffer());
}

void DTLSHandle::SendHandshakeMessageToFlight(std::uint8_t type, ZVTBuffer body) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "DTLSV10Protocol::SendHandshakeMessageToFlight");
    DTLSV10Handshake message(SSLV3Handshake(type, std::move(body)));
    message.message_seq.set(d_writeHandshakeSequenceNumber++);
    if (type != HandshakeType::helloVerifyRequest)
        RecordHandshake(message);
    if (!d_writer.addToFlight(message))
        return;
    traceMessage("timeout reset");
    d_timer.restart();
    if (isServer ? !isAwaitingCookie() : message.message_seq.get() != 0)  // a client's first hello is no answer
        d_answered = Answered{d_received.message.message_seq.get(), d_received.recordNumber};
}

// If the transport is blocked, the flight stays in the queue. Only a handshake with events then returns to the application. In all other cases, the
// caller goes on reading, and this function is called again.
int DTLSHandle::sendQueuedFlight() {
    const int code = d_writer.isFlightQueued() ? d_writer.flush() : 0;
    if (code != Code::wouldBlock)
        return code;
    return state != state_Connect && isUsingNonBlockingHandshakes() ? Code::wantWrite : 0;
}

int DTLSHandle::endHandshake() {
    const int code = sendLastFlight();
    if (code == 0)
        discard(d_presented, d_received, d_hello);
    return code;
}

int DTLSHandle::sendLastFlight() {
    while (d_writer.isFlightQueued()) {
        if (const int code = d_writer.flush(); code != Code::wouldBlock)
            return code;
        if (isUsingNonBlockingHandshakes())
            return Code::wantWrite;
        runTimer();
    }
    return 0;
}

void DTLSHandle::runTimer() {
    if (!d_timer.isDue())
        return;
    if (!d_timer.backOff())
        throwRecord(Code::Engine::ioFailed, "Timeout");
    if (!isAwaitingCookie())  // a hello without a cookie may have a forged address, so its answer is never repeated
        d_writer.ReSendPreviousHandshakeMessageFlight();
}

// A peer that repeats its flight has not received this side's answer, so the answer is sent again. The flight counts as repeated when its last
// message arrives in a newer record: a copy made by the network has the old record number.
//
// Before there are keys, anybody can forge such a record, and cause a whole flight with a few bytes. So only a few unprotected repetitions are
// answered. After them, the flight is sent again only when the timer runs out.
void DTLSHandle::answerRepeat(const DTLSV10HandshakeFragment& fragment, const ArrivedRecord& record) {
    constexpr unsigned mostUnprovenRepeats = 8;
    if (!d_answered || fragment.message_seq.get() != d_answered->messageNumber || fragment.fragment_offset.get() != 0)
        return;
    if (record.number <= d_answered->recordNumber || (!record.isAuthentic && ++d_answered->repeats > mostUnprovenRepeats))
        return;
    traceMessage("The peer repeats its flight");
    d_answered->recordNumber = record.number;
    d_writer.ReSendPreviousHandshakeMessageFlight();
}
