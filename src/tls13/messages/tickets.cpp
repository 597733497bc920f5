// Session tickets: a server issues them, a client stores them.

#include "cms/base/clock.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "session/sessioncache.h"
#include "session/sessionrecord.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/messageprocessor.h"

namespace {

void demandTicketSize(unsigned length) {
    constexpr unsigned most = 65535;
    if (length > most)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong length");
}

}  // namespace

// ---- Server ----

// With forward secrecy, all connections of a session share one list of secrets. The cache has the valid one: this connection's copy may contain
// secrets that have been used. Returns false for a resumed session that is no longer in the cache: a new ticket must not bring it back.
bool tls13NewSessionTicket::refreshSecrets() {
    ZvtSSLSession& session = *engine.session;
    if (session.masterSecret.empty())  // this is its first ticket
        return true;
    ZvtSSLSession cached = session;
    if (engine.context->sidCacheManager->Peek(cached))
        session.masterSecret = cached.masterSecret;
    else if (session.newSession)
        session.masterSecret.clear();
    else
        return false;
    return true;
}

// Stores the secret for the new ticket in the session, from where a resumption gets it.
void tls13NewSessionTicket::addSecret(const zvtsslDissector_96Bits& nonce) {
    const EnvironmentHandle& environment = *engine.connection->environment;
    TLSV13MasterSecrets secrets(static_cast<unsigned>(environment.sessions->sessionTicketNumber) + 1);
    secrets.decode(engine.session->masterSecret);
    secrets.addSecret(owner.d_cryptoProcessor->keySchedule.resumptionMasterSecret, nonce);
    engine.session->masterSecret = secrets.encode();
}

// With forward secrecy, the session stays here, and the ticket only names it. Otherwise the ticket contains the session. Empty: no ticket is to be
// issued.
ZVTBuffer tls13NewSessionTicket::describeSession(const zvtsslDissector_96Bits& nonce) {
    EnvironmentHandle& environment = *engine.connection->environment;
    ZvtSSLSession& session = *engine.session;
    stampExpiryForTicket(engine);
    if (!environment.sessions->ticketForwardSecrecy) {
        addSecret(nonce);
        return encodeSessionRecord(session);
    }
    if (session.sessionId.empty())
        session.generateSessionID();
    const auto hold = engine.context->sidCacheManager->hold(session);
    if (!refreshSecrets())
        return {};
    addSecret(nonce);
    engine.context->sidCacheManager->Renew(session);
    return session.sessionId;
}

void tls13NewSessionTicket::encode(TLSV13Handshake& message) {
    demandServer("!isServer");
    EnvironmentHandle& environment = *engine.connection->environment;
    if (!environment.sessions->newSessionTicketEnable)
        return;
    const ZVTKRYAlgorithmFactory* const factory = owner.d_cryptoProcessor->algorithmFactory;
    TLSV13ServerSideNewSessionTicket content(environment.sessions->ticketKeys, environment.sessions->ticketForwardSecrecy, factory);
    content.ticketNonce = environment.sessions->ticketKeys.nextNonce(factory);

    TLSV13NewSessionTicket ticket;
    ticket.ticket_lifetime.set(static_cast<std::uint32_t>(environment.sessions->ticketKeys.getLifetime()));
    zvtsslData random(owner.d_cryptoProcessor->genPublicRandomBytes(4));
    ticket.ticket_age_add.decode(random);
    ticket.ticket_nonce.setValue(content.getClientNonce());

    content.sessionData.setValue(describeSession(content.ticketNonce));
    if (content.sessionData.length == 0)
        return;
    demandTicketSize(content.sessionData.length);
    noteSessionId(engine);
    std::uint32_t seconds, milliseconds;
    zvt_getMilliSecTime(seconds, milliseconds);
    content.issuedSeconds.set(seconds);
    content.issuedMilliseconds.set(milliseconds);
    content.trace();
    zvtsslData sealed;
    content.encode(sealed);
    if (sealed.getLength() == 0)
        return;
    demandTicketSize(sealed.getLength());
    ticket.ticket.setValue(sealed.takeBuffer());
    traceMessage([&](std::ostream& out) { ticket.display(out << "ticket\n", 0, " "); });
    writeBody(message, HandshakeType::newSessionTicket, ticket);
}

