#include "engine/alerts.h"

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/tls/records.h"
#include "engine/messageorder.h"
#include "engine/protocol.h"
#include "record/recordwrite.h"
#include "record/sending.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/states.h"

namespace {

// How a fatal alert is reported to an application that has asked for specific codes.
struct AlertCode {
    std::uint32_t description;
    const char* text;
    int code;
    bool isOfTLS13 = false;  // in older versions, the application only learns that there was an alert
};
constexpr AlertCode alertCodes[] = {
    {Alert::unexpectedMessage, "Alert : SSL_Unexpected_Message", Code::Engine::badMessage},
    {Alert::badRecordMac, "Alert : SSL_Bad_Record_Mac", Code::Engine::badMac},
    {Alert::handshakeFailure, "Alert : SSL_Handshake_Failure", Code::Engine::badPeer},
    {Alert::badCertificate, "Alert : SSL_Bad_Certificate", Code::Engine::certificateRefused},
    {Alert::noApplicationProtocol, "Alert : SSL_No_Application_Protocol", Code::noApplicationProtocol},
    {Alert::missingExtension, "Alert : SSL_Missing_Extension", Code::missingExtension, true},
    {Alert::unsupportedExtension, "Alert : SSL_Unsupported_Extension", Code::unsupportedExtension, true},
    {Alert::illegalParameter, "Alert : SSL_Illegal_Parameter", Code::illegalParameter, true},
    {Alert::decodeError, "Alert : SSL_Decode_Error", Code::decodeError, true},
    {Alert::decryptError, "Alert : SSL_Decrypt_Error", Code::decryptError, true},
};
constexpr AlertCode otherAlert = {0, "Other Fatal Alert", Code::otherFatalAlert};

const AlertCode& findAlertCode(std::uint32_t description, bool isTLS13) {
    for (const AlertCode& row : alertCodes) {
        if (row.description == description && (isTLS13 || !row.isOfTLS13))
            return row;
    }
    return otherAlert;
}

// Answers the peer's closing alert with our own, behind all data that earlier writes have handed over. In the middle of a write, the end of that
// write sends the alert instead. If a renegotiation that cannot end any more holds data back, no alert is sent: the peer must not believe that it has
// received everything.
void answerClosingAlert(HandshakeEngine& protocol) {
    SSLHandle& shp = *protocol.shp;
    if (shp.closedForSending || isInsideWrite(shp))
        return;
    try {
        if (shp.state == state_Connect)
            sealKeptData(shp);
        if (shp.state < state_Connect || shp.pendingData.empty())
            protocol.SendAlert(Alert::warning, Alert::closeNotify);
    } catch (const ZVTSSLIOEventException&) {
        traceMessage("close_notify waits in the queue");
    }
}

}  // namespace

void traceAlert(AlertRecord alert) {
    traceMessage([&](std::ostream& out) {
        out << "Alert Level:Description (hex) " << std::hex;
        out.width(2);
        out << alert.level << ":" << alert.description << " : " << SSLV3Alert::AlertDescription::getTypeString(alert.description);
    });
}

int getAlertCode(const SSLHandle& shp, AlertRecord alert, bool isTLS13) {
    const AlertCode& meaning = findAlertCode(alert.description, isTLS13);
    traceMessage(meaning.text, ZVTTraceMask::failure);
    return shp.connection->environment->alertSpecificError ? meaning.code : Code::Engine::peerClosed;
}

void failWithAlert(SSLProtocol& protocol, Alert::Description description, int code, const ZVTString& text, const char* file, int line) {
    protocol.SendAlert(Alert::fatal, description);
    throw ZVTSSLException(file, line, code, text);
}

int HandshakeEngine::SendAlert(std::uint8_t alertLevel, std::uint8_t description) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::SendAlert");
    traceAlert({alertLevel, description});
    shp->noteSentAlert({alertLevel, description});
    const std::uint8_t body[] = {alertLevel, description};
    if (alertLevel != Alert::fatal)
        return SSL_Write(body, sizeof body, ContentType::alert);
    // The connection ends for another reason, which the caller reports. A socket that does not take the alert must not hide that reason.
    try {
        return SSL_Write(body, sizeof body, ContentType::alert);
    } catch (const ZVTSSLIOEventException&) {
        return -1;
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return -1;
    }
}

int HandshakeEngine::ProcessAlertMsg() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "SSLV3Protocol::ProcessAlertMsg");
    traceMessage("Received alert.");
    if (const int result = ReadMsg(); result < 0)
        return result;

    SSLV3Alert alert;
    try {
        shp->decodeCurrentRecord(alert);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, "bad decode");
    }
    shp->recordLength = 0;
    const AlertRecord received{alert.level.get(), alert.description.get()};
    traceAlert(received);
    const bool isEnd = shp->noteReceivedAlert(received);

    if (received.isClosing()) {
        answerClosingAlert(*this);
        return Code::Engine::peerClosed;
    }
    if (!isEnd) {
        traceMessage("Alert_Warning message received", ZVTTraceMask::failure);
        if (received.description == Alert::noRenegotiation && MessageOrder::isServerHelloDue(*shp))  // no hello will come
            failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badPeer, "Renegotiation refused by the server.");
        // An SSLv3 client without a certificate says so with an alert. It counts only while the server waits for the answer to its request. Otherwise
        // it would excuse a client that has shown a certificate from proving that it holds the key.
        const bool awaited = shp->version == ProtocolVersion{3, 0} && MessageOrder::isClientCertificateDue(*shp);
        if (received.description == Alert::noCertificate && awaited) {
            shp->lastReceivedType = HandshakeType::certificate;
            shp->certificateOwed = false;
            shp->clientCertificateReceived = false;
        }
        return 0;
    }
    if (received.level == Alert::fatal)
        traceMessage("Received Alertlevel_Fatal.", ZVTTraceMask::failure);
    return getAlertCode(*shp, received, false);
}

int HandshakeEngine::RcvCertificateStatus() {
    failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, "RcvCertificateStatus message illegal");
}

int HandshakeEngine::RcvNewSessionTicket() {
    failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, "RcvNewSessionTicket message illegal");
}

int HandshakeEngine::SendNewSessionTicket() {
    return 0;
}
