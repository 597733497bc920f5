// What a connection reads after its handshake: application data, and messages that the application never sees.

#include <algorithm>
#include <cstring>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "tls13/flightprocessor.h"
#include "tls13/messages/messageprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/keyupdate.h"
#include "tls13/records/recordprocessor.h"

// Serves the caller from d_engine->undelivered and reads the socket only when that is empty and
// length is not 0. With 100 bytes undelivered and length 40, the call copies 40 and leaves 60 for
// the next call. A null buffer with a length above 0 acts like a peek: nothing is copied or
// consumed.
int tls13ProtocolProcessor::receive(std::uint8_t* buffer, int length, bool peek) {
    std::span<const std::uint8_t>& undelivered = d_engine->undelivered;
    // A peek gets no room, because its data must stay in undelivered after the call, when the
    // caller's buffer may be gone.
    const std::span<std::uint8_t> room(buffer, buffer != nullptr && !peek ? static_cast<std::size_t>(length) : 0);
    if (undelivered.empty() && length != 0 && !readApplicationData(room))
        return Code::wantRead;
    const std::size_t count = length != 0 ? std::min(undelivered.size(), static_cast<std::size_t>(length)) : undelivered.size();
    if (buffer != nullptr && length != 0) {
        // The record may have been decrypted straight into the caller's buffer, and memcpy must
        // not get overlapping ranges.
        if (undelivered.data() != buffer)
            std::memcpy(buffer, undelivered.data(), count);
        if (!peek)
            undelivered = undelivered.subspan(count);
    }
    return static_cast<int>(count);
}

bool tls13ProtocolProcessor::readApplicationData(std::span<std::uint8_t> room) {
    demandHandshakeComplete("receive not allowed during handshake");
    d_idleRun.end();
    if (d_engine->isOver())
        throwError<ZVTSSLException>(Code::alertEnded, "read closed", d_alertProcessor->getError());

    try {
        while (d_engine->undelivered.empty()) {
            // An earlier call may have left a post-handshake exchange unfinished. It is continued
            // before a further message is taken.
            if (d_flightProcessor->isPostHandshakeRunOpen())
                runPostHandshake();
            // Complete messages go first, because a KeyUpdate among them changes the key that the
            // next record needs.
            takeMessages();

            noteIdleRecord();
            // Application data inside a fragmented handshake message is refused below, so no room
            // is offered for it and the caller's buffer stays untouched.
            const bool isInsideMessage = d_flightProcessor->isMessagePending();
            const std::optional<tls13PlainRecord> next = d_recordProcessor->tryRead(room.first(isInsideMessage ? 0 : room.size()));
            if (!next)
                return false;
            const tls13PlainRecord& record = *next;
            // This decode returns only for an alert that does not end the connection, and the loop
            // then reads on.
            if (record.type == ContentType::alert)
                d_alertProcessor->decode(ZVTASNCBuffer(record));
            else if (record.type == ContentType::handshake)
                d_flightProcessor->addFragment(record);
            else if (record.type != ContentType::applicationData || isInsideMessage)
                d_alertProcessor->encode(Alert::unexpectedMessage, Code::badMessage);
            else
                d_engine->undelivered = record.content;  // an empty record is legal, but no reason to wake the application
        }
    } catch (const zvtsslDissectorException& malformed) {
        malformed.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // encode does not return, so the `true` below is reached only with data in undelivered.
        d_alertProcessor->encode(Alert::decodeError, Code::badMessage);
    }
    return true;
}

void tls13ProtocolProcessor::takeMessages() {
    // The flag starts anew with each call, so a ticket that ends one record puts no limit on the
    // next record.
    bool isBehindTicket = false;
    while (tls13FlightProcessor::Message message = d_flightProcessor->takeMessage()) {
        noteIdleRecord();
        d_recordProcessor->transcript.add(*message);
        // The type is read here because the std::move below gives the message away.
        const bool isTicket = message->hs_msg_type.get() == HandshakeType::newSessionTicket;
        if (isBehindTicket && !isTicket)
            d_alertProcessor->encode(Alert::unexpectedMessage, Code::badPeer);  // after a ticket, a record may contain only other tickets
        takeMessage(std::move(message));
        isBehindTicket = isTicket;
    }
}

void tls13ProtocolProcessor::takeMessage(std::unique_ptr<TLSV13Handshake> message) {
    const bool isServer = d_engine->isServer;
    // In this switch, `return` means that the message has been handled, and `break` leads to the
    // unexpected_message alert at the end.
    switch (message->hs_msg_type.get()) {
        case HandshakeType::newSessionTicket:
            if (isServer)
                break;
            tls13NewSessionTicket(this, d_engine).decode(*message);
            return;
        case HandshakeType::keyUpdate: {
            if (d_flightProcessor->isMessagePending())
                break;  // anything after it would belong to the new key
            TLSV13KeyUpdate update;
            readBody(*message, update);
            d_keyUpdateProcessor->decode(update);
            return;
        }
        case HandshakeType::certificateRequest:
        case HandshakeType::certificate:
            // Lets a Certificate pass on the server and a CertificateRequest on the client. For a
            // server with a CertificateRequest, true != false holds and the message is refused.
            if (isServer != (message->hs_msg_type.get() == HandshakeType::certificate))
                break;
            if (!isServer && !d_engine->connection->settings.postHandshakeAuthEnable)
                break;
            if (!isServer && d_engine->sentAlert)
                return d_recordProcessor->transcript.endExchange(isServer);  // no answer may follow this side's close_notify
            d_flightProcessor->accumulatePostHandshake(std::move(message));
            runPostHandshake();
            return;
        default:
            break;
    }
    d_alertProcessor->encode(Alert::unexpectedMessage, Code::badMessage);
}

void tls13ProtocolProcessor::runPostHandshake() {
    // If this throws, the lines below are skipped and the exchange stays open. readApplicationData
    // comes back here as long as isPostHandshakeRunOpen() says so.
    const int result = d_flightProcessor->executePostHandshake();
    d_recordProcessor->transcript.endExchange(d_engine->isServer);
    if (result == 0)
        return releaseHandshakeMemory();
    // The server's application learns of a missing or refused certificate from the exception
    // alone; this path queues no alert.
    if (d_engine->isServer && (result == Code::noCertificate || result == Code::certificateRefused))
        throwError<ZVTSSLException>(Code::Engine::certificateRefused,
                                    "PostHandshake certificate receive ended with negative return code:" + std::to_string(result));
    // Always throws. Another alert has already ended the exchange, so this one is sent only if that was the peer's close_notify.
    d_alertProcessor->encode(Alert::unexpectedMessage, Code::badMessage);
}
