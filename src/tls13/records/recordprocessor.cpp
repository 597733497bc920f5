/*
 * Moves TLS 1.3 records between the socket and the rest of the engine. Reading goes from tryRead
 * through readRecord, which gathers header and body, to open, which decrypts and passes over early
 * data. Writing seals a record into the output queue, and a separate flush sends it. Both
 * directions count records against the limits of their key and start a KeyUpdate when one is due.
 * The socket is not waited for, so the progress of a read is kept in the handle until the call is
 * repeated.
 */
#include "tls13/records/recordprocessor.h"

#include <limits>

#include "cms/base/trace.h"
#include "cms/base/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/renegotiation.h"
#include "record/codes.h"
#include "record/recordread.h"
#include "record/socketio.h"
#include "state/frame.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/keyupdate.h"

namespace {

[[noreturn]] void throwUnexpected(int code, const char* text) {
    reportUnexpected();
    throwError<ZVTSSLException>(code, text);
}

struct TransferTexts {
    const char *blocked, *failed;
};
constexpr TransferTexts readTexts{"incomplete read", "Read IO Error"}, writeTexts{"incomplete write", "Write IO Error"};

// Unless the socket is closed or broken, the call can be repeated.
bool hasMoved(int result, const TransferTexts& texts) {
    if (result > 0)
        return true;
    // A result of 0 means that the peer has closed the socket. Negative results other than
    // ioFailed count as blocked and give false.
    if (result == 0)
        throwError<ZVTSSLException>(Code::peerClosed);
    if (result == Code::Engine::ioFailed)
        throwError<ZVTSSLException>(Code::ioFailed, texts.failed, result);
    traceMessage(texts.blocked);
    return false;
}

// For a protected record, traces only the header.
void traceSealed(ZVTASNCBuffer record) {
    traceMessage(
        [&](std::ostream& out) {
            // Protected records carry the outer type applicationData, so a plain alert or
            // handshake record is shown in full.
            const ZVTASNCBuffer shown = record[0] == ContentType::applicationData ? record.sub(0, sizeof(SSLHandle::recordHeader)) : record;
            out << "TLSRecord::Write() " << shown.getLength() << " bytes:  " << ZVTUtility::hexdump(shown);
        },
        ZVTTraceMask::dump);
}

}  // namespace

tls13RecordProcessor::tls13RecordProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine) : transcript(owner), d_engine(engine), d_owner(owner) {
    engine->maxRecordPlaintext = maxPlaintext;
}

// ---- Reading ----

bool tls13RecordProcessor::readBytes(std::uint8_t* bytes, std::uint32_t length) {
    return hasMoved(S_Read(*d_engine, bytes, static_cast<int>(length), Waiting::never), readTexts);
}

// The most bytes that the body of the next record may have.
std::uint32_t tls13RecordProcessor::getReadLimit() const {
    const tls13CryptoProcessor& crypto = *d_owner->d_cryptoProcessor;
    // Content, type byte and padding together may have maxPlaintext + 1 bytes. With a tag of 16
    // bytes, the limit is maxPlaintext + 17.
    return crypto.getReadKeyLevel() == tls13CryptoProcessor::clear ? maxPlaintext : maxPlaintext + 1 + crypto.cipherSuite.tagLength;
}

std::optional<tls13PlainRecord> tls13RecordProcessor::readRecord() {
    SSLHandle& shp = *d_engine;
    std::array<std::uint8_t, 5>& header = shp.recordHeader;
    // The header is already here if an earlier call blocked on the body. Reading it again would
    // take body bytes for a header.
    if (!shp.recordHeaderPresent) {
        if (!readBytes(header.data(), static_cast<std::uint32_t>(header.size())))
            return std::nullopt;
        if (!TLSV13ContentType(header[0]).isValid()) {
            traceMessage(
                [&](std::ostream& out) {
                    out << "No header of a record: " << ZVTUtility::hexdump({header.data(), sizeof header});
                },
                ZVTTraceMask::failure);
            throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "Record Type is not valid");
        }
        shp.recordHeaderPresent = true;
    }
    // The length is big-endian: the bytes 1 and 4 give 260. It is checked before GetReadBuf, so
    // the peer cannot demand a larger buffer than the limit.
    const std::uint32_t length = header[3] << 8 | header[4];
    if (length > getReadLimit())
        d_owner->getAlertProcessor()->encode(Alert::recordOverflow, Code::badMessage);
    GetReadBuf(shp, length);
    // An empty body is not read, because hasMoved would take a result of 0 for a closed socket.
    if (length != 0 && !readBytes(shp.recordData, length))
        return std::nullopt;
    shp.recordHeaderPresent = false;
    // The content points into the handle's read buffer and is not a copy.
    return tls13PlainRecord{header[0], {shp.recordData, length}};
}

