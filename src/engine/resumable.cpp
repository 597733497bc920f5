#include "engine/resumable.h"

#include <algorithm>

#include "certificate/testers.h"
#include "cms/base/clock.h"
#include "cms/base/trace.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/sessions.h"

namespace {

constexpr std::int64_t allowedSkew = 5 * 60;  // between the clocks of machines that share tickets or a cache

// A time-out of 0 switches the cache off. But tickets work without a cache, and their sessions have to end too: after a day.
std::int64_t getEndOfNewSession(const SSLHandle& shp) {
    constexpr std::int64_t oneDay = 86400;
    const EnvironmentHandle& environment = *shp.connection->environment;
    const std::int64_t timeout = shp.version.major == 2 ? environment.sessions->sslv2SessionTimeout : environment.sessions->sslv3SessionTimeout;
    return ZVTClock::getSteadyTime() + (timeout != 0 ? timeout : oneDay);
}

const char* findServerObstacle(const SSLHandle& shp, const ZvtSSLSession& session) {
    if (shp.newSessionDemanded)
        return "The application has asked for a new session, Full handshake";
    if (session.majorVersion != shp.version.major || session.minorVersion != shp.version.minor)
        return "Not matching protocol for resume, Full handshake";
    if (shp.clientAuthRequired && session.peerCertificate.empty() && !shp.connection->settings.allowUnauthenticatedResume)
        return "Session without the client certificate that is required, Full handshake";
    const bool isPeerFixed =
        shp.renegotiating && shp.connection->environment->hellos->renegotiationPeerIdentityCheck && !shp.peerCertificateBefore.empty();
    if (isPeerFixed && !(session.peerCertificate == shp.peerCertificateBefore))
        return "Session of another peer, Full handshake";
    return nullptr;
}

// The digest of the certificate that a session must belong to. If the application chooses its certificate only when a server asks, the choice is
// still open in the first handshake, unless the application has named a key for this connection. While it is open, only a session without a
// certificate is acceptable.
ZVTBuffer getDemandedCertificate(const SSLHandle& shp) {
    const SecureSocHandle& connection = *shp.connection;
    const bool isChoiceOpen =
        connection.environment->chains->clientCertCallback != nullptr && connection.settings.keyLabel.empty() && !shp.renegotiating;
    return isChoiceOpen ? ZVTBuffer() : getLocalCertificateDigest(shp);
}

const char* findClientObstacle(const SSLHandle& shp, const ZvtSSLSession& session) {
    const SecureSocSettings& settings = shp.connection->settings;
    if (shp.context->sidCacheManager->unansweredOffers.wereInARow(session.sessionId))
        return "Two offers of the session in a row got no answer, Full handshake";
    // Servers for several names can share an address and their ticket keys, so the wrong one might resume the session.
    if (!settings.serverNameRequest.empty() && !(settings.serverNameRequest == session.requestedServerName))
        return "Session of another server name, Full handshake";
    if (!(getDemandedCertificate(shp) == session.localCertificateDigest))
        return "Other local certificate than in the session, Full handshake";
    if (session.tls13TicketSession || session.majorVersion == 2)
        return nullptr;
    if (settings.emsClientEnable && settings.emsCritical && !session.extendedMasterSecret)
        return "Session without the extended master secret that is required, Full handshake";
    if (settings.etmClientEnable && settings.etmCritical && !session.encryptThenMac && hasBlockCipher(session))
        return "Session without the encrypt-then-MAC that is required, Full handshake";
    return nullptr;
}

}  // namespace

std::uint32_t getSessionSuite(const SSLSessionData& session) {
    std::uint32_t suite = 0;
    for (const unsigned char byte : ZVTASNCBuffer(session.cipherSpec))
        suite = suite << 8 | byte;
    return suite;
}

void setSessionSuite(SSLSessionData& session, std::uint32_t suite) {
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(suite >> 16), static_cast<std::uint8_t>(suite >> 8), static_cast<std::uint8_t>(suite)};
    session.cipherSpec.assign(sizeof bytes, bytes);
}

void beginSession(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    session.majorVersion = shp.version.major;
    session.minorVersion = shp.version.minor;
    session.expiryTime = 0;
    session.latestExpiry = getEndOfNewSession(shp);
    session.ticket.clear();
    session.tls13TicketSession = false;
}

void stampExpiryForTicket(SSLHandle& shp) {
    shp.session->expireBy(getEndOfNewSession(shp));
}

