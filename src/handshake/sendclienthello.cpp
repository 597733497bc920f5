// The ClientHello, SSLv3 to TLS 1.2.

#include "codec/numbers.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/suites.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/hellos.h"
#include "state/states.h"

namespace {

// A session that only this connection may use is in no cache, but a renegotiation can still resume it.
bool isAtHand(const SSLHandle& shp) {
    return shp.renegotiating && shp.session->isPrivate && !shp.session->sessionId.empty() && shp.session->Valid();
}

void findCachedSession(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    session.majorVersion = 3;
    ZvtSSLSession found = session;
    // Meanwhile, the cache may have got a session with another server under the same peer ID. A renegotiation must not resume that one.
    const bool isFound =
        isAtHand(shp) || (shp.context->sidCacheManager->Find(found) && (!shp.renegotiating || found.peerCertificate == session.peerCertificate));
    if (isFound)
        session = std::move(found);
    session.newSession = !isFound;
    traceMessage(session.newSession ? "Session NOT found in cache" : "Session found in cache");
    // Secrets and tickets of TLS 1.3 cannot be used in older versions.
    if (!session.newSession && (session.minorVersion > 3 || session.tls13TicketSession)) {
        session.forgetResumption(shp.peerCertificateBefore);
        session.tls13TicketSession = false;
    }
}

// The highest enabled version, unless a test of a server's tolerance requires another one. TLS 1.3 does not count, because it has a hello of its own.
ProtocolVersion getOfferedVersion(const SSLHandle& shp) {
    const ZVTString& override = shp.connection->environment->hellos->clientHelloVersionOverride;
    constexpr int hundred = 100, largest = 255;
    const int number = ZVTUtility::stringToInt(override);
    if (number > 0 && number / hundred <= largest)
        return {static_cast<std::uint8_t>(number / hundred), static_cast<std::uint8_t>(number % hundred)};
    return getHighestV3Version(shp.enabledProtocols);
}

ZVTBuffer makeSuiteList(SSLHandle& shp) {
    ZVTBuffer list = getSignallingSuites(shp);
    list.append(ssl_GetV3CipherSuite(shp));
    return list;
}

// Null must always be in the list; otherwise peers refuse the hello.
ZVTBuffer makeCompressionList(const SSLHandle& shp) {
    const ZvtSSLSession& session = *shp.session;
    const bool offersDeflate =
        session.newSession ? shp.connection->environment->hellos->clientDeflateEnable && !session.longTermSupport : session.compressionMethod != 0;
    constexpr std::uint8_t methods[] = {1, 0};
    return offersDeflate ? ZVTBuffer(2, methods) : ZVTBuffer(1, methods + 1);
}

}  // namespace

int SSLV3Protocol::SendClientHello(bool checkCache) {
    ZvtSSLSession& session = *shp->session;
    clearHelloResults(*shp);
    shp->peerCertificateBefore = session.peerCertificate;
    if (checkCache) {
        traceMessage("Direct V3 hello check cache");
        findCachedSession(*shp);
    }
    if (const LocalKey key = getLocalKey(*shp); key.type != SignatureCode::none) {  // clients may have no key
        if (const int result = checkSuiteB(*shp, key); result < 0)
            return result;
    }
    settleOfferedSession(*shp);
    shp->eccSuitesAllowed = ssl_GetHaveECCCipherSuite(*shp);
    fillPublicRandom(*shp, shp->clientRandom);
    shp->helloVersion = getOfferedVersion(*shp);

    SSLV3ClientHello hello;
    hello.client_version.set(shp->helloVersion.major, shp->helloVersion.minor);
    zvtsslData random{ZVTASNCBuffer(shp->clientRandom.data(), static_cast<unsigned>(shp->clientRandom.size()))};
    hello.random.decode(random);
    if (!session.newSession)
        hello.session_id.setValue(session.sessionId);
    hello.cipher_suites.setValue(makeSuiteList(*shp));
    hello.compression_methods.setValue(makeCompressionList(*shp));
    zvtsslData body;
    hello.encode(body);
    shp->paddingLength = SSLV3Handshake::headerSize + body.getLength();
    const ZVTBuffer extensions = getRequestExtensions();
    noteOffers(*shp, hello.cipher_suites.getValue(), extensions);
    body.append(extensions);

    SSLV3Handshake message(HandshakeType::clientHello, body.takeBuffer());
    zvtsslData encoded;
    message.encode(encoded);
    traceHello<SSLV3ClientHello>("V3 Client Hello Sent: ", encoded.getBuffer());
    ChangeState(state_Negotiate);
    return SendHandshake(message);
}
