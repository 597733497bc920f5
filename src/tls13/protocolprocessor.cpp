/*
 * Owns the parts of a TLS 1.3 connection and steers them through handshake, data, key changes and
 * closing. handshake runs the flight processor until it is complete and then releases what only
 * the handshake needed; sending data, updating keys and closing are refused before that. Outgoing
 * content is queued in the record processor and then flushed, so a blocked call leaves a rest that
 * a later call sends. fallback leaves this path: it saves the messages read so far for an older
 * engine and throws.
 */
#include "tls13/protocolprocessor.h"

#include <algorithm>

#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/idle.h"
#include "record/sending.h"
#include "state/connection.h"
#include "tls13/flightprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/keyupdate.h"
#include "tls13/records/recordprocessor.h"
#include "tls13/sequencer.h"

namespace {

constexpr std::uint32_t firstSuite = 0x1301;  // until the hellos have chosen one
constexpr std::int32_t defaultRsaKeySize = 2048;

}  // namespace

tls13ProtocolProcessor::tls13ProtocolProcessor(SSLHandle* engine) : d_keyExchange(engine), d_engine(engine) {
    d_sequencer = std::make_shared<tls13SequencerProcessor>(engine);
    d_alertProcessor = std::make_shared<tls13AlertProcessor>(this, engine);
    d_recordProcessor = std::make_shared<tls13RecordProcessor>(this, engine);
    // The suite is provisional, so that a crypto processor exists before the hellos have agreed on
    // one.
    createCryptoProcessor(firstSuite);
    d_keyUpdateProcessor = std::make_shared<tls13KeyUpdateProcessor>(this, engine);
    d_flightProcessor = std::make_shared<tls13FlightProcessor>(this, engine);
    d_hellos = std::make_unique<tls13Hellos>(this, engine);

    // This is a reference, so the changes below apply to the connection's own settings. A key size
    // set by the application is kept.
    SecureSocSettings& settings = engine->connection->settings;
    settings.cipherSuite.pruneOffWeakCipherSpecs();
    if (!settings.minRsaKeySizeSet)
        settings.minRsaKeySize = defaultRsaKeySize;
}

tls13ProtocolProcessor::~tls13ProtocolProcessor() = default;

tls13Hellos& tls13ProtocolProcessor::getHellos() {
    if (!d_hellos)
        throwError<ZVTSSLException>(Code::wrongState, "the handshake is over");
    return *d_hellos;
}

void tls13ProtocolProcessor::createCryptoProcessor(std::uint32_t suite) {
    // The whole object is replaced. Code that still holds the earlier pointer goes on with the
    // earlier suite.
    d_cryptoProcessor = std::make_shared<tls13CryptoProcessor>(this, d_engine, suite);
}

void tls13ProtocolProcessor::save(ZVTASNCBuffer message) {
    d_engine->handshakeBuffer.append(message);
}

bool tls13ProtocolProcessor::getSendCCS() {
    // The first exchange uses up the request, the second notes the sending. A first request gives
    // true and a second one false; without a request the note stays unchanged.
    return std::exchange(d_sendCCS, false) && !std::exchange(d_hasSentCCS, true);
}

void tls13ProtocolProcessor::noteIdleRecord() {
    if (!d_idleRun.growsTooLong())
        return;
    // A call that waits for data may receive nothing but new keys for days, so it has no limit.
    if (d_flightProcessor->isHandshakeComplete() && isBlocking(*d_engine->connection)) {
        // Ending the run starts the count afresh, so the connection can go on waiting.
        d_idleRun.end();
        return;
    }
    traceMessage("Too many records without progress", ZVTTraceMask::failure);
    d_alertProcessor->encode(Alert::unexpectedMessage, Code::badMessage);
}

void tls13ProtocolProcessor::demandHandshakeComplete(const char* refusal) const {
    if (!d_flightProcessor->isHandshakeComplete())
        throwError<ZVTSSLException>(Code::wrongState, refusal);
}