// Early data can be recognised only by its type. After a HelloRetryRequest, there is no key yet to try on it.
bool tls13RecordProcessor::passOver(const tls13PlainRecord& record) {
    // The header counts too: with 1000 bytes left, a body of 300 bytes uses 305 and leaves 695. A
    // record above the remainder is not passed over.
    const std::size_t size = d_engine->recordHeader.size() + record.content.size();
    if (record.type != ContentType::applicationData || size > d_earlyDataLeft)
        return false;
    traceMessage("early data are passed over");
    d_earlyDataLeft -= size;
    return true;
}

bool tls13RecordProcessor::open(tls13PlainRecord& record, std::span<std::uint8_t> room) {
    tls13CryptoProcessor& crypto = *d_owner->d_cryptoProcessor;
    // The writer is responsible for how much a key may protect. Here, only the sequence number must not repeat.
    if (d_readSequence == std::numeric_limits<std::uint64_t>::max())
        throwError<ZVTSSLException>(Code::sequenceExhausted, "Sequence number exhaustion.");
    // The flag limits this to one request for each read key; renewKey clears it when the key
    // changes.
    const bool isUpdateDue = !d_readKeyUpdateDue && crypto.cipherSuite.isReadUpdateLimit(d_readSequence);
    if (crypto.getReadKeyLevel() == tls13CryptoProcessor::clear && passOver(record))
        return false;
    if (!crypto.decrypt(record, d_readSequence, room)) {
        // A record that does not open may be early data under a key that this side does not use.
        // Once the allowance is spent, it counts as forged.
        if (passOver(record))
            return false;
        refuseForgery();
    }
    // The first record that opens ends the early data, apart from a ChangeCipherSpec, which may
    // arrive in between.
    if (record.type != ContentType::changeCipherSpec)
        d_earlyDataLeft = 0;
    if (isUpdateDue && !d_engine->sentAlert) {
        d_readKeyUpdateDue = true;
        d_owner->d_keyUpdateProcessor->encode();  // the peer's answer will change its key
        flushAnswers();
    }
    return true;
}

void tls13RecordProcessor::refuseForgery() {
    traceMessage("record does not open", ZVTTraceMask::failure);
    try {
        // The exception is swallowed so that the alert can still be flushed and the record error
        // below is the one that the caller sees.
        d_owner->getAlertProcessor()->encode(Alert::badRecordMac, Code::Engine::badMac);
    } catch (const ZVTSSLException&) {  // every alert ends this way
    }
    tryFlush();
    throwRecord(Code::Engine::badMac, "record does not open", Alert::badRecordMac);
}

std::optional<tls13PlainRecord> tls13RecordProcessor::tryRead(std::span<std::uint8_t> room) {
    if (d_engine->isOver())
        throwUnexpected(Code::wrongState, "receiving not allowed after alert");
    if (d_engine->output.writeBlocked())
        flushAnswers();  // an application that only reads must not keep the peer waiting for queued answers
    // Repeats only after early data was passed over. Each such record lowers d_earlyDataLeft by at
    // least the five header bytes, so the loop is bounded.
    for (;;) {
        std::optional<tls13PlainRecord> record = readRecord();
        if (!record || open(*record, room))
            return record;
    }
}

// ---- Writing ----

