#include "engine/resumable.h"

#include <algorithm>

#include "certificate/testers.h"
#include "cms/base/clock.h"
#include "cms/base/trace.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment.h"

namespace {

constexpr std::int64_t allowedSkew = 5 * 60;  // between the clocks of machines that share tickets or a cache

// A time-out of 0 switches the cache off. Tickets need no cache, and their sessions need an end all the same.
std::int64_t getEndOfNewSession(const SSLHandle& shp) {
    constexpr std::int64_t oneDay = 86400;
    const EnvironmentHandle& environment = *shp.connection->environment;
    const std::int64_t timeout = shp.version.major == 2 ? environment.sslv2SessionTimeout : environment.sslv3SessionTimeout;
    return ZVTClock::getSteadyTime() + (timeout != 0 ? timeout : oneDay);
}

const char* findServerObstacle(const SSLHandle& shp, const ZvtSSLSession& session) {
    if (shp.newSessionDemanded)
        return "The application has asked for a new session, Full handshake";
    if (session.majorVersion != shp.version.major || session.minorVersion != shp.version.minor)
        return "Not matching protocol for resume, Full handshake";
    if (shp.clientAuthRequired && session.peerCertificate.empty() && !shp.connection->settings.allowUnauthenticatedResume)
        return "Session without the client certificate that is required, Full handshake";
    const bool isPeerFixed = shp.renegotiating && shp.connection->environment->renegotiationPeerIdentityCheck && !shp.peerCertificateBefore.empty();
    if (isPeerFixed && !(session.peerCertificate == shp.peerCertificateBefore))
        return "Session of another peer, Full handshake";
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
    const std::int64_t longest = 2 * std::int64_t{shp.connection->environment->ticketKeys.keyLifetime};
    shp.session->expireBy(ZVTClock::getSteadyTime() + (lifetime != 0 ? std::min<std::int64_t>(lifetime, longest) : longest));
}

const char* findResumptionObstacle(const SSLHandle& shp, const ZvtSSLSession& session) {
    if (const char* const obstacle = shp.isServer ? findServerObstacle(shp, session) : nullptr)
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

void dropUnfitSession(SSLHandle& shp) {
    ZvtSSLSession& session = *shp.session;
    const char* const obstacle = session.newSession ? nullptr : findResumptionObstacle(shp, session);
    if (obstacle == nullptr)
        return;
    traceMessage(obstacle);
    shp.context->sidCacheManager->Delete(session);  // makes room for the one that follows
    session.forgetResumption(shp.peerCertificateBefore);
}
