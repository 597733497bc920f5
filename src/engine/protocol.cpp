#include "engine/protocol.h"

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/tls/handshake.h"
#include "engine/alerts.h"
#include "state/connection.h"

namespace {

// For all operations that the current version does not have.
[[noreturn]] void throwUnsupported() {
    throwError<ZVTSSLException>(Code::internal);
}

}  // namespace

int SSLProtocol::ReHandshake() {
    throwUnsupported();
}
int SSLProtocol::KeyUpdate() {
    throwUnsupported();
}
int SSLProtocol::SendTicket() {
    throwUnsupported();
}
int SSLProtocol::SendPostHskCertificateRequest() {
    throwUnsupported();
}
ZVTFastBuffer SSLProtocol::getAllHSTraffic() {
    throwUnsupported();
}
int SSLProtocol::RcvClientHello() {
    throwUnsupported();
}
int SSLProtocol::RcvServerHello() {
    throwUnsupported();
}
int SSLProtocol::SendAlert(std::uint8_t, std::uint8_t) {
    throwUnsupported();
}

int HandshakeEngine::SaveV3Msg(bool, const std::uint8_t* bytes, int length) {
    if (length != 0 && bytes[0] != HandshakeType::helloRequest)
        shp->handshakeBuffer.append(static_cast<unsigned>(length), bytes);
    return length;
}

void HandshakeEngine::SaveV3PostFinishedMsg(ZVTASNCBuffer message) {
    shp->postFinishedMessages.append(message);
}

int HandshakeEngine::PeekHandshakeFromSHP(SSLV3Handshake& message) {
    try {
        shp->decodeCurrentRecord(message);
    } catch (const zvtsslDissectorException&) {
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "mesg too small");
    }
    return static_cast<int>(shp->recordLength);
}

int HandshakeEngine::GetHandshakeFromSHP(SSLV3Handshake& message) {
    const int length = PeekHandshakeFromSHP(message);
    SaveV3Msg(false, shp->recordData, length);
    const std::uint8_t type = shp->recordData[0];
    shp->receivedTypes.set(type);
    // A ServerKeyExchange is optional, and what may follow it may also come without it. So lastReceivedType skips it.
    if (type != HandshakeType::serverKeyExchange)
        shp->lastReceivedType = type;
    shp->recordLength = 0;
    return length;
}

int HandshakeEngine::SendHandshake(SSLV3Handshake& message) {
    zvtsslData encoded;
    message.encode(encoded);
    const ZVTFastBuffer& bytes = encoded.getBuffer();
    const int length = static_cast<int>(bytes.getLength());
    if (message.hs_msg_type.get() == HandshakeType::newSessionTicket && shp->session->newSession)
        SaveV3PostFinishedMsg(bytes);
    else
        SaveV3Msg(true, bytes.getValue(), length);
    shp->lastSentType = static_cast<std::uint8_t>(message.hs_msg_type.get());
    return WriteHskMsg(bytes.getValue(), length);
}

bool HandshakeEngine::isCurrentSessionID(ZVTASNCBuffer id) const {
    return !id.empty() && id == ZVTASNCBuffer(shp->session->sessionId);
}

void HandshakeEngine::GetHighestEnabledVersion(ProtocolVersion& version) const {
    // The connection's settings count, because the handle's own mask becomes narrower. TLS 1.3 is left out: the mark in the ServerHello's random
    // already protects against a downgrade from it.
    version = getHighestV3Version(shp->connection->settings.protocolMask);
}
