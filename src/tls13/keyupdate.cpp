#include "tls13/keyupdate.h"

#include "codec/numbers.h"
#include "state/handle.h"
#include "tls13/alertprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/recordprocessor.h"

namespace {
enum Request : unsigned { updateNotRequested = 0, updateRequested = 1 };
}  // namespace

void tls13KeyUpdateProcessor::encode() {
    TLSV13KeyUpdate message;
    message.request_update.set(updateRequested);
    encode(message);
}

void tls13KeyUpdateProcessor::encode(TLSV13KeyUpdate& message) {
    zvtsslData body, encoded;
    message.encode(body);
    TLSV13Handshake handshake(HandshakeType::keyUpdate, body.takeBuffer());
    handshake.encode(encoded);
    const std::shared_ptr<tls13RecordProcessor>& records = d_owner->getRecordProcessor();
    records->transcript.add(handshake);
    records->queuedWriteKeyUpdate(encoded.getBuffer());
    d_hasUpdated = true;
}

void tls13KeyUpdateProcessor::decode(const TLSV13KeyUpdate& message) {
    const unsigned request = message.request_update.get();
    if (request != updateNotRequested && request != updateRequested)
        d_owner->getAlertProcessor()->encode(Alert::illegalParameter, -11);
    const std::shared_ptr<tls13RecordProcessor>& records = d_owner->getRecordProcessor();
    records->keyUpdate(false);
    if (request == updateNotRequested || records->isAlertSent())  // nothing may follow this side's close_notify
        return;
    // The last record that waits for the socket is a KeyUpdate: it answers this request too. A peer that only asks cannot fill the memory.
    if (d_hasUpdated && records->getWriteSequenceNumber() == 0 && d_connection->output.writeBlocked())
        return;
    TLSV13KeyUpdate answer;
    answer.request_update.set(updateNotRequested);
    encode(answer);
    records->tryFlush();
}