bool tls13RecordProcessor::seal(std::uint8_t type, ZVTASNCBuffer content) {
    // Alerts are exempt because the alert processor sets sentAlert before it queues its record.
    if (d_engine->sentAlert && type != ContentType::alert)
        throwUnexpected(Code::wrongState, "sending not allowed after alert");
    tls13CryptoProcessor& crypto = *d_owner->d_cryptoProcessor;
    if (type == ContentType::applicationData && crypto.getWriteKeyLevel() != tls13CryptoProcessor::application)
        throwUnexpected(Code::wrongState, "no application keys");
    const bool isUpdateDue = !d_writeKeyUpdateDue && crypto.cipherSuite.isWriteUpdateLimit(d_writeSequence);
    // This hard limit is checked before the record is encrypted, so a refused write leaves the
    // queue as it was.
    if (crypto.cipherSuite.isExhausted(d_writeSequence))
        throwError<ZVTSSLException>(Code::bytesExhausted, "Cipher exhaustion");
    ZVTFastBuffer record = d_engine->output.takeSpare();
    crypto.encrypt(type, content, d_writeSequence, record);
    if (type != ContentType::applicationData)
        traceSealed(record);
    d_engine->output.append(std::move(record));
    d_writeKeyUpdateDue |= isUpdateDue;
    // True asks the caller to send a KeyUpdate. Only queuedWrite acts on it: a KeyUpdate renews
    // the key anyway, and nothing may follow an alert.
    return isUpdateDue;
}

void tls13RecordProcessor::queuedWrite(std::uint8_t type, ZVTASNCBuffer content) {
    // The record that reaches the limit still goes out under the old key. The update is sealed by
    // queuedWriteKeyUpdate, which does not come back here.
    if (seal(type, content))
        d_owner->d_keyUpdateProcessor->encode();
}

void tls13RecordProcessor::queuedWriteKeyUpdate(ZVTASNCBuffer message) {
    if (message.empty() || message[0] != HandshakeType::keyUpdate)
        throwUnexpected(Code::internal, "");
    callCipherReset(*d_engine);  // before the message, because data that the callback writes still uses the old key
    // The peer needs the old key to read this message, so the write key changes only after it has
    // been sealed.
    seal(ContentType::handshake, message);
    renewKey(true);
}

void tls13RecordProcessor::queuedWriteAlert(std::uint8_t level, std::uint8_t description) {
    const std::uint8_t alert[] = {level, description};
    seal(ContentType::alert, {alert, sizeof alert});
}

void tls13RecordProcessor::flush() {
    OutputQueue& output = d_engine->output;
    // An empty queue needs no socket call. Otherwise a blocked socket leaves the rest queued, and
    // the event tells the caller to flush again.
    if (output.writeBlocked() && !hasMoved(drainQueue(output, *d_engine->connection, Waiting::never), writeTexts))
        throw ZVTSSLIOWantWriteEventException();
}

bool tls13RecordProcessor::tryFlush() {
    try {
        flush();
        return true;
    } catch (const ZVTSSLIOWantWriteEventException&) {
    } catch (const ZVTSSLException& failure) {
        // A blocked or broken socket only gives false here, but wrongState is passed on to the
        // caller.
        if (failure.getError() == Code::wrongState)
            throw;
    }
    return false;
}

void tls13RecordProcessor::flushAnswers() {
    // The result is ignored: whatever cannot be sent now stays queued, and tryRead tries again on
    // its next call.
    if (isReadyToWrite(*d_engine->connection))
        tryFlush();
}

// ---- Keys ----

void tls13RecordProcessor::keyUpdate(bool write) {
    // As in queuedWriteKeyUpdate, the callback runs while the old key is still in place.
    callCipherReset(*d_engine);
    renewKey(write);
}

void tls13RecordProcessor::renewKey(bool write) {
    (write ? d_writeKeyUpdateDue : d_readKeyUpdateDue) = false;
    // Only the chosen direction gets a new key. Its due flag has just been cleared, so the new key
    // can ask for an update in its turn.
    d_owner->d_cryptoProcessor->keyUpdate(write);
}
