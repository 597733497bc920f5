// The hellos: the cookie exchange, which the TLS engine never sees, and the choice of the version.

#include "cms/base/trace.h"
#include "dtls/handle.h"
#include "dtls/protocol.h"
#include "dtls/versions.h"
#include "engine/alerts.h"
#include "engine/messageorder.h"
#include "engine/protocolmanager.h"

namespace {

template <class Codec>
Codec decodeWhole(zvtsslData body) {
    Codec codec;
    codec.decode(body);
    if (body.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
    return codec;
}

template <class Codec>
Codec decodeFromPeer(SSLProtocol& protocol, const ZVTBuffer& body) {
    try {
        return decodeWhole<Codec>(zvtsslData(body));
    } catch (const zvtsslDissectorException&) {
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badPeer, "hello badly formated");
    }
}

ZVTBuffer encodingOf(zvtsslDissector& codec) {
    zvtsslData body;
    codec.encode(body);
    return body.takeBuffer();
}

void traceHello(const char* title, const zvtsslDissector& hello) {
    traceMessage([&](std::ostream& out) { hello.display(out << title << "\n", 0, ""); }, ZVTTraceMask::dump);
}

// Converts a ClientHello between the formats of TLS and DTLS. The caller adds version and cookie. There is no session to offer, and no compression:
// deflate needs every record, in order.
template <class To, class From>
To convertHello(From from) {
    constexpr std::uint8_t nullCompression = 0;
    To to;
    to.random = std::move(from.random);
    to.cipher_suites = std::move(from.cipher_suites);
    to.compression_methods.setValue(ZVTASNCBuffer(&nullCompression, sizeof nullCompression));
    to.extensions = std::move(from.extensions);
    return to;
}

struct DatagramVersion {
    std::uint32_t bit;
    ProtocolVersion version;
};
constexpr DatagramVersion datagramVersions[] = {{ProtocolMask::DTLSV12, versionDTLS12}, {ProtocolMask::DTLSV10, versionDTLS10}};

}  // namespace

// ---- Client ----

void DTLSHandle::SendClientHello(zvtsslData body) {
    helloVersion = getHighestDTLSVersion(enabledProtocols);  // unlike the settings, this mask has no version without ciphers
    d_hello = convertHello<DTLSV10ClientHello>(decodeWhole<SSLV3ClientHello>(std::move(body)));
    d_hello.client_version = DTLSVersion(helloVersion.major, helloVersion.minor);
    sendStoredHello();
}

void DTLSHandle::sendStoredHello() {
    handshakeBuffer.clear();  // the transcript starts with the hello that the server accepts
    SendHandshakeMessageToFlight(HandshakeType::clientHello, encodingOf(d_hello));
}

// A server that has changed its secret, or has restarted, requests a cookie again. So more than one request is answered.
void DTLSHandle::RcvHelloVerifyRequest() {
    constexpr unsigned mostRequests = 8;
    if (++d_cookieRequestCount > mostRequests)
        failWithAlert(getProtocol(), Alert::handshakeFailure, Code::Engine::badPeer, "The server takes none of its cookies");
    const auto request = decodeFromPeer<DTLSV10HelloVerifyRequest>(getProtocol(), d_received.message.body.value);
    traceHello("helloVerifyRequest: ", request);
    d_inbox.clear();  // what came before this request was meant for an earlier client on this port
    d_hello.cookie = request.cookie;
    sendStoredHello();
}

// ---- Server ----

// The answer takes its message and record numbers from the hello. Another connection of this server may have answered the client's earlier hellos,
// and the client ignores numbers that it has already seen.
std::optional<ZVTBuffer> DTLSHandle::RcvClientHello() {
    auto hello = decodeFromPeer<DTLSV10ClientHello>(getProtocol(), d_received.message.body.value);
    traceHello("ClientHello: ", hello);
    d_writeHandshakeSequenceNumber = d_received.message.message_seq.get();
    d_writer.skipToNumber(d_received.recordNumber);
    if (d_cookies.verifyCookie(hello)) {
        d_inbox.clear();  // before the cookie was verified, anybody could have sent what is waiting here
        const DTLSVersion version = hello.client_version;
        auto converted = convertHello<SSLV3ClientHello>(std::move(hello));
        converted.client_version.set(version.dtlsMajor.get(), version.dtlsMinor.get());
        return encodingOf(converted);
    }
    DTLSV10HelloVerifyRequest request;
    request.cookie.setValue(d_cookies.makeCookie(hello));
    SendHandshakeMessageToFlight(HandshakeType::helloVerifyRequest, encodingOf(request));
    return std::nullopt;
}

// ---- Both ----

// Returns the body of the message just received, in TLS format. None: it was part of the cookie exchange, and has been answered.
std::optional<ZVTBuffer> DTLSHandle::ConvertHandshakeMessageToTLS() {
    const unsigned type = d_received.message.msg_type.get();
    if (isAwaitingCookie() && type == HandshakeType::clientHello)
        return RcvClientHello();
    if (!isServer && type == HandshakeType::helloVerifyRequest && MessageOrder::isServerHelloDue(*this)) {
        RcvHelloVerifyRequest();
        return std::nullopt;
    }
    if (isAwaitingCookie())
        failWithAlert(getProtocol(), Alert::unexpectedMessage, Code::noCiphers, "bad message");
    return d_received.message.body.value;
}

bool DTLSHandle::isHelloAtHand() const {
    if (recordHeader[0] != ContentType::handshake)
        return false;
    return isServer ? state == state_Initial : recordData[0] == HandshakeType::serverHello && MessageOrder::isServerHelloDue(*this);
}

std::shared_ptr<SSLV3Protocol> DTLSHandle::agreeOnVersion() {
    zvtsslData body(d_received.message.body.value);
    DTLSVersion field;
    field.decode(body);
    const ProtocolVersion offered{static_cast<std::uint8_t>(field.dtlsMajor.get()), static_cast<std::uint8_t>(field.dtlsMinor.get())};

    for (const auto& [bit, candidate] : datagramVersions) {
        const bool fits = isServer ? offered.major == candidate.major && offered.minor >= candidate.minor : offered == candidate;
        if (!fits || (enabledProtocols & bit) == 0)
            continue;
        version = candidate;
        enabledProtocols = bit;
        std::shared_ptr<SSLV3Protocol> agreed = makeDTLSProtocol(*this, version);
        protocolManager->useProtocol(agreed);
        return agreed;
    }
    protocolManager->refuseVersion(offered);
}
