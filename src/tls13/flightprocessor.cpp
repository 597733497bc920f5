/*
 * Runs the handshake and later exchanges as a loop that can stop when the socket blocks and go on
 * at the same step. Received records pass through addFragment, takeMessage and accumulate into
 * d_receiveQueue, where the sequencer takes them. Its answers go through push_back into
 * d_sendQueue, and fill and cutRecord turn them into record contents. Both push_back and
 * accumulate extend the transcript, so the order of their calls matters. Key changes rely on
 * d_lastType, which fill sets and changeKeys consumes once the last record of a message is queued.
 */
#include "tls13/flightprocessor.h"

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "record/sending.h"
#include "state/connection.h"
#include "state/environment/records.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/recordprocessor.h"
#include "tls13/sequencer.h"

namespace {

// Limit for messages waiting for the sequencer. The longest flight is that of a TLS 1.2 server, which the older engine will process: six messages,
// three of them long.
constexpr std::size_t mostWaitingMessages = 32;
constexpr std::uint64_t mostLongMessages = 4;

// Limit for data waiting for the socket while a client continues to answer requests for its certificate.
constexpr std::uint64_t mostUnsentBytes = 128 * 1024;

// A full socket does not stop the client from reading, unless the server sends request after request without reading the answers.
void sendLateAnswer(SSLHandle& shp, tls13RecordProcessor& records) {
    // Remembers whether the socket is blocked now, and yields what the previous call remembered.
    // So the first answer that meets a full socket just stays in the queue; a later one takes the
    // stricter path only if more than 131072 bytes are unsent.
    const bool isBehindAnother = std::exchange(shp.output.isAwaited, shp.output.writeBlocked());
    if (!isBehindAnother || shp.output.countUnsentBytes() <= mostUnsentBytes) {
        records.tryFlush();
        return;
    }
    const int code = sendQueued(shp, Waiting::never);
    if (code == blockedWriteCode(*shp.connection))
        throw ZVTSSLIOWantWriteEventException();
    // The engine's code for a failed socket is translated, because executePostHandshake keeps the
    // exchange open only for Code::ioFailed.
    if (code != 0)
        throwError<ZVTSSLException>(code == Code::Engine::ioFailed ? Code::ioFailed : code, "Write IO Error");
}

}  // namespace

// ---- The loop ----

void tls13FlightProcessor::next() {
    switch (d_state) {
        case FlightSequence:
            d_state = FlightSend;
            return;
        case FlightSend:
            // setLastFlight takes effect only here. After a received Finished the loop still
            // passes through FlightSequence and FlightSend, so the answer to it goes out before
            // FlightDone.
            d_state = d_lastFlight ? FlightDone : FlightReceive;
            return;
        case FlightReceive:
            d_state = FlightSequence;
            return;
        case FlightDone:
            return;
    }
    throwError<ZVTSSLException>(Code::internal);
}

int tls13FlightProcessor::run(bool postHandshake) {
    tls13AlertProcessor& alerts = *d_owner->getAlertProcessor();
    try {
        // next runs only after a step that has ended normally. A return or an exception leaves
        // d_state where it is, so the following call repeats the interrupted step.
        for (; d_state != FlightDone; next()) {
            if (d_state == FlightReceive) {
                if (receive())
                    continue;
                if (postHandshake)
                    throw ZVTSSLIOWantReadEventException();
                return Code::wantRead;
            } else if (d_state == FlightSend) {
                send();
            } else if (d_engine->hasFailed) {
                setLastFlight();
            } else if (postHandshake) {
                d_owner->d_sequencer->executePostHandshake(*d_owner);
                if (!d_engine->isServer)
                    setLastFlight();  // the client only has to answer
            } else {
                d_owner->d_sequencer->execute(*d_owner);
            }
        }
        return d_engine->hasFailed ? alerts.getError() : 0;
    } catch (const ZVTSSLException& ended) {
        ended.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        if (ended.getError() != Code::alertQueued && ended.getError() != Code::alertEnded)
            throw;
    }
    if (d_engine->sentAlert) {
        try {
            d_owner->getRecordProcessor()->flush();
        } catch (const ZVTSSLException&) {  // the reason for the alert is more informative than a closed socket
        }
    }
    return alerts.getError();
}

