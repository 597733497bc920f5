/*
 * Turns alerts into exceptions: a received alert passes through the two decode methods, a refusal
 * by this side through the two encode methods. Apart from a received alert for which
 * noteReceivedAlert returns false, every path ends in a throw. d_error keeps the code that the
 * application gets, and sentAlert and hasFailed of the engine prevent a second alert.
 */
#include "tls13/records/alertprocessor.h"

#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/alerts.h"
#include "state/connection.h"
#include "state/handle.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

AlertRecord getRecord(const SSLV3Alert& alert) {
    return {alert.level.get(), alert.description.get()};
}

}  // namespace

bool tls13AlertProcessor::isSendAllowed() const {
    return !d_engine->sentAlert && !d_engine->hasFailed;
}

void tls13AlertProcessor::decode(ZVTASNCBuffer fragment) {
    if (fragment.empty())
        encode(Alert::unexpectedMessage, Code::badMessage);
    zvtsslData data(fragment);
    SSLV3Alert alert;
    alert.decode(data);
    decode(alert);
}

void tls13AlertProcessor::decode(const SSLV3Alert& alert) {
    const AlertRecord received = getRecord(alert);
    // Must be taken before noteReceivedAlert, which records the alert and can thereby change what
    // isOver() returns.
    const bool isAllowed = !d_engine->isOver();
    traceAlert(received);
    if (!d_engine->noteReceivedAlert(received))
        return;
    if (received.isClosing()) {  // this side may still owe its closing alert, which must not go to another socket
        d_engine->knownSocket = SocketUse::ofThisProcess(d_engine->connection->fd);
        d_error = Code::Engine::peerClosed;
    } else if (isAllowed) {
        d_error = getAlertCode(*d_engine, received, true);
    } else {
        throwError<ZVTSSLException>(Code::wrongState, "alert not allowed");
    }
    throwError<ZVTSSLException>(Code::alertEnded, "alert", d_error);
}

void tls13AlertProcessor::encode(const SSLV3Alert& alert) {
    if (!isSendAllowed())
        throwError<ZVTSSLException>(Code::wrongState, "alert not allowed");
    const AlertRecord sent = getRecord(alert);
    // From here on, seal() refuses every record type except alert, so nothing can be queued behind
    // this one.
    d_engine->noteSentAlert(sent);
    traceAlert(sent);
    d_owner->getRecordProcessor()->queuedWriteAlert(static_cast<std::uint8_t>(sent.level), static_cast<std::uint8_t>(sent.description));
    throwError<ZVTSSLException>(Code::alertQueued, "alert", d_error);
}

void tls13AlertProcessor::encode(unsigned description, int errorCode) {
    const bool isWarning = description == Alert::closeNotify || description == Alert::userCanceled;
    if (d_engine->closedForSending && !d_engine->isOver()) {  // no alert may follow the close_notify, but the application learns the reason
        d_engine->hasFailed = true;
        d_error = errorCode;
        throwError<ZVTSSLException>(Code::alertEnded, "alert", d_error);
    }
    // If no alert may be sent, the call below throws wrongState, and the earlier reason in d_error
    // must survive that.
    if (isSendAllowed())
        d_error = errorCode;
    encode(SSLV3Alert(isWarning ? Alert::warning : Alert::fatal, description));
}
