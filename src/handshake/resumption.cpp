// Decides whether a server resumes the session that a client asks for.

#include "certificate/list.h"
#include "certificate/testers.h"
#include "cms/base/presence.h"
#include "codec/codes.h"
#include "engine/resumable.h"
#include "handshake/clienthello.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"

namespace {

// Needs peerCertificateBefore, which findOfferedSession saves at its start, so no path may come
// here before that.
void continueWithFullHandshake(SSLHandle& shp, const char* reason, unsigned level = ZVTTraceMask::information) {
    traceMessage(reason, level);
    shp.session->forgetResumption(shp.peerCertificateBefore);
}

// The application may request a certificate if the resumed session has none.
void askForSessionType(SSLHandle& shp) {
    SecureSocSettings& settings = shp.connection->settings;
    const auto callback = settings.resetSessionTypeCallback;
    // Without a callback of its own, the application has no say and the resumption goes on.
    if (callback == nullptr || callback == defChangeSessionType)
        return;
    const int proposed = shp.session->peerCertificate.empty() ? ZVT_SERVER_SESSION : ZVT_SERVER_SESSION_WITH_CL_AUTH;
    int wanted = proposed;
    try {
        ZVTPresence::callApplication([&] { callback(&wanted, shp.session->getSessionIDBase64().c_str()); });
    } catch (...) {
        throwError<ZVTSSLException>(ZVTError::callbackThrew, "Caught exception from reset session callback");
    }
    // The single change that counts is from a session without a certificate to one of the two
    // client authentication types. If the session has a certificate, `proposed` is
    // ZVT_SERVER_SESSION_WITH_CL_AUTH, and the function returns here whatever the callback has
    // answered.
    if (proposed != ZVT_SERVER_SESSION || (wanted != ZVT_SERVER_SESSION_WITH_CL_AUTH && wanted != ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL))
        return;
    // The cache entry goes first, while the session still holds what was found; the last call of
    // this function makes it forget that.
    shp.context->sidCacheManager->Delete(*shp.session);
    settings.sessionType = static_cast<std::uint32_t>(wanted);
    shp.certificateRequested = true;
    if (wanted == ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL) {
        shp.clientAuthRequired = true;
        shp.clientCertificateReceived = false;
    }
    continueWithFullHandshake(shp, "Session type changed by the application, Full handshake");
}

// Anybody can name a session, or present a ticket seen on the wire. If it is not resumed, the new session must take over nothing from it.
void dropBorrowedNames(SSLHandle& shp) {
    // Called for new sessions, after the extensions have been answered. What this connection has
    // established itself replaces what the lookup may have brought in; a fragment length not
    // agreed in this handshake returns to the default of a fresh SSLSessionData.
    ZvtSSLSession& session = *shp.session;
    session.peerId = shp.peerIdBefore;
    session.serverNameAcknowledged = shp.agreedServerName;
    if (!shp.fragmentLengthAgreed)
        session.maxFragmentLength = SSLSessionData().maxFragmentLength;
}

}  // namespace

// First step of the decision: it sets newSession, which judgeResumption may still change after the
// extensions and settleResumption then acts on. The certificate and peer ID are saved before
// anything else because the lookup works on the connection's own session object.
void findOfferedSession(SSLV3Protocol& protocol, const ClientHelloOffer& offer) {
    SSLHandle& shp = *protocol.shp;
    ZvtSSLSession& session = *shp.session;
    shp.peerCertificateBefore = session.peerCertificate;
    shp.peerIdBefore = session.peerId;

    // If the current session has no master secret, its first handshake is not complete.
    if (protocol.isCurrentSessionID(offer.sessionId) && !session.masterSecret.empty()) {
        session.newSession = false;
    } else {
        // The session is its own search key, so ID, hash and major version must be in place before
        // Find. Versions other than 2 are searched as 3: TLS 1.2, kept as (3,3), and DTLS 1.2,
        // kept as (1,2), both give 3.
        session.sessionId = offer.sessionId;
        session.rehash();
        session.majorVersion = shp.version.major == 2 ? 2 : 3;
        session.newSession = !shp.context->sidCacheManager->Find(session);
        if (session.newSession && session.sessionId.empty())
            session.generateSessionID();  // after a miss, the cache has generated one only if an ID was offered
    }

    if (!session.newSession) {
        if (const char* const obstacle = findResumptionObstacle(shp, session))
            continueWithFullHandshake(shp, obstacle);
    }
    // newSession is tested anew before each check, since the one before may have given up the
    // resumption.
    if (!session.newSession)
        askForSessionType(shp);
    if (!session.newSession && SSLLocalCertificateChangedTester(shp)() != 0)
        continueWithFullHandshake(shp, "Other local certificate than in the session, Full handshake");
    // A new session records the present local certificate, whether the lookup missed or a check
    // above refused the session.
    if (session.newSession)
        session.localCertificateDigest = getLocalCertificateDigest(shp);
    // Answering the extensions can change serverNameAcknowledged, so the stored name is set aside
    // here for the comparison in judgeResumption.
    shp.resumedServerName = session.newSession ? ZVTBuffer() : session.serverNameAcknowledged;
}