void stampExpiryOfTicket(SSLHandle& shp, std::uint32_t lifetime) {
    const std::int64_t longest = 2 * std::int64_t{shp.connection->environment->sessions->ticketKeys.getLifetime()};
    shp.session->expireBy(ZVTClock::getSteadyTime() + (lifetime != 0 ? std::min<std::int64_t>(lifetime, longest) : longest));
}

const char* findResumptionObstacle(const SSLHandle& shp, const ZvtSSLSession& session) {
    if (const char* const obstacle = shp.isServer ? findServerObstacle(shp, session) : findClientObstacle(shp, session))
        return obstacle;
    if (!shp.connection->settings.cipherSuite.allows(shp.enabledProtocols, static_cast<std::uint8_t>(session.majorVersion),
                                                     static_cast<std::uint8_t>(session.minorVersion), getSessionSuite(session)))
        return "Version or cipher suite of the session not enabled, Full handshake";
    if (session.expiryTime > getEndOfNewSession(shp) + allowedSkew)
        return "Session ends later than a new one would, as if the clock had been set back, Full handshake";
    if (session.getPeerCertificateEnd() < ZVTClock::getDate())
        return "Peer certificate of the session has expired, Full handshake";
    return nullptr;
}

bool mayResumeFromTicket(const SSLHandle& shp, ZvtSSLSession& session) {
    const char* obstacle = session.Valid() ? findResumptionObstacle(shp, session) : "Session of the ticket has expired, Full handshake";
    if (obstacle == nullptr && !(getLocalCertificateDigest(shp) == session.localCertificateDigest))
        obstacle = "Other local certificate than in the ticket, Full handshake";
    if (obstacle != nullptr)
        traceMessage(obstacle);
    return obstacle == nullptr;
}

void settleOfferedSession(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    if (const char* const obstacle = session.newSession ? nullptr : findResumptionObstacle(shp, session)) {
        traceMessage(obstacle);
        shp.context->sidCacheManager->Delete(session);  // makes room for the new session
        session.forgetResumption(shp.peerCertificateBefore);
        session.sessionId.clear();  // connections with the old session know it by its ID, and may still receive tickets for it
    }
    shp.offeredSessionId = session.newSession ? ZVTBuffer() : session.sessionId;
    if (session.newSession)
        bindToOwnKey(shp);
}

void noteEndOfOffer(SSLHandle& shp) {
    constexpr std::int64_t shortestWait = 2;
    if (shp.offeredSessionId.empty())
        return;
    const bool isClose = shp.connection->isToBeLeft();
    if (isClose && ZVTClock::getSteadyTime() - shp.begunAt < shortestWait)  // normal if the application keeps the fastest of several connections
        return shp.offeredSessionId.clear();
    ZVTSIDCacheManager& caches = *shp.context->sidCacheManager;
    try {
        if (isClose || caches.hasRoomForTickets())
            caches.unansweredOffers.add(std::exchange(shp.offeredSessionId, {}));
        else
            shp.forgetOfferedSession();  // processes that share the application's cache could not count the failures together
    } catch (const std::exception&) {
        traceMessage("The offer that got no answer is not noted");
    }
}

void bindToOwnKey(SSLHandle& shp) {
    shp.session->localCertificateDigest = getDemandedCertificate(shp);
    shp.session->isPrivate = shp.connection->isPeerIdDrawn;
}

void noteCertificateAnswer(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    const ZVTBuffer chosen = getLocalCertificateDigest(shp);
    if (session.tls13TicketSession && !(chosen == session.localCertificateDigest)) {
        // The server has asked after the handshake. The tickets received so far belong to the previous identity, and stay in the cache under it.
        session.ticket.clear();
        session.tls13TicketSession = false;
        session.sessionId.clear();
    }
    session.localCertificateDigest = chosen;
    // If the application has chosen to send no certificate, it may choose one for its next user. So no other connection may resume this session.
    const bool isChoice = shp.connection->environment->chains->clientCertCallback != nullptr;
    session.isPrivate = shp.connection->isPeerIdDrawn || (isChoice && chosen.empty());
}

bool hasBlockCipher(const SSLSessionData& session) {
    ZVTConstString name;  // contains the mode
    return CipherSuite::getCipherSpecName(getSessionSuite(session), name) && std::string_view(name).find("_CBC_") != std::string_view::npos;
}
