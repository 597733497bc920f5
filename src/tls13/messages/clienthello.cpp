/*
 * Builds the ClientHello on a client and checks it on a server, both for the first hello and for
 * the second one after a HelloRetryRequest. The current hello is kept in the shared hellos of the
 * owner; before a retry replaces it, the earlier one is put aside as firstClientHello. Building a
 * first hello goes from the session lookup over the fixed fields to the extensions, and ends with
 * the binders. Checking settles the version first, then the suite, then the remaining extensions,
 * and may leave by a fallback or retry signal.
 */
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/hellos.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/certificates.h"
#include "tls13/messages/hellos.h"

namespace {

constexpr std::uint8_t nullCompression[] = {0};

}  // namespace

// ---- Built by a client ----

void tls13ClientHello::findSession() {
    ZvtSSLSession& session = *engine.session;
    // Taken before the lookup, which works on the same session object.
    engine.peerCertificateBefore = session.peerCertificate;
    session.majorVersion = 3;
    session.newSession = !engine.context->sidCacheManager->Find(session);
    settleOfferedSession(engine);
    traceMessage(session.newSession ? "Session NOT found in cache" : "Session found in cache");
}

// An older session is offered by its ID, in case the server does not support TLS 1.3. If there is none, the middlebox mode sends a random ID. The
// handshake then looks like a TLS 1.2 resumption to network devices that would block anything else.
ZVTBuffer tls13ClientHello::makeSessionId() {
    const ZvtSSLSession& session = *engine.session;
    // Version 3.3 is TLS 1.2 and counts as older, 3.4 is TLS 1.3 and does not, so a cached TLS 1.3
    // session does not lend its ID here.
    const bool isOlder = session.majorVersion == 3 && session.minorVersion <= 3;
    if (!session.newSession && isOlder && !session.sessionId.empty())
        return session.sessionId;
    return engine.connection->environment->hellos->tlsv13MiddleboxMode ? owner.d_cryptoProcessor->genPublicRandomBytes(helloRandomLength)
                                                                       : ZVTBuffer();
}

void tls13ClientHello::encodeSuites(TLSV13ClientHello& hello) {
    ZVTBuffer suites = ssl_GetV3SpecialCipherSuite(engine);
    suites.append(ssl_GetV3CipherSuite(engine));
    hello.cipher_suites.setValue(std::move(suites));
    engine.eccSuitesAllowed = ssl_GetHaveECCCipherSuite(engine);  // needed by the older extensions
}

// Must run when the other fields are set but before the extensions are added. The hello then ends
// with an empty extension block, whose 2 length bytes are taken off again. With a 32-byte session
// ID and 3 suites, 79 bytes are encoded and 77 are noted.
void tls13ClientHello::notePaddingLength(TLSV13ClientHello& hello) {
    if (!engine.connection->environment->hellos->paddingExtensionEnable)
        return;
    zvtsslData encoded;
    hello.encode(encoded);
    constexpr unsigned emptyBlock = 2;
    engine.paddingLength = encoded.getLength() - emptyBlock;
}

void tls13ClientHello::finish(TLSV13Handshake& message, TLSV13ClientHello& hello) {
    writeBody(message, HandshakeType::clientHello, hello);
    zvtsslData extensions;
    hello.extensions.encode(extensions);
    noteOffers(engine, hello.cipher_suites.getValue(), extensions.getBuffer());
    // The binders are worked out on the encoded message, so its body must be written before this
    // step.
    if (hello.extensions.list.find(ExtensionType::preSharedKey) != nullptr)
        owner.d_cryptoProcessor->bindersEncode(message);
}

void tls13ClientHello::encode(TLSV13Handshake& message) {
    clearHelloResults(engine);
    engine.helloVersion = {3, 4};
    // With the post-quantum mode on, a client that has a pair of keys selects the classical one, unless the application has set another. This comes
    // first, because sessions belong to a key.
    const SecureSocSettings& settings = engine.connection->settings;
    if (settings.pqcDemoEnable && hasHybridKeys(engine) && settings.keyLabel.empty())
        selectHybridKey(engine, HybridKey::classical);  // a failure matters only if a certificate is requested
    findSession();

    // Empties the stored hello and refers to it, so the steps below fill the object that a retry
    // and the check of the server's echo read later.
    TLSV13ClientHello& hello = owner.getHellos().clientHello = {};
    owner.d_cryptoProcessor->genHelloRandom(hello.random);
    std::copy_n(hello.random.getValue().getValue(), helloRandomLength, engine.clientRandom.begin());
    hello.legacy_session_id.setValue(makeSessionId());
    encodeSuites(hello);
    hello.legacy_compression_methods.setValue(ZVTASNCBuffer(nullCompression, sizeof nullCompression));
    notePaddingLength(hello);
    d_extensions.encode(hello.extensions.list);
    finish(message, hello);
}

