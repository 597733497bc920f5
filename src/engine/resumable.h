#pragma once

#include "state/handle.h"

// How long a session holds, and when it may be taken up again. The same for all versions and both roles.

// The cipher suite of a session stands there as 00, high and low byte.
std::uint32_t getSessionSuite(const SSLSessionData& session);
void setSessionSuite(SSLSessionData& session, std::uint32_t suite);

// Due in every full handshake once its version is settled. The session's time starts here, and no ticket of an earlier session stays in it.
void beginSession(SSLHandle& shp);

// Server: due before the session goes into a ticket, which brings its expiry back. No later ticket lets it live longer.
void stampExpiryForTicket(SSLHandle& shp);
// Client: the session is kept for as long as its newest ticket is good, within the session's own time. `lifetime` is what the server has
// announced, 0 for nothing.
void stampExpiryOfTicket(SSLHandle& shp, std::uint32_t lifetime);

// Why this connection must neither offer nor resume `session`, as a text for the trace; null when it may. A resumption proves nothing anew, so
// it has to pass what a full handshake would ask of its result. The session may come from a cache, a ticket or the connection itself; whether
// its time has run out, caches and the readers of tickets ask by ZvtSSLSession::Valid. A server has settled its version by now, and asks for its own
// certificate apart, since the name that the client wants may change it.
const char* findResumptionObstacle(const SSLHandle& shp, const ZvtSSLSession& session);
bool mayResumeFromTicket(const SSLHandle& shp, ZvtSSLSession& session);  // server: all of that, and it was made with the own certificate at hand

// Client: due in every hello, when a session has been looked for. One with an obstacle is given up, in the cache too, and a new one begins as that of
// the connection's own key.
void settleOfferedSession(SSLHandle& shp);
// Client: due when a handshake ends before it is complete. If neither side has said why, the session may be the reason: the second time in a row it
// is given up. A close does not call the application's cache.
void noteEndOfOffer(SSLHandle& shp);
void bindToOwnKey(SSLHandle& shp);
// Client: due with every answer to a request for a certificate. The session belongs to the certificate that was chosen, also where the server takes
// none of its kind and was shown nothing: the next full handshake would end likewise.
void noteCertificateAnswer(SSLHandle& shp);

bool hasBlockCipher(const SSLSessionData& session);  // not so old a session that it is one of SSL 2.0