// Keeps the transcript, because later authentication signs it, and the application can ask for it.
void tls13ProtocolProcessor::releaseHandshakeMemory() {
    // The call below needs its leading colons, because the member of the same name hides the free
    // function.
    d_engine->handshakeBuffer = {};  // no older engine can need it any more
    ::releaseHandshakeMemory(*d_engine);
    // From here on, getHellos throws.
    d_hellos.reset();
    d_keyExchange.forgetKeyPair();
    d_cryptoProcessor->keySchedule.forgetHandshakeSecrets();
    discard(d_peerSignatureSchemes, d_peerCertSignatureSchemes);
}

int tls13ProtocolProcessor::handshake() {
    if (!d_engine->sentAlert && !d_flightProcessor->isHandshakeComplete()) {
        // Each call starts with a new count, so the limit applies to the idle records within one
        // call.
        d_idleRun.end();
        const int result = d_flightProcessor->execute();
        // execute can also return with the handshake unfinished, and its secrets are then still
        // needed.
        if (d_flightProcessor->isHandshakeComplete())
            releaseHandshakeMemory();
        return result;
    }
    d_recordProcessor->flush();  // data left by a blocked call: an alert, or new keys
    return d_alertProcessor->getError();
}

// ---- Sending application data ----

int tls13ProtocolProcessor::send(const std::uint8_t* data, int length) {
    demandHandshakeComplete("send not allowed during handshake");
    // An empty write adds no record, but still sends what an earlier call left over.
    if (length == 0)
        return finishWrite(*d_engine, Waiting::never);
    return writeData(*d_engine, {data, static_cast<unsigned>(length)}, Waiting::never, [this](ZVTASNCBuffer rest, bool) {
        // Each call of the lambda queues one fragment and returns its size. With a limit of 16384,
        // 40000 bytes become 16384, 16384 and 7232.
        const std::uint32_t count = std::min(rest.getLength(), d_recordProcessor->getMaxFragmentLength());
        d_recordProcessor->queuedWrite(ContentType::applicationData, rest.sub(0, count));
        return count;
    });
}

// ---- The rest ----

void tls13ProtocolProcessor::close() {
    demandHandshakeComplete("close not allowed during handshake");
    try {
        if (!d_engine->sentAlert)  // otherwise an earlier call has queued it, and this one sends the rest
            d_alertProcessor->encode(SSLV3Alert(Alert::warning, Alert::closeNotify));
    } catch (const ZVTSSLException& ended) {
        // encode reports a queued alert by throwing alertQueued, which means success here. Any
        // other error goes on to the caller.
        if (ended.getError() != Code::alertQueued)
            throw;
    }
    d_recordProcessor->flush();
}

void tls13ProtocolProcessor::keyUpdate() {
    demandHandshakeComplete("keyUpdate not allowed during handshake");
    d_keyUpdateProcessor->encode();
    d_recordProcessor->flush();
}

// Sends a single message after the handshake, in records of its own.
void tls13ProtocolProcessor::sendMessage(TLSV13Handshake& message) {
    zvtsslData encoded;
    message.encode(encoded);
    // The transcript gets the message once and whole, however many records the loop below needs.
    d_recordProcessor->transcript.add(message);
    const ZVTASNCBuffer content = encoded.getBuffer();
    for (unsigned done = 0; done < content.getLength();) {
        const unsigned count = std::min(content.getLength() - done, d_recordProcessor->getMaxFragmentLength());
        d_recordProcessor->queuedWrite(ContentType::handshake, content.sub(done, count));
        done += count;
    }
    d_recordProcessor->flush();
}

void tls13ProtocolProcessor::fallback(TLSV13Handshake& hello) {
    SSLHandle& engine = *d_engine;
    // The hello goes first and the messages still queued follow in their order, so the older
    // engine reads them as the peer sent them.
    engine.setCurrentRecordFromHandshake(hello);
    while (const tls13FlightProcessor::Message message = d_flightProcessor->pop_front())
        engine.setCurrentRecordFromHandshake(*message);
    // The pair 3, 3 is the version number of TLS 1.2. The negotiated version is cleared, as the
    // older engine has yet to settle it.
    engine.helloVersion = {3, 3};
    engine.version = {};
    engine.tls13FallbackPending = engine.fellBackFromTLS13 = true;
    // The state above must be complete before this throw. It reaches TLSV13Protocol::Handshake as
    // a code and starts the change of version there.
    throwError<ZVTSSLException>(Code::fallbackSignal, "tls13 fallback");
}