int tls13FlightProcessor::execute() {
    const int result = run(false);
    if (result != 0 || d_state != FlightDone)
        return result;
    if (!d_owner->d_sequencer->isHandshakeOver())  // if any message was omitted, this peer has not proven its identity
        throwError<ZVTSSLException>(Code::wrongState, "handshake not complete");
    d_handshakeComplete = true;
    return 0;
}

int tls13FlightProcessor::executePostHandshake() {
    // Only a new exchange resets the state. An open one continues at d_state; starting again would
    // run the sequencer for a step already done.
    if (!d_runOpen) {
        d_runOpen = true;
        d_state = FlightSequence;
        d_lastFlight = false;
        d_owner->d_sequencer->armPostHandshake();
    }
    try {
        const int result = run(true);
        d_runOpen = false;
        return result;
    } catch (const ZVTException& failure) {
        d_runOpen = failure.getError() == Code::ioFailed;  // like an event, a failed socket call does not end the connection
        throw;
    }
}

// ---- Receiving ----

tls13FlightProcessor::Message tls13FlightProcessor::pop_front() {
    if (d_receiveQueue.empty())
        return nullptr;
    Message message = std::move(d_receiveQueue.front());
    d_receiveQueue.pop_front();
    return message;
}

void tls13FlightProcessor::push_front(Message message) {
    d_receiveQueue.push_front(std::move(message));
}

bool tls13FlightProcessor::isReceiveQueueFull() const {
    std::uint64_t bytes = 0;
    for (const Message& message : d_receiveQueue)
        bytes += message->hs_body.getValue().getLength();
    // A long message counts as the configured maximum, but at least as one full record. With a
    // maximum of 100000, the queue is full at 400000 bytes; accumulate asks before it adds, so
    // 399999 waiting bytes still admit one more message.
    const std::uint64_t longMessage =
        std::max<std::int64_t>(d_engine->connection->environment->records->maxSslMessageSize, tls13RecordProcessor::maxPlaintext);
    return d_receiveQueue.size() >= mostWaitingMessages || bytes >= mostLongMessages * longMessage;
}

void tls13FlightProcessor::accumulate(Message message) {
    if (isReceiveQueueFull())
        d_owner->getAlertProcessor()->encode(Alert::unexpectedMessage, Code::badMessage);
    // Added on arrival, and before the move empties the pointer. push_front does not add it again,
    // so a message that is put back is counted once.
    d_owner->getRecordProcessor()->transcript.add(*message);
    d_receiveQueue.push_back(std::move(message));
}

void tls13FlightProcessor::addFragment(ZVTASNCBuffer content) {
    const auto limit = static_cast<unsigned>(std::max(0, d_engine->connection->environment->records->maxSslMessageSize));
    // The limit applies when a message continues over records, and counts the whole new record:
    // with a limit of 20000, 16000 waiting bytes and 5000 new ones are refused. A negative setting
    // becomes 0, which refuses every continuation.
    if (isMessagePending() && d_pending.getLength() + content.getLength() > limit) {
        traceMessage("Length for reading message was greater than application limit", ZVTTraceMask::failure);
        d_owner->getAlertProcessor()->encode(Alert::decodeError, Code::badMessage);
    }
    d_pending.append(content);
}

