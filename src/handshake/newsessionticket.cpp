// The message that sends a session ticket to the client, in TLS 1.0 to 1.2 (RFC 5077).

#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "extension/methods.h"
#include "handshake/keyexchange.h"
#include "handshake/versions.h"
#include "session/ticket.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/sessions.h"

namespace {

// `kea` is the key exchange of the handshake before this one, so a first handshake always gets its ticket.
bool isTicketAllowed(std::uint32_t kea, const EnvironmentHandle& environment) {
    const KeyExchangeKind* const kind = findKeyExchangeKind(kea);
    const bool isEphemeral = kind != nullptr && kind->agreement != Agreement::none;
    return kea != CipherSpec::ECDHE_PSK && (!isEphemeral || environment.sessions->sessionTicketEphemeral);
}

}  // namespace

int TLSV10Protocol::SendNewSessionTicket() {
    if (!shp->isServer)
        return 0;
    ZvtSSLSession& session = *shp->session;
    session.ticketSession = shp->ticketExtensionReceived;
    if (!shp->ticketExtensionReceived)
        return 0;

    constexpr std::uint8_t noTicket[6] = {};  // no lifetime, no length
    EnvironmentHandle& environment = *shp->connection->environment;
    stampExpiryForTicket(*shp);
    zvtsslData body;
    try {
        if (isTicketAllowed(shp->write.cipherSpec.Kea, environment))
            sslNewSessionTicket(environment.sessions->ticketKeys, session, &shp->context->algorithmFactory).encode(body);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        body.clear();
    }
    if (body.getLength() == 0)
        body.assign(sizeof noTicket, noTicket);
    SSLV3Handshake message(HandshakeType::newSessionTicket, body.takeBuffer());
    return SendHandshake(message);
}

int TLSV10Protocol::RcvNewSessionTicket() {
    if (shp->isServer || !shp->clientTicketExpected)
        failWithAlert(*this, Alert::handshakeFailure, Code::Engine::badMessage, "session_ticket not expected");
    SSLV3Handshake message;
    GetHandshakeFromSHP(message);
    const ZVTBuffer body = message.hs_body.getValue();

    EnvironmentHandle& environment = *shp->connection->environment;
    if (const auto limit = static_cast<std::uint32_t>(environment.sessions->sessionTicketMaxSize); body.getLength() > limit) {
        traceMessage([&](std::ostream& out) {
            out << "Session Ticket ignored as size " << body.getLength() << " is larger than the maximum configured session ticket size " << limit;
        });
        return 0;
    }
    const auto content = TLSExtnMethod::tryDecode<TLSV10NewSessionTicket>(body);
    if (!content)
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "session_ticket Not valid");

    ZvtSSLSession& session = *shp->session;
    session.ticketSession = content->ticket.length != 0;
    if (!session.ticketSession) {
        session.ticket.clear();
        return 0;
    }
    session.ticket.assign(body.getLength(), body.getValue());  // keeps the buffer's mark as sensitive
    session.tls13TicketSession = false;
    // The next hello sends this ID along with the ticket. If the server repeats it, it has accepted the ticket.
    if (session.sessionId.empty())
        session.generateSessionID();
    stampExpiryOfTicket(*shp, content->lifetime_hint.get());
    shp->ticketKept = true;
    return 0;
}