void tls13ClientHelloRetry::encode(TLSV13Handshake& message) {
    // Copied, not moved, because the random and session ID are still read from clientHello below.
    // The new hello replaces it only at the end, so the extensions are built while the first one
    // is still in place.
    owner.getHellos().firstClientHello = owner.getHellos().clientHello;
    TLSV13ClientHello hello;
    hello.random = owner.getHellos().clientHello.random;
    hello.legacy_session_id = owner.getHellos().clientHello.legacy_session_id;
    encodeSuites(hello);
    hello.legacy_compression_methods.setValue(ZVTASNCBuffer(nullCompression, sizeof nullCompression));
    notePaddingLength(hello);
    d_extensions.encode(hello.extensions.list);
    finish(message, hello);
    owner.getHellos().clientHello = std::move(hello);
}

// ---- Checked by a server ----

bool tls13ClientHello::readHello(TLSV13Handshake& message) {
    demandType(message, HandshakeType::clientHello);
    owner.getHellos().clientHello = {};
    owner.getHellos().receivedClientHello = message;
    zvtsslInnerData body(message.hs_body.value);
    owner.getHellos().clientHello.decode(body);
    // Only reported, because a hello for an older version must reach the fallback before surplus
    // bytes are refused.
    return body.getRemaining() == 0;
}

// This side's order of suites decides, not the client's.
void tls13ClientHello::chooseSuite(const TLSV13ClientHello& hello) {
    const int chosen = ssl_SelectV3Cipher(engine, hello.cipher_suites.getValue());
    if (chosen < 0) {
        traceMessage("Could not find matching cipher.", ZVTTraceMask::failure);
        refuse(Alert::handshakeFailure, Code::noCiphers);
    }
    ZvtSSLSession& session = *engine.session;
    // A new session takes the chosen suite. A resumed one keeps its own, which the client must
    // still offer: with 0x1301 in the session and only 0x1302 in the hello, the handshake is
    // refused even if 0x1302 is supported here.
    if (session.newSession) {
        owner.createCryptoProcessor(static_cast<std::uint32_t>(chosen));
        setSessionSuite(session, static_cast<std::uint32_t>(chosen));
    } else if (!GetIsV3CipherIncluded(getSessionSuite(session), hello.cipher_suites.getValue())) {
        refuse(Alert::handshakeFailure, Code::noCiphers);
    }
}

void tls13ClientHello::checkCompression(const TLSV13ClientHello& hello) {
    // The list must be exactly one zero byte: {1, 0} is refused although it contains the null
    // method, and so is an empty list.
    if (!(ZVTASNCBuffer(hello.legacy_compression_methods.getValue()) == ZVTASNCBuffer(nullCompression, sizeof nullCompression)))
        refuse(Alert::illegalParameter, Code::badMessage);
}

void tls13ClientHello::checkVersion(const TLSV13ClientHello& hello) {
    if (hello.legacy_version.getValue() != WireVersion::TLS12)
        refuse(Alert::handshakeFailure, Code::badPeer);
}

void tls13ClientHello::decode(TLSV13Handshake& message) {
    const bool isWhole = readHello(message);
    TLSV13ClientHello& hello = owner.getHellos().clientHello;
    if (hello.extensions.list.empty())
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    d_extensions.decodeSupportedVersions(hello.extensions.list);  // if TLS 1.3 is not offered, the older engine takes over from here
    if (!isWhole)
        refuse(Alert::decodeError, Code::badPeer);
    checkVersion(hello);
    chooseSuite(hello);
    checkCompression(hello);
    SecureSocSettings& settings = engine.connection->settings;
    // Needs both the local setting and the mark in the client's random, and is settled before the
    // remaining extensions are decoded.
    settings.pqcDemoNegotiated = settings.pqcDemoEnable && owner.d_cryptoProcessor->randomMASH.isRandomMarked(hello.random);
    d_extensions.decode(hello.extensions.list);
    if (!hello.legacy_session_id.getValue().empty())
        owner.setSendCCS(true);  // the client pretends to resume an older session, so this side does the same
    if (d_extensions.isRetryNeeded())
        throwError<ZVTSSLException>(Code::retrySignal, "helloretryrequest");
}

void tls13ClientHelloRetry::decode(TLSV13Handshake& message) {
    // Has to come before readHello, which empties clientHello.
    owner.getHellos().firstClientHello = std::move(owner.getHellos().clientHello);
    const bool isWhole = readHello(message);
    TLSV13ClientHello& hello = owner.getHellos().clientHello;
    const TLSV13ClientHello& first = owner.getHellos().firstClientHello;
    // TLS 1.3 was settled with the first hello, so a hello without extensions is an error here and
    // no reason to fall back.
    if (hello.extensions.list.empty())
        refuse(Alert::unexpectedMessage, Code::badPeer);
    if (!isWhole)
        refuse(Alert::decodeError, Code::badPeer);
    d_extensions.decodeSupportedVersions(hello.extensions.list);
    if (!(ZVTASNCBuffer(hello.random.getValue()) == ZVTASNCBuffer(first.random.getValue())))
        throwError<ZVTSSLException>(Code::badPeer, "The updated client hello random was not the same as the original client hello");
    if (!(ZVTASNCBuffer(hello.legacy_session_id.getValue()) == ZVTASNCBuffer(first.legacy_session_id.getValue())))
        throwError<ZVTSSLException>(Code::badPeer, "The updated client hello sid was not the same as the original client hello");
    checkVersion(hello);
    chooseSuite(hello);
    checkCompression(hello);
    d_extensions.decode(hello.extensions.list);
}
