#include "tls13/records/alertprocessor.h"

#include <algorithm>
#include <iomanip>
#include <iterator>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

struct Row {
    unsigned description;
    int code;
    const char* text;
};
constexpr Row rows[] = {
    {Alert::badCertificate, Code::Engine::certificateRefused, "Alert : SSL_Bad_Certificate"},
    {Alert::badRecordMac, Code::Engine::badMac, "Alert : SSL_Bad_Record_Mac"},
    {Alert::unexpectedMessage, Code::Engine::badMessage, "Alert : SSL_Unexpected_Message"},
    {Alert::handshakeFailure, Code::Engine::badPeer, "Alert : SSL_Handshake_Failure"},
    {Alert::noApplicationProtocol, Code::noApplicationProtocol, "Alert : SSL_No_Application_Protocol"},
    {Alert::missingExtension, Code::missingExtension, "Alert : SSL_Missing_Extension"},
    {Alert::unsupportedExtension, Code::unsupportedExtension, "Alert : SSL_Unsupported_Extension"},
    {Alert::illegalParameter, Code::illegalParameter, "Alert : SSL_Illegal_Parameter"},
    {Alert::decodeError, Code::decodeError, "Alert : SSL_Decode_Error"},
    {Alert::decryptError, Code::decryptError, "Alert : SSL_Decrypt_Error"},
};

}  // namespace

int tls13AlertProcessor::alertToError(const SSLV3Alert& alert) const {
    const Row* const row = std::ranges::find(rows, alert.description.get(), &Row::description);
    const bool isKnown = row != std::end(rows);
    traceMessage(isKnown ? row->text : "Other Fatal Alert", ZVTTraceMask::failure);
    if (!d_connection->connection->environment->alertSpecificError)
        return Code::Engine::peerClosed;
    return isKnown ? row->code : Code::otherFatalAlert;
}

void tls13AlertProcessor::trace(const SSLV3Alert& alert) {
    traceMessage([&](std::ostream& out) {
        out << "Alert Level:Description (hex) " << std::hex << std::setw(2) << alert.level.get() << ":" << alert.description.get() << " : "
            << alert.getDescriptionString();
    });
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
    const bool isWarning = alert.description.get() == Alert::userCanceled;  // whatever the level says, all others end the connection
    d_connection->noteReceivedAlert(alert.level.get(), alert.description.get(), isWarning);
    trace(alert);
    if (isWarning)
        return;
    if (alert.description.get() == Alert::closeNotify)
        answerClose(alert);
    if (!isReceiveAllowed())
        throwError<ZVTSSLException>(Code::wrongState, "alert not allowed");
    d_closing = d_alertReceived = true;
    d_error = alertToError(alert);
    throwError<ZVTSSLException>(Code::alertEnded, "alert", d_error);
}

void tls13AlertProcessor::answerClose(const SSLV3Alert& alert) {
    d_alertReceived = true;
    const char* text = "alert";
    if (d_closing) {
        text = "peer close alert";
    } else {
        try {
            encode(alert);
        } catch (const ZVTSSLException& ended) {
            if (ended.getError() == Code::alertQueued)
                d_owner->getRecordProcessor()->tryFlush();  // a peer that is gone already does not wait for it
            else if (ended.getError() == Code::wrongState)
                text = "alert not ok 2 send";
            else
                throw;
        }
    }
    d_error = Code::Engine::peerClosed;
    throwError<ZVTSSLException>(Code::alertEnded, text, d_error);
}

void tls13AlertProcessor::encode(const SSLV3Alert& alert) {
    if (!isSendAllowed())
        throwError<ZVTSSLException>(Code::wrongState, "alert not allowed");
    d_closing = d_closing || alert.description.get() == Alert::closeNotify;
    d_refused = !d_closing;
    d_alertSent = true;
    d_connection->noteSentAlert(alert.level.get(), alert.description.get());
    trace(alert);
    d_owner->getRecordProcessor()->queuedWriteAlert(static_cast<std::uint8_t>(alert.level.get()), static_cast<std::uint8_t>(alert.description.get()));
    throwError<ZVTSSLException>(Code::alertQueued, "alert", d_error);
}

void tls13AlertProcessor::encode(unsigned description, int errorCode) {
    const bool isWarning = description == Alert::closeNotify || description == Alert::userCanceled;
    if (d_alertSent && !d_refused && !d_alertReceived) {  // no alert may follow the close_notify, but the application hears the reason
        d_refused = true;
        d_error = errorCode;
        throwError<ZVTSSLException>(Code::alertEnded, "alert", d_error);
    }
    if (isSendAllowed())
        d_error = errorCode;
    encode(SSLV3Alert(isWarning ? Alert::warning : Alert::fatal, description));
}