void tls13ProtocolProcessor::sendTicket() {
    demandHandshakeComplete("sendTicket not allowed during handshake");
    TLSV13Handshake message;
    tls13NewSessionTicket processor(this, d_engine);
    processor.encode(message);
    if (message.hs_body.getValue().empty())
        processor.encode(message);
    if (!message.hs_body.getValue().empty())
        sendMessage(message);
}

void tls13ProtocolProcessor::sendPostHskCertificateRequest() {
    demandHandshakeComplete("sendPostHskCertificateRequest not allowed during handshake");
    TLSV13Handshake message;
    tls13CertificateRequest(this, d_engine).encode(message);
    sendMessage(message);
}

// ---- Client ----

// Other connections use the session's tickets and add new ones, so the store in the cache is the valid one. Returns false for a session that is no
// longer in the cache: a new ticket must not bring it back.
static bool refreshTickets(const SSLHandle& engine) {
    ZvtSSLSession& session = *engine.session;
    if (!session.tls13TicketSession)  // this is its first ticket
        return true;
    ZvtSSLSession cached = session;
    if (!engine.context->sidCacheManager->Peek(cached) || !(cached.sessionId == session.sessionId))
        return false;
    session.ticket = cached.ticket;
    return true;
}

void tls13NewSessionTicket::keep(TLSV13Handshake& message, std::uint32_t lifetime, TLSV13ClientSideNewSessionTicket& store) {
    ZvtSSLSession& session = *engine.session;
    hsSessionTicket entry;
    entry.newSessionTicket = message;
    std::uint32_t seconds, milliseconds;
    zvt_getMilliSecTime(seconds, milliseconds);
    entry.receivedSeconds.set(seconds);
    entry.receivedMilliseconds.set(milliseconds);
    entry.resumptionSecret.setValue(owner.d_cryptoProcessor->keySchedule.resumptionMasterSecret);
    store.addTicket(std::move(entry));
    session.ticket = store.encode();
    session.ticketSession = session.tls13TicketSession = true;
    if (session.sessionId.empty())
        session.generateSessionID();
    stampExpiryOfTicket(engine, lifetime);
    traceMessage("Add ticket to cache");
    session.majorVersion = 3;
    engine.context->sidCacheManager->Renew(session);
}

void tls13NewSessionTicket::decode(TLSV13Handshake& message) {
    demandClient("isServer");
    demandType(message, HandshakeType::newSessionTicket);
    EnvironmentHandle& environment = *engine.connection->environment;
    if (!environment.sessions->newSessionTicketEnable) {
        traceMessage("ticket ignored as not enabled");
        return;
    }
    // An application's cache has no room for tickets. The first one is processed anyway, because it gives the session its ID. Each further one would
    // only cause another call of that cache, and a server can send thousands.
    if (engine.session->tls13TicketSession && !engine.context->sidCacheManager->hasRoomForTickets()) {
        traceMessage("ticket ignored as the cache keeps none");
        return;
    }
    const auto hold = engine.context->sidCacheManager->hold(*engine.session);
    if (engine.keepsNoSession || !refreshTickets(engine)) {
        traceMessage("ticket ignored as the session was ended");
        return;
    }
    const auto most = static_cast<unsigned>(environment.sessions->sessionTicketMaxSize);
    const auto isTooLarge = [&](unsigned size, const char* subject, const char* limit) {
        if (size <= most)
            return false;
        traceMessage([&](std::ostream& out) {
            out << "Session Ticket ignored as " << subject << ' ' << size << " is larger than the maximum configured session ticket " << limit << ' '
                << most;
        });
        return true;
    };
    if (isTooLarge(message.length.get(), "size", "size"))
        return;
    TLSV13NewSessionTicket ticket;
    readBody(message, ticket);
    TLSV13ClientSideNewSessionTicket store;
    if (engine.session->tls13TicketSession)
        store.decode(engine.session->ticket);
    if (isTooLarge(engine.session->ticket.getLength(), "total size", "storage"))
        return;
    try {
        keep(message, ticket.ticket_lifetime.get(), store);
        noteSessionId(engine);
    } catch (const std::exception&) {
        traceMessage("ticket ignored as unrecognized");
    }
}
