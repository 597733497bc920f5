#pragma once

#include "codec/tls/ticket.h"
#include "session/session.h"
#include "session/ticketkeys.h"

// Seals a session into the body of a NewSessionTicket of TLS 1.0 to 1.2, and opens such tickets. The ticket contains all that a resumption needs; the
// server keeps nothing.
class sslNewSessionTicket : public zvtNewSessionTicket {
public:
    ZVT_KINDS("sslNewSessionTicket", "zvtNewSessionTicket", "zvtsslDissector_Composite")

    sslNewSessionTicket(TicketKeys& keys, ZvtSSLSession& session, const ZVTKRYAlgorithmFactory* factory = nullptr);

    // Writes the whole body, or leaves `out` empty if TicketKeys::forSealing returns nothing.
    void encode(zvtsslData& out) override;
    // Reads a ticket in either form: bare, as most clients return it, or as the whole body. On success, the session is the one that was sealed; every
    // refusal throws, and does not change it.
    void decode(zvtsslData& in) override;

private:
    TicketKeys& d_keys;
    ZvtSSLSession& d_session;
    const ZVTKRYAlgorithmFactory* d_factory;

    ZVTBuffer mac(const ZVTBuffer& key);
    bool open(const ZVTBuffer& key);
};

// Whether these bytes begin like a ticket from `sslNewSessionTicket`, without lifetime and length.
bool isBareTicket(ZVTASNCBuffer bytes);

// The part of the stored NewSessionTicket body that a client sends: the bare ticket, or the whole body to servers of this library.
ZVTASNCBuffer ticketToPresent(ZVTASNCBuffer storedBody);
