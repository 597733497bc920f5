// psk_key_exchange_modes and pre_shared_key on a client: it offers the first ticket of its session, and drops one that the server declines.

#include <algorithm>

#include "cms/base/clock.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "handshake/hello.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/processors.h"
#include "tls13/keys/cryptoprocessor.h"

namespace {

void storeTickets(const SSLHandle& engine, TLSV13ClientSideNewSessionTicket& store) {
    ZvtSSLSession& session = *engine.session;
    session.ticket = store.entries.empty() ? SSLSessionData::secret() : store.encode();
    ZvtSSLSession cached = session;  // it may have been removed or replaced since the hello found it
    if (engine.context->sidCacheManager->Peek(cached) && cached.sessionId == session.sessionId)
        engine.context->sidCacheManager->Replace(session);
}

// Returns the session's tickets. Removes those that were received under a suite with another hash, because the session's present suite cannot use
// them.
TLSV13ClientSideNewSessionTicket takeStore(const SSLHandle& engine) {
    const ZvtSSLSession& session = *engine.session;
    TLSV13ClientSideNewSessionTicket store;
    if (!session.tls13TicketSession || session.ticket.empty())
        return store;
    store.decode(session.ticket);
    const std::uint32_t hashLength = tls13CipherSuite(getSessionSuite(session)).hashLength;
    if (std::erase_if(store.entries, [&](const hsSessionTicket& entry) { return entry.resumptionSecret.length != hashLength; }) != 0)
        storeTickets(engine, store);
    return store;
}

void dropFirstTicket(const SSLHandle& engine) {
    TLSV13ClientSideNewSessionTicket store;
    store.decode(engine.session->ticket);
    if (store.entries.empty())
        traceMessage("no tickets in store");
    else
        store.entries.erase(store.entries.begin());
    storeTickets(engine, store);
}

// Milliseconds since the ticket was received. If the clock was set back meanwhile, the ticket counts as new, not as very old.
std::uint32_t getAge(const hsSessionTicket& entry) {
    std::uint32_t seconds, milliseconds;
    zvt_getMilliSecTime(seconds, milliseconds);
    const std::int64_t age = (std::int64_t{seconds} - entry.receivedSeconds.get()) * 1000 + milliseconds - entry.receivedMilliseconds.get();
    return static_cast<std::uint32_t>(std::max<std::int64_t>(age, 0));
}

}  // namespace

// Sent even without a ticket, because many servers issue none to clients that do not state how they would use them. A client that could not find its
// session again does not send it: closing a socket with an unread ticket resets the connection, and its last data may be lost.
void tls13ClientHelloPSKKeyExchangeMode::encode(TLSV13SingleExtension& extension) {
    const bool canResume = !engine.session->isPrivate && engine.context->sidCacheManager->hasRoomForTickets();
    if (!environment().sessions->newSessionTicketEnable || !canResume)
        return;
    TLSV13Extension_PSKKeyExchangeMode offer;
    offer.modes.emplace_back(PskMode::withKeyExchange);
    write(extension, offer);
}

void tls13ClientHelloPreSharedKey::encode(TLSV13SingleExtension& extension) {
    const auto hold = engine.context->sidCacheManager->hold(*engine.session);
    TLSV13ClientSideNewSessionTicket store = takeStore(engine);
    if (store.entries.empty())
        return;
    hsSessionTicket entry;
    store.takeFirstTicket(entry);
    if (entry.newSessionTicket.hs_msg_type.get() != HandshakeType::newSessionTicket)
        throwError<ZVTSSLException>(Code::wrongState, "!new_session_ticket");
    TLSV13NewSessionTicket ticket;
    zvtsslData body(std::move(entry.newSessionTicket.hs_body.value));
    ticket.decode(body);

    owner.createCryptoProcessor(getSessionSuite(*engine.session));
    tls13CryptoKeySchedule& schedule = owner.d_cryptoProcessor->keySchedule;
    schedule.makeEarlySecrets(schedule.makeTicketPSK(ticket.ticket_nonce.getValue(), entry.resumptionSecret.getValue()));

    TLSV13Extension_PreSharedKey_ClientHello offer;
    auto& identity = offer.identities.emplace_back();
    identity.identity.setValue(ticket.ticket.getValue());
    identity.obfuscated_ticket_age.set(getAge(entry) + ticket.ticket_age_add.get());
    // The binder also covers the lengths, so the hello must have its final size before the binder is computed.
    constexpr char placeholder = 0x61;
    offer.binders.emplace_back().binder.setValue(ZVTASNCBuffer(std::string_view(std::string(entry.resumptionSecret.length, placeholder))));
    write(extension, offer);

    if (environment().sessions->ticketNoReuse)
        storeTickets(engine, store);
}

void tls13ServerHelloPreSharedKey::decode(TLSV13SingleExtension& extension) {
    const auto answer = read<TLSV13Extension_PreSharedKey_ServerHello>(extension);
    if (answer.selected_identity.get() != 0) {
        traceMessage("selected_identity.get() != 0", ZVTTraceMask::failure);
        refuse(Alert::illegalParameter, Code::badMessage);
    }
    engine.session->newSession = false;
    present = true;
}

void tls13ServerHelloPreSharedKey::noteDeclinedTicket() {
    ZvtSSLSession& session = *engine.session;
    traceMessage("server did not resume");
    const auto hold = engine.context->sidCacheManager->hold(session);
    if (session.tls13TicketSession && !environment().sessions->ticketNoReuse)
        dropFirstTicket(engine);
    // The tickets may come from another server than that of this connection. So this copy of the session forgets them, and the certificate of the
    // server that has issued them. The cache keeps both.
    session.forgetResumption(engine.peerCertificateBefore);
    session.ticketSession = false;
    session.sessionId.clear();
    session.serverNameAcknowledged.clear();  // this server has not agreed to anything yet
}
