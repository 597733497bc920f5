#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/hellorandom.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "state/connection.h"
#include "state/environment/hellos.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/keys/pqc.h"
#include "tls13/messages/hellos.h"

// ---- Built by a server ----

void tls13ServerHello::noteSuite(std::uint32_t suite) {
    setSessionSuite(*engine.session, suite);
    engine.negotiatedCipher = suite;
}

void tls13ServerHello::encodeEcho(TLSV13ServerHello& hello) {
    hello.legacy_session_id_echo = owner.getHellos().clientHello.legacy_session_id;
    engine.negotiatedCipher = getSessionSuite(*engine.session);
    hello.cipher_suite.set(engine.negotiatedCipher);
}

void tls13ServerHello::encode(TLSV13Handshake& message) {
    TLSV13ServerHello& hello = owner.getHellos().serverHello = {};
    owner.d_cryptoProcessor->genHelloRandom(hello.random);
    encodeEcho(hello);
    d_extensions.encode(hello.extensions.list);
    if (engine.session->newSession)
        beginSession(engine);
    writeBody(message, HandshakeType::serverHello, hello);
    owner.setSendCCS(engine.connection->environment->hellos->tlsv13MiddleboxMode);
}

void tls13HelloRetryRequest::encode(TLSV13Handshake& message) {
    TLSV13HelloRetryRequest request;
    encodeEcho(request);
    d_extensions.encode(request.extensions.list);
    writeBody(message, HandshakeType::serverHello, request);
}

// ---- Checked by a client ----

void tls13ServerHello::checkRandom(const TLSV13ServerHello& hello) {
    if (hello.isHelloRetryRequest())
        throwError<ZVTSSLException>(Code::retrySignal, "Received a helloretryrequest not a serverhello");
    // A server that supports TLS 1.3 marks its random if it has to choose an older version. This client has offered TLS 1.3, so an attacker must have
    // changed the hello.
    constexpr unsigned markLength = downgradeSentinelTLSV12.getLength();
    const ZVTASNCBuffer ending = ZVTASNCBuffer(hello.random.getValue()).sub(helloRandomLength - markLength, markLength);
    if (ending == downgradeSentinelTLSV12 || ending == downgradeSentinelTLSV11)
        refuse(Alert::illegalParameter, Code::badMessage);
}

// In the post-quantum mode, the server's random must have the mark. A client with the mode switched off keeps the random: the application may ask
// whether the server would have supported the mode.
void tls13ServerHello::checkMark(const TLSV13ServerHello& hello) {
    SecureSocSettings& settings = engine.connection->settings;
    if (settings.pqcDemoNegotiated && !owner.d_cryptoProcessor->randomMASH.isRandomMarked(hello.random))
        refuse(Alert::illegalParameter, Code::badMessage);
    settings.pqcDemoFallbackRandom = settings.pqcDemoEnable ? ZVTBuffer() : hello.random.getValue();
}

void tls13ServerHello::checkEcho(const TLSV13ServerHello& hello) {
    if (hello.legacy_session_id_echo.getValue() != owner.getHellos().clientHello.legacy_session_id.getValue())
        refuse(Alert::illegalParameter, Code::badMessage);
    if (hello.legacy_compression_method.get() != 0)
        refuse(Alert::illegalParameter, Code::badMessage);
}

void tls13ServerHello::demandKnownSuite(std::uint32_t suite) {
    const std::uint8_t offer[] = {static_cast<std::uint8_t>(suite >> 8), static_cast<std::uint8_t>(suite)};
    if (ssl_SelectV3Cipher(engine, {offer, sizeof offer}) >= 0)
        return;
    traceMessage([&](std::ostream& out) {
        out << "received cipherspec is not supported at this end: " << ZVTUtility::hexdump({offer, sizeof offer});
    });
    refuse(Alert::illegalParameter, Code::badMessage);
}

// The extensions have already shown whether the session is resumed. Its secrets can be used with every suite that has the same hash.
void tls13ServerHello::takeSuite(std::uint32_t suite) {
    demandKnownSuite(suite);
    if (engine.session->newSession)
        owner.createCryptoProcessor(suite);
    else if (tls13CipherSuite(suite).hashKind == owner.d_cryptoProcessor->cipherSuite.hashKind)
        owner.d_cryptoProcessor->decodeCipherSuite(suite);
    else
        refuse(Alert::illegalParameter, Code::badMessage);
    noteSuite(suite);
}

void tls13ServerHello::finishKeyExchange() {
    owner.d_keyExchange.makeSharedSecret(owner.getHellos().serverKeyShare.key_exchange.getValue(), *owner.d_cryptoProcessor);
    owner.setSendCCS(engine.connection->environment->hellos->tlsv13MiddleboxMode);
}

void tls13ServerHello::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::serverHello);
    TLSV13ServerHello hello;
    readBody(message, hello);
    checkRandom(hello);
    checkMark(hello);
    d_extensions.decode(hello.extensions.list);  // if the server has not chosen TLS 1.3, the older engine takes over from here
    checkEcho(hello);
    takeSuite(hello.cipher_suite.get());
    if (hello.legacy_version.getValue() != WireVersion::TLS12)
        refuse(Alert::handshakeFailure, Code::badPeer);
    if (engine.session->newSession)
        beginSession(engine);
    finishKeyExchange();
}

void tls13HelloRetryRequest::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::serverHello);
    TLSV13HelloRetryRequest request;
    readBody(message, request);
    if (!request.isHelloRetryRequest())
        refuse(Alert::illegalParameter, Code::badPeer);
    d_extensions.decode(request.extensions.list);
    checkEcho(request);
    const std::uint32_t suite = request.cipher_suite.get();
    demandKnownSuite(suite);
    owner.createCryptoProcessor(suite);  // a ticket that matches the suite installs its secrets when the second hello is built
    noteSuite(suite);
    if (request.legacy_version.getValue() != WireVersion::TLS12)
        refuse(Alert::illegalParameter, Code::badMessage);
}

void tls13ServerHelloRetry::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::serverHello);
    TLSV13ServerHello hello;
    readBody(message, hello);
    if (hello.isHelloRetryRequest())
        refuse(Alert::unexpectedMessage, Code::badPeer);
    checkMark(hello);
    d_extensions.decode(hello.extensions.list);
    checkEcho(hello);
    if (hello.cipher_suite.get() != engine.negotiatedCipher)
        refuse(Alert::illegalParameter, ZVT_ERROR_BAD_MESSAGE);
    if (hello.legacy_version.getValue() != WireVersion::TLS12)
        refuse(Alert::handshakeFailure, Code::badPeer);
    if (engine.session->newSession)
        beginSession(engine);
    if (engine.connection->settings.pqcDemoNegotiated) {
        zvtsslDissector_Length2ByteVector& share = owner.getHellos().serverKeyShare.key_exchange;
        share.setValue(owner.getHellos().pqcCryptoProcessor.keySchedule.open(share.getValue()));
    }
    finishKeyExchange();
}