tls13FlightProcessor::Message tls13FlightProcessor::takeMessage() {
    const unsigned char* const header = d_pending.getBoundsCheckedPointer(TLSV13Handshake::headerSize, true);
    if (header == nullptr)
        return nullptr;
    // The three bytes after the type are the length of the body, highest first: 0, 1, 2 mean 258
    // bytes, to which the header is added. If they have not all arrived, nothing is taken out, and
    // the next record is appended.
    const unsigned length = TLSV13Handshake::headerSize + (header[1] << 16 | header[2] << 8 | header[3]);
    if (length > d_pending.getLength())
        return nullptr;
    auto message = std::make_unique<TLSV13Handshake>();
    message->decode(d_pending);
    if (length == d_pending.getLength())
        d_pending = zvtsslData();  // an idle connection must not keep memory for a long flight
    else
        d_pending.crop(length);
    return message;
}

void tls13FlightProcessor::demandMessageBoundary() {
    if (isMessagePending() || !isReceiveQueueEmpty())
        d_owner->getAlertProcessor()->encode(Alert::unexpectedMessage, Code::badMessage);
}

// Returns after a record that ends with a complete message: a flight often spans several records, and the sequencer processes what is available.
bool tls13FlightProcessor::receive() {
    tls13AlertProcessor& alerts = *d_owner->getAlertProcessor();
    try {
        for (;;) {
            bool hasMessage = false;
            while (Message message = takeMessage()) {
                hasMessage = true;
                const bool isFinished = message->hs_msg_type.get() == HandshakeType::finished;
                accumulate(std::move(message));
                if (isFinished) {  // anything after it belongs to other keys or to another exchange
                    traceMessage("finished has been received");
                    setLastFlight();
                    return true;
                }
            }
            // If a record ends with one whole message and half of another, reading goes on. When
            // the socket then has no more, false is returned although a message waits in the
            // queue; both parts are kept for the next call.
            if (hasMessage && !isMessagePending())
                return true;
            const std::optional<tls13PlainRecord> next = d_owner->getRecordProcessor()->tryRead();
            if (!next)
                return false;
            const tls13PlainRecord& record = *next;
            if (record.type != ContentType::handshake || record.content.empty())
                d_owner->noteIdleRecord();
            if (record.type == ContentType::handshake)
                addFragment(record);
            else if (record.type == ContentType::alert)
                alerts.decode(ZVTASNCBuffer(record));
            else if (record.type == ContentType::changeCipherSpec)
                traceMessage("ignored SSLV3ContentType::change_cipher_spec message");
            else
                alerts.encode(Alert::unexpectedMessage, Code::badMessage);
        }
    } catch (const zvtsslDissectorException& malformed) {
        malformed.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        alerts.encode(Alert::decodeError, Code::badMessage);
    }
}

// ---- Sending ----

void tls13FlightProcessor::push_back(TLSV13Handshake message) {
    const int type = static_cast<int>(message.hs_msg_type.get());
    if (type == HandshakeType::clientHello || type == HandshakeType::serverHello)
        demandMessageBoundary();  // the peer must not have sent more than what this hello answers
    zvtsslData encoded;
    message.encode(encoded);
    if (!d_handshakeComplete)
        d_owner->save(encoded.getBuffer());
    d_owner->getRecordProcessor()->transcript.add(message);
    d_sendQueue.push_back(std::move(message));
    // Comes after the transcript and the queue have the message: queuedSend seals it and changes
    // keys, and in TLS 1.3 later secrets depend on it. Other messages wait, so that they can share
    // records.
    if (type == HandshakeType::serverHello || type == HandshakeType::finished)
        queuedSend();
}

// A ServerHello ends its record, and a Finished starts a new one, because the keys change around them.
void tls13FlightProcessor::fill() {
    if (!d_outgoing.empty())
        return;
    zvtsslData encoded;
    while (!d_sendQueue.empty()) {
        const int type = static_cast<int>(d_sendQueue.front().hs_msg_type.get());
        // A Finished behind other messages stays in the queue for the next call: Certificate,
        // CertificateVerify and Finished become two buffers.
        if (type == HandshakeType::finished && encoded.getLength() != 0)
            break;
        d_sendQueue.front().encode(encoded);
        d_sendQueue.pop_front();
        // A HelloRetryRequest has the type of a ServerHello and differs only in its content, so
        // the encoded bytes are examined.
        const bool isRetry = type == HandshakeType::serverHello && tls13Transcript::isHelloRetryRequest(encoded.getBuffer());
        d_lastType = isRetry ? 0 : type;
        if (type == HandshakeType::serverHello)
            break;
    }
    d_outgoing = encoded.takeBuffer();
}