// Runs after the extensions have been answered. Both flags describe the session before that: the
// caller has cleared longTermSupport meanwhile, so a value of true now comes from this hello.
void judgeResumption(SSLV3Protocol& protocol, bool wasResumed, bool hadLongTermSupport) {
    SSLHandle& shp = *protocol.shp;
    ZvtSSLSession& session = *shp.session;
    if (session.newSession) {
        if (wasResumed)  // an extension has prevented the resumption
            continueWithFullHandshake(shp, "Other extensions than in the session, Full handshake");
        return;
    }
    // The two mismatches differ in outcome: a session without long term support that meets a hello
    // with it falls back to a full handshake, while the opposite case below ends the connection
    // with an alert.
    if (!hadLongTermSupport && shp.ltsNegotiated)
        return continueWithFullHandshake(shp, "Cannot resume a non Long Term Support(LTS) session with an LTS extension for resume, Full handshake",
                                         ZVTTraceMask::failure);
    if (hadLongTermSupport && !session.longTermSupport)
        failWithAlert(protocol, Alert::handshakeFailure, Code::Engine::badMessage,
                      "Cannot resume a Long Term Support(LTS) session without the LTS extension.");
    // With stored name A, an acknowledged B leads to a full handshake, while A again or an empty
    // name passes.
    if (!session.serverNameAcknowledged.empty() && !(session.serverNameAcknowledged == shp.resumedServerName))
        return continueWithFullHandshake(shp, "Cannot resume a session with different SN Extension, Full handshake", ZVTTraceMask::failure);
    // The same test as in findOfferedSession, repeated because the answered extensions may have
    // changed its result.
    if (const char* const obstacle = findResumptionObstacle(shp, session))
        continueWithFullHandshake(shp, obstacle);
}

// Last step, once newSession is final. For a new session, the negotiated values flow into the
// session; for a resumed one, the session's values are binding and the hello has to fit them.
void settleResumption(SSLV3Protocol& protocol) {
    SSLHandle& shp = *protocol.shp;
    ZvtSSLSession& session = *shp.session;
    session.encryptThenMac = shp.etmNegotiated;  // resumed or not, records follow this ServerHello
    if (session.newSession) {
        dropBorrowedNames(shp);
        session.extendedMasterSecret = shp.emsNegotiated;
        session.longTermSupport = shp.ltsNegotiated;
        session.compressionMethod = shp.pendingCompression;
        return;
    }
    if (!shp.ltsOffered && session.longTermSupport)
        failWithAlert(protocol, Alert::handshakeFailure, ZVT_ERROR_NO_LONG_TERM_SUPPORT_EXTENSION,
                      "Did not get LTS extension from Client when resuming LTS handshake");
    if (!shp.emsNegotiated && session.extendedMasterSecret)  // RFC 7627, 5.3
        failWithAlert(protocol, Alert::handshakeFailure, ZVT_ERROR_NO_EXTENDEDMASTERSECRET_EXTENSION,
                      "Did not get EMS extension from Client when resuming EMS handshake");
    // A resumed session keeps its compression method, which replaces the pending one.
    shp.pendingCompression = session.compressionMethod;
}
