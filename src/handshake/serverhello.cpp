// The ServerHello, sent and received, SSLv3 to TLS 1.2.

#include <algorithm>

#include "certificate/peerchain.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/hellorandom.h"
#include "engine/resumable.h"
#include "handshake/hello.h"
#include "handshake/messages.h"
#include "handshake/suites.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/hellos.h"
#include "state/states.h"

namespace {

// ---- Sending ----

// If a client that supports TLS 1.3 finds one of these marks, it knows that an attacker has downgraded both sides.
void markDowngrade(SSLHandle& shp) {
    // SSLv3 gets no mark. Minor version 3 is TLS 1.2 and takes its own mark; minor versions 1 and
    // 2 share the other.
    if (!shp.fellBackFromTLS13 || shp.version.minor == 0)
        return;
    const ZVTASNCBuffer mark = shp.version.minor == 3 ? ZVTASNCBuffer(downgradeSentinelTLSV12) : ZVTASNCBuffer(downgradeSentinelTLSV11);
    // The mark overwrites the end of the random, where a TLS 1.3 client looks for it. The random
    // must therefore be filled before this and encoded after it.
    std::copy(mark.begin(), mark.end(), shp.serverRandom.end() - mark.getLength());
}

// ---- Receiving ----

struct ServerHelloFields {
    ZVTBuffer sessionId;
    std::uint32_t suite = 0;
    std::uint32_t compression = 0;
    ZVTBuffer extensions;  // the block with its length
};

// Stores the random in the connection at once, but hands ID, suite, compression and extensions
// back in `fields`, so that the later steps can check them in turn.
void readServerHello(SSLV3Protocol& protocol, ServerHelloFields& fields) {
    SSLHandle& shp = *protocol.shp;
    traceHello<SSLV3ServerHello>("V3 Server Hello: ", {shp.recordData, shp.recordLength});
    SSLV3Handshake message;
    protocol.GetHandshakeFromSHP(message);
    SSLVersion version;
    zvtsslDissector_Opaque random(static_cast<unsigned>(shp.serverRandom.size()));
    SSLV3SessionID sessionId;
    SSLV3SingleCipherSuite suite;
    SSLV3SingleCompressionMethod compression;
    zvtsslData body(message.hs_body.getValue());
    try {
        // The list must follow the order on the wire, because each decode continues where the one
        // before it stopped.
        for (zvtsslDissector* field : std::initializer_list<zvtsslDissector*>{&version, &random, &sessionId, &suite, &compression})
            field->decode(body);
    } catch (const zvtsslDissectorException&) {
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, "server_hello");
    }
    constexpr unsigned longestSessionId = 32;
    if (sessionId.value.getLength() > longestSessionId)  // the next hello would repeat it, and be refused
        failWithAlert(protocol, Alert::decodeError, Code::Engine::badMessage, "server_hello");
    std::copy_n(random.value.getValue(), shp.serverRandom.size(), shp.serverRandom.begin());
    fields = {sessionId.value, suite.get(), compression.get(), body.readRest()};
}

// If the server repeats the ID of the offered session, it resumes that session. Any other answer starts a new one.
void settleSession(SSLHandle& shp, const ZVTBuffer& answeredId) {
    ZvtSSLSession& session = *shp.session;
    if (!answeredId.empty()) {
        traceMessage("Server supplied a SID");
        traceMessage(session.newSession ? "Client NOT using a cached session" : "client using a cached session");
    } else if (session.newSession) {
        traceMessage("A new session");
    }
    if (!session.newSession) {
        // The test for an empty answer matters when no ID was offered: two empty IDs are equal and
        // would pass for a resumption.
        if (!answeredId.empty() && answeredId == shp.offeredSessionId) {  // the application may have invalidated the session meanwhile
            traceMessage("Resuming a Session");
            return;
        }
        traceMessage(answeredId.empty() ? "Server does not want to resume" : "SID does not match this client session");
        // The server does not resume this session, so it leaves the cache and is not found there
        // for a later hello. An offered ID A that is answered with B, or with nothing, ends up
        // here.
        shp.context->sidCacheManager->Delete(session);
        session.forgetResumption(shp.peerCertificateBefore);
    }
    session.sessionId = answeredId;
    session.rehash();
    // These describe the agreement of this handshake, not that of the offered session.
    session.extendedMasterSecret = session.encryptThenMac = session.longTermSupport = false;
}

