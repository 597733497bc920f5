// Session tickets of TLS 1.0 to 1.2 (RFC 5077): a server puts the session into a ticket and forgets it, and the client presents the ticket.

#include "codec/codes.h"
#include "codec/numbers.h"
#include "engine/resumable.h"
#include "extension/methods.h"
#include "session/ticket.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/sessions.h"

namespace TLSExtnMethod {

ZVTBuffer ST::getExtensionRequest() {
    shp.clientTicketExpected = false;
    if (!shp.isTicketExtensionWanted())
        return {};
    const bool hasTicket = !session().newSession && !session().tls13TicketSession;
    session().ticketSession = true;
    return encodeExtension(type, hasTicket ? ticketToPresent(session().ticket) : ZVTASNCBuffer());
}

void ST::parseExtensionReply(ZVTASNCBuffer extension) {
    checkEmptyReply<SSLV3Extension_ST>(extension, "ST Not valid", "ST Length Not valid as it must be an empty reply");
    shp.clientTicketExpected = true;
}

// If a ticket cannot be opened, for whatever reason, it is ignored, and the handshake continues as a full one.
ZVTBuffer ST::parseExtensionRequest(ZVTASNCBuffer extension) {
    shp.ticketExtensionReceived = false;
    if (!session().newSession || !environment().sessions->sessionTicketEnable)
        return {};
    const auto request = tryDecode<SSLV3Extension_ST>(extension);
    if (!request)
        return {};
    try {
        if (const ZVTBuffer ticket = request->extension_data.getValue(); !ticket.empty())
            openTicket(ticket);
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return {};
    }
    session().sessionId.clear();  // the client presents the ticket instead of an ID
    session().rehash();
    shp.ticketExtensionReceived = true;
    return encodeExtension(type);
}

void ST::openTicket(ZVTASNCBuffer ticket) {
    ZvtSSLSession opened(session());
    zvtsslData data(ticket);
    sslNewSessionTicket(shp.connection->environment->sessions->ticketKeys, opened, &shp.context->algorithmFactory).decode(data);
    if (!mayResumeFromTicket(shp, opened))
        return;
    session() = std::move(opened);
    session().newSession = false;
    shp.resumedServerName = session().serverNameAcknowledged;
}

}  // namespace TLSExtnMethod
