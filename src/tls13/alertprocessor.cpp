/*
 * Turns alerts into exceptions, in both directions. encode notes the alert, queues its record and
 * leaves with alertQueued; decode notes it and leaves with alertEnded, which carries an error code
 * for the alert. An alert that may not be sent, or a received one other than close_notify that may
 * not arrive, gives notAllowed instead. Neither direction returns normally, so a caller has to
 * catch these codes to go on.
 */
#include "tls13/alertprocessor.h"

#include <algorithm>
#include <iomanip>
#include <iterator>

#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "tls13/protocolprocessor.h"
#include "tls13/recordprocessor.h"

namespace {

enum Signal : int { alertQueued = -2001, alertEnded = -2002 };
constexpr int socketClosed = -10022, notAllowed = -21;

struct Row {
    unsigned description;
    int code;
    const char* text;
};
constexpr Row rows[] = {
    {42, -10015, "Alert : SSL_Bad_Certificate"},
    {20, -10012, "Alert : SSL_Bad_Record_Mac"},
    {10, -10011, "Alert : SSL_Unexpected_Message"},
    {40, -10016, "Alert : SSL_Handshake_Failure"},
    {120, -10033, "Alert : SSL_No_Application_Protocol"},
    {109, -10034, "Alert : SSL_Missing_Extension"},
    {110, -10035, "Alert : SSL_Unsupported_Extension"},
    {47, -10036, "Alert : SSL_Illegal_Parameter"},
    {50, -10037, "Alert : SSL_Decode_Error"},
    {51, -10038, "Alert : SSL_Decrypt_Error"},
};

}  // namespace

int tls13AlertProcessor::alertToError(const SSLV3Alert& alert) const {
    const Row* const row = std::ranges::find(rows, alert.description.get(), &Row::description);
    const bool isKnown = row != std::end(rows);
    traceMessage(isKnown ? row->text : "Other Fatal Alert", ZVTTraceMask::failure);
    // Without this setting, the alerts that get here all give the code of a closed socket, -10022.
    // With it, description 40 gives -10016, and one that has no row, such as 80, gives -10032.
    if (!d_connection->connection->environment->alertSpecificError)
        return socketClosed;
    return isKnown ? row->code : -10032;
}

void tls13AlertProcessor::note(const SSLV3Alert& alert) {
    SecureSocHandle& connection = *d_connection->connection;
    connection.lastAlertLevel = alert.level.get();
    connection.lastAlertDescription = alert.description.get();
    traceMessage([&](std::ostream& out) {
        out << "Alert Level:Description (hex) " << std::hex << std::setw(2) << alert.level.get() << ":" << alert.description.get() << " : "
            << alert.getDescriptionString();
    });
}

void tls13AlertProcessor::decode(ZVTASNCBuffer fragment) {
    zvtsslData data(fragment);
    SSLV3Alert alert;
    alert.decode(data);
    decode(alert);
}

void tls13AlertProcessor::decode(const SSLV3Alert& alert) {
    d_connection->connection->alertReceived = true;
    note(alert);
    // Leaves by exception, so the lines below see just the other alerts.
    if (alert.description.get() == Alert::closeNotify)
        answerClose(alert);
    if (!isReceiveAllowed())
        throwError<ZVTSSLException>(notAllowed, "alert not allowed");
    d_closing = d_alertReceived = true;
    d_error = alertToError(alert);
    throwError<ZVTSSLException>(alertEnded, "alert", d_error);
}

void tls13AlertProcessor::answerClose(const SSLV3Alert& alert) {
    d_alertReceived = true;
    const char* text = "alert";
    // Once this side is closing, the peer's close_notify gets no answer.
    if (d_closing) {
        text = "peer close alert";
    } else {
        try {
            encode(alert);
        } catch (const ZVTSSLException& ended) {
            // encode throws even when it succeeds: alertQueued means that the answer waits in the
            // record processor and can be flushed now.
            if (ended.getError() == alertQueued)
                d_owner->getRecordProcessor()->tryFlush();  // a peer that is gone already does not wait for it
            else if (ended.getError() == notAllowed)
                text = "alert not ok 2 send";
            else
                throw;
        }
    }
    // Replaces what encode threw, so a close reports -10022 whether or not the answer could be
    // sent.
    d_error = socketClosed;
    throwError<ZVTSSLException>(alertEnded, text, d_error);
}

void tls13AlertProcessor::encode(const SSLV3Alert& alert) {
    if (!isSendAllowed())
        throwError<ZVTSSLException>(notAllowed, "alert not allowed");
    // Stays true once it is set, so a later alert of another kind does not reopen the connection
    // for answerClose.
    d_closing = d_closing || alert.description.get() == Alert::closeNotify;
    d_alertSent = true;
    d_connection->connection->alertSent = true;
    note(alert);
    d_owner->getRecordProcessor()->queuedWriteAlert(static_cast<std::uint8_t>(alert.level.get()), static_cast<std::uint8_t>(alert.description.get()));
    throwError<ZVTSSLException>(alertQueued, "alert", d_error);
}

void tls13AlertProcessor::encode(unsigned description, int errorCode) {
    const bool isWarning = description == Alert::closeNotify || description == Alert::userCanceled;
    // When sending is not allowed, the encode below throws notAllowed, and d_error keeps its
    // earlier value.
    if (isSendAllowed())
        d_error = errorCode;
    encode(SSLV3Alert(isWarning ? Alert::warning : Alert::fatal, description));
}