// A resumed session must keep its version and suite; a new one may take any suite that this side's
// own selection accepts. Success leaves the decoded suite in the pending cipher spec.
int settleSuite(SSLV3Protocol& protocol, std::uint32_t suite) {
    SSLHandle& shp = *protocol.shp;
    ZvtSSLSession& session = *shp.session;
    if (!session.newSession) {
        if (session.majorVersion != shp.version.major || session.minorVersion != shp.version.minor)
            return refuseHello(protocol, Alert::illegalParameter, Code::Engine::badPeer, "selected version doesn't match what's in the cache");
        if (suite != getSessionSuite(session))
            return refuseHello(protocol, Alert::illegalParameter, Code::Engine::badPeer, "selected cipherspec doesn't match what's in the cache");
    } else {
        beginSession(shp);
        // The server's choice is run through the normal selection as an offer of one suite. Suite
        // 0xC02F becomes the bytes C0 2F, and a negative result means that this side does not
        // accept it.
        const std::uint8_t offer[] = {static_cast<std::uint8_t>(suite >> 8), static_cast<std::uint8_t>(suite)};
        if (ssl_SelectV3Cipher(shp, {offer, sizeof offer}) < 0)
            return refuseHello(protocol, Alert::illegalParameter, Code::Engine::badPeer, "received cipherspec is not supported at this end");
        setSessionSuite(session, suite);
    }
    if (const int result = protocol.DecodeCipherSuite(suite, shp.pendingCipherSpec); result < 0)
        return result;
    shp.negotiatedCipher = suite;
    const std::uint32_t kea = shp.pendingCipherSpec.Kea;
    if (kea != CipherSpec::ECDHE_ECDSA && kea != CipherSpec::ECDHE_RSA)
        shp.eccSuitesAllowed = false;
    return 0;
}

int settleCompression(SSLV3Protocol& protocol, std::uint32_t method) {
    SSLHandle& shp = *protocol.shp;
    const bool deflateOffered = shp.connection->environment->hellos->clientDeflateEnable && !shp.session->longTermSupport;
    // A new session may get null, or deflate if it was offered. A resumed one must repeat the
    // stored method: if that is 1, an answer of 0 is refused.
    const bool isAllowed = shp.session->newSession ? method == 0 || (method == 1 && deflateOffered) : method == shp.session->compressionMethod;
    if (!isAllowed)
        return refuseHello(protocol, Alert::illegalParameter, Code::Engine::badPeer, "Bad compression method selected");
    shp.pendingCompression = shp.session->compressionMethod = method;
    return 0;
}

}  // namespace

// Version and pending compression come from the connection and must be settled before the call.
// The extension block is appended unchanged after the encoded fields, so it must already carry its
// length.
int SSLV3Protocol::SendServerHello(std::uint32_t suite, ZVTASNCBuffer sessionId, ZVTASNCBuffer extensions) {
    fillPublicRandom(*shp, shp->serverRandom);
    markDowngrade(*shp);

    zvtsslData body;
    SSLV3ServerHello hello;
    hello.server_version.set(shp->version.major, shp->version.minor);
    zvtsslData random{ZVTASNCBuffer(shp->serverRandom.data(), static_cast<unsigned>(shp->serverRandom.size()))};
    hello.random.decode(random);
    hello.session_id.setValue(sessionId);
    hello.cipher_suite.set(suite);
    hello.compression_method.set(shp->pendingCompression);
    hello.encode(body);
    body.append(extensions);
    traceBytes("Send ServerHello: ", body.getBuffer());

    ChangeState(state_Negotiate);
    SSLV3Handshake message(HandshakeType::serverHello, body.takeBuffer());
    const int result = SendHandshake(message);
    // Follows the sending, because the hash covers both hellos. ServerKeyExchange signs it instead
    // of the randoms. An unfit hash function is reported although the hello has gone out, and
    // takes precedence over the result of sending.
    if (shp->ltsOffered && shp->ltsNegotiated) {
        if (shp->pendingCipherSpec.Suite_Hash != CipherSpec::prfSHA256) {
            traceMessage("Invalid hash algorithm for LTS: ");
            return Code::Engine::unsupported;
        }
        keepHelloHash(*shp);
        traceBytes("SendServerHello: shp->client_server_hello_hash: ", shp->client_server_hello_hash);
    }
    return result;
}

// The session must be settled first, because the checks of suite and compression differ between a
// new session and a resumed one. The suite comes next, since it fills the pending cipher spec that
// is used below.
int SSLV3Protocol::RcvServerHello() {
    ServerHelloFields hello;
    readServerHello(*this, hello);
    settleSession(*shp, hello.sessionId);
    if (const int result = settleSuite(*this, hello.suite); result < 0)
        return result;
    // Goes by the setting and not by the server's answer, because the extensions are only read
    // further down.
    if (shp->connection->settings.ltsEnable) {
        if (shp->pendingCipherSpec.Suite_Hash != CipherSpec::prfSHA256) {
            traceMessage("Invalid hash algorithm for LTS", ZVTTraceMask::failure);
            return Code::Engine::unsupported;
        }
        keepHelloHash(*shp);
    }
    if (const int result = settleCompression(*this, hello.compression); result < 0)
        return result;

    // Called even for a hello without extensions, because a required one may be missing.
    if (const int result = parseReplyExtensions(hello.extensions); result < 0)
        return result;
    if (hello.sessionId.empty() && shp->clientTicketExpected)
        traceMessage("Server using tickets but no SID");
    if (shp->serverExtendedRandom.empty())
        shp->clientExtendedRandom.clear();  // only used in the key derivation if both sides have sent one

    // A new session gets its master secret later, from a key exchange, so an old one must not
    // stay.
    if (shp->session->newSession) {
        traceMessage("New session");
        shp->session->masterSecret.clear();
        beginPeerChain(*shp->connection);
        return 0;
    }
    // A resumption has no certificates and no key exchange, so it goes straight to
    // ChangeCipherSpec. The state changes before the message is sent.
    traceMessage("Resuming session");
    ChangeState(state_ChangeCipherSpecPending);
    return SendChangeCipherSpec();
}
