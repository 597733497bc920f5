#include "tls13/records/keyupdate.h"

#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/handle.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {
enum Request : unsigned { updateNotRequested = 0, updateRequested = 1 };

// True if the peer cannot have received the latest record yet.
bool isNewestWaiting(const OutputQueue& output) {
    return output.blockedFragments.size() > (output.writerInside ? 1U : 0U);
}
}  // namespace

void tls13KeyUpdateProcessor::encode() {
    TLSV13KeyUpdate message;
    message.request_update.set(d_engine->isClosedByPeer() ? updateNotRequested : updateRequested);  // the peer sends nothing after its close_notify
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
        d_owner->getAlertProcessor()->encode(Alert::illegalParameter, Code::badMessage);
    const std::shared_ptr<tls13RecordProcessor>& records = d_owner->getRecordProcessor();
    records->keyUpdate(false);
    if (request == updateNotRequested || d_engine->sentAlert)  // nothing may follow this side's close_notify
        return;
    // A KeyUpdate at the end of the queue also answers this request. So a peer that sends requests without reading cannot fill the memory.
    if (d_hasUpdated && records->getWriteSequenceNumber() == 0 && isNewestWaiting(d_engine->output))
        return;
    TLSV13KeyUpdate answer;
    answer.request_update.set(updateNotRequested);
    encode(answer);
    records->flushAnswers();
}
