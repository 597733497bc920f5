#pragma once

#include "state/handle.h"

// How long a session lasts, and when it may be resumed. The same for all versions and both roles.

// A session stores its cipher suite as 00, high byte, low byte.
std::uint32_t getSessionSuite(const SSLSessionData& session);
void setSessionSuite(SSLSessionData& session, std::uint32_t suite);

// Call this in every full handshake once its version is settled. Starts the lifetime of the session, and removes any ticket of an earlier session.
void beginSession(SSLHandle& shp);

// Server: call this before the session goes into a ticket, which contains its expiry. Later tickets do not extend the session's life.
void stampExpiryForTicket(SSLHandle& shp);
// Client: keeps the session for as long as its newest ticket is valid, within the session's own lifetime. `lifetime` is what the server has
// announced; 0: nothing.
void stampExpiryOfTicket(SSLHandle& shp, std::uint32_t lifetime);

// Why this connection must neither offer nor resume `session`, as a text for the trace; null if it may. A resumption proves nothing anew, so the
// session must meet all demands on the result of a full handshake. It may come from a cache, a ticket or the connection itself. Its expiry is not
// checked here: caches and readers of tickets do that with ZvtSSLSession::Valid. A server must have settled its version before. It checks its own
// certificate separately, because the name that the client wants may change it.
const char* findResumptionObstacle(const SSLHandle& shp, const ZvtSSLSession& session);
bool mayResumeFromTicket(const SSLHandle& shp, ZvtSSLSession& session);  // server: also checks the expiry and the own certificate

// Client: call this for every hello, after a session has been looked for. Gives up a session with an obstacle, in the cache too, and starts a new one
// that belongs to the connection's own key.
void settleOfferedSession(SSLHandle& shp);
// Client: call this when a handshake ends before it is complete. If neither side has sent a fatal alert, the offered session may be the cause. It is
// given up after the second such end in a row. If the application keeps the sessions, its cache loses this one after the first, unless the end was a
// close, which never calls that cache.
void noteEndOfOffer(SSLHandle& shp);
void bindToOwnKey(SSLHandle& shp);  // client: a new session belongs to the certificate that this connection would show
// Client: call this with every answer to a certificate request. The session belongs to the certificate that was chosen, even if the server accepts
// none of its kind and has been shown nothing: the next full handshake would end the same way.
void noteCertificateAnswer(SSLHandle& shp);

bool hasBlockCipher(const SSLSessionData& session);  // not for sessions of SSL 2.0
