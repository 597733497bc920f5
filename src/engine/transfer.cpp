// What an application's read, write and close come down to, up to TLS 1.2.

#include <algorithm>

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/alerts.h"
#include "engine/protocol.h"
#include "record/codes.h"
#include "record/idlerun.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/states.h"

namespace {

bool isKnownContent(std::uint8_t type) {
    return type >= 20 && type <= 23;
}

// Bytes that are no record of these versions: a hello in SSLv2 format, or nonsense.
int takeForeignBytes(SSLV3Protocol& protocol, std::uint8_t* buffer, int length) {
    const SSLHandle& shp = *protocol.shp;
    const SecureSocSettings& settings = shp.connection->settings;
    const bool sslv2Enabled = (settings.protocolMask & ProtocolMask::SSLV2) != 0;
    const bool undecided = shp.version.major == 0 || shp.version.major == 2;
    const bool expected =
        shp.isServer ? (settings.sslv2HelloServerEnable && shp.state == 0) || shp.version.major == 2 || sslv2Enabled : undecided && sslv2Enabled;
    if (expected)
        return protocol.ReceiveV2(buffer, length);
    if (shp.isServer && shp.enabledProtocols == ProtocolMask::SSLV2)
        traceMessage("Only SSLv2 Enabled and ZVT_SSLV2HELLO_SERVER_ENALBE set to false");
    protocol.SendAlert(Alert::fatal, Alert::unexpectedMessage);
    return Code::Engine::badMessage;
}

bool endsTheCall(int result) {
    return result < 0 && result != Code::Engine::emptyRecord;
}

int receiveRecords(SSLV3Protocol& protocol, std::uint8_t* buffer, int length) {
    SSLHandle& shp = *protocol.shp;
    for (IdleRun idle; !idle.growsTooLong();) {
        const int next = protocol.GetV3Header();
        if (next == Code::Engine::badMessage)
            return takeForeignBytes(protocol, buffer, length);
        if (endsTheCall(next))
            return next;

        const std::uint8_t type = shp.recordHeader[0];
        if (type == ContentType::alert) {
            if (const int result = protocol.ProcessAlertMsg(); endsTheCall(result))
                return result;
            continue;
        }
        if (!isKnownContent(type))
            failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "RFC 5246 SSL_Unexpected_Message");

        const bool wasNegotiating = shp.state != state_Connect;
        bool done = false;
        const int result = protocol.StateMachine(buffer, length, done);
        if (done || endsTheCall(result))
            return result;
        if (wasNegotiating && shp.state == state_Connect)
            idle.end();
    }
    failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, "Too many records without progress");
}

// The peer hears why the connection ends, also when the failure came from below, where nobody can send.
void sendAlertFor(SSLV3Protocol& protocol, const ZVTException& exception) {
    if (protocol.shp->hasFailed)
        return;
    if (dynamic_cast<const ZVTSSLException*>(&exception) != nullptr) {
        if (exception.getExtra() != noAlert)
            protocol.SendAlert(Alert::fatal, static_cast<std::uint8_t>(exception.getExtra()));
    } else if (dynamic_cast<const zvtsslDissectorException*>(&exception) != nullptr) {
        protocol.SendAlert(Alert::fatal, Alert::decodeError);
    } else {
        protocol.SendAlert(Alert::fatal, Alert::handshakeFailure);
    }
}

}  // namespace

int SSLV3Protocol::Receive() {
    return Receive(nullptr, 0);
}

int SSLV3Protocol::Receive(std::uint8_t* buffer, int length) {
    traceMessage([&](std::ostream& out) { out << "rlen " << length; });
    if (shp->hasFailed)
        return Code::wrongState;
    if (shp->state == state_Connect && shp->isUsingNonBlockingHandshakes() && !shp->pendingData.empty())
        return Code::wantWrite;  // data of the application waits to be sent first
    try {
        const int result = receiveRecords(*this, buffer, length);
        if (result == Code::Engine::otherVersion && !shp->hasFailed)
            SendAlert(Alert::fatal, Alert::protocolVersion);
        return result;
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        sendAlertFor(*this, exception);
        shp->hasFailed = true;
        // The engine's own codes are answered as they are; what reads as a count of bytes has to travel on as an exception.
        const bool own = dynamic_cast<const ZVTSSLException*>(&exception) != nullptr;
        const int code = own ? exception.getError() : cms_exceptionToError(exception);
        if (code >= 0)
            throw;
        return code;
    }
}

int SSLV3Protocol::Send(const std::uint8_t* data, int length) {
    const EnvironmentHandle& environment = *shp->connection->environment;
    const bool connected = shp->state >= state_Connect && !shp->hasFailed;
    if (!environment.useIoEvents) {
        if (!connected)
            return Code::wrongState;
        return length == 0 ? Code::badBufferSize : SSL_Write(data, length, ContentType::applicationData);
    }
    if (length > static_cast<int>(shp->maxRecordPlaintext))
        return Code::badBufferSize;

    if (environment.useIoEventsHandshake && shp->state != state_Connect && !shp->hasFailed) {
        // A handshake is under way: keep the data and drive the handshake on.
        if (length != 0) {
            shp->pendingData.emplace_back(static_cast<unsigned>(length), data);
            shp->pendingWriteLength = static_cast<std::uint32_t>(length);
        }
        shp->connection->state = shp->output.writeBlocked() ? ConnectionState::wantWrite : ConnectionState::wantRead;
        const int result = Handshake();
        return result < 0 || length == 0 ? result : Code::wantWrite;
    }
    if (!connected)
        return Code::wrongState;

    // In this order: sealed records, data kept back, new data. Whatever blocks throws the want-write event.
    if (shp->output.writeBlocked()) {
        if (const int result = writeBlockedFragments(*shp); result <= 0)
            return result;
    }
    while (!shp->pendingData.empty()) {
        const ZVTFastBuffer kept = std::move(shp->pendingData.front());
        shp->pendingData.erase(shp->pendingData.begin());
        if (const int result = SSL_Write(kept.getValue(), static_cast<int>(kept.getLength()), ContentType::applicationData); result <= 0)
            return result;
    }
    if (length == 0) {  // finishes an earlier write that was blocked
        const auto written = static_cast<int>(std::exchange(shp->pendingWriteLength, 0));
        return written != 0 ? written : Code::badBufferSize;
    }
    shp->pendingWriteLength = static_cast<std::uint32_t>(length);
    const int result = SSL_Write(data, length, ContentType::applicationData);
    shp->pendingWriteLength = 0;
    return result;
}

int SSLV3Protocol::Close() {
    if (shp->version.major != 3)
        return 0;
    try {
        const int result = SendAlert(Alert::warning, Alert::closeNotify);
        return result > 0 ? 0 : result;
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        return event.getCode();
    }
}