ZVTFastBuffer tls13FlightProcessor::cutRecord() {
    // The fragment length must be above 0, or the loops of the callers would not end. With 16384,
    // 20000 bytes give one record of 16384 and one of 3616.
    const std::uint32_t most = d_owner->getRecordProcessor()->getMaxFragmentLength();
    if (d_outgoing.getLength() <= most)
        return std::exchange(d_outgoing, ZVTFastBuffer());
    ZVTFastBuffer content(ZVTASNCBuffer(d_outgoing).sub(0, most));
    d_outgoing.crop(most);
    return content;
}

void tls13FlightProcessor::queueChangeCipherSpec() {
    // Asked for each record of queuedSend, so getSendCCS decides whether one is still due.
    if (!d_owner->getSendCCS())
        return;
    traceMessage(d_engine->isServer ? "server sending fake CCS" : "client sending fake CCS");
    constexpr std::uint8_t body[] = {1};
    d_owner->getRecordProcessor()->queuedWrite(ContentType::changeCipherSpec, {body, sizeof body});
}

void tls13FlightProcessor::changeKeys() {
    tls13CryptoProcessor& crypto = *d_owner->d_cryptoProcessor;
    const bool isServer = d_engine->isServer;
    const int type = std::exchange(d_lastType, 0);
    if (type == HandshakeType::serverHello) {
        crypto.advanceReadKeys(isServer, tls13CryptoProcessor::handshake);
        crypto.advanceWriteKeys(isServer, tls13CryptoProcessor::handshake);
    } else if (type == HandshakeType::finished && crypto.getWriteKeyLevel() != tls13CryptoProcessor::application) {
        // Only the write keys change: a server must still read the client's Finished with the
        // handshake keys. A Finished sent after the handshake finds the application level in use
        // and does not come here.
        crypto.advanceWriteKeys(isServer, tls13CryptoProcessor::application);
        if (!isServer)
            crypto.keySchedule.makeMasterSecretsPhase2();
    }
}

void tls13FlightProcessor::queuedSend() {
    for (fill(); !d_outgoing.empty(); fill()) {
        if (!d_engine->isServer)
            queueChangeCipherSpec();
        d_owner->getRecordProcessor()->queuedWrite(ContentType::handshake, cutRecord());
        // A message longer than one record keeps its keys to the end: they change only when
        // nothing of it is left.
        if (d_outgoing.empty())
            changeKeys();
        if (d_engine->isServer)
            queueChangeCipherSpec();
    }
}

void tls13FlightProcessor::send() {
    tls13RecordProcessor& records = *d_owner->getRecordProcessor();
    if (d_engine->sentAlert) {  // nothing may follow an alert
        d_sendQueue.clear();
        d_outgoing.clear();
    }
    // Takes what push_back has not sealed, such as a ClientHello or tickets. Queued data is gone
    // from here, so when an event has interrupted the flush, the repeated call only flushes again.
    for (fill(); !d_outgoing.empty(); fill())
        records.queuedWrite(ContentType::handshake, cutRecord());
    d_lastType = 0;
    if (!d_handshakeComplete) {
        try {
            records.flush();
        } catch (const ZVTSSLException& failure) {
            // Only tickets have not been sent. The client may have finished its work, and closed the connection, so this is no failure.
            const bool isPeerProven = d_engine->isServer && d_owner->d_sequencer->isHandshakeOver();
            if (!isPeerProven || failure.getError() == Code::wrongState)
                throw;
        }
    } else if (d_engine->isServer) {  // after the handshake, a full socket must not stop the reading
        records.flushAnswers();
    } else {
        sendLateAnswer(*d_engine, records);
    }
}
