#pragma once

#include "codec/tls/ticket.h"
#include "session/session.h"
#include "session/ticketkeys.h"

// Seals a session into the body of a NewSessionTicket of TLS 1.0 to 1.2, and opens such a ticket again. All that a resumption needs
// travels inside it; the server keeps nothing.
class sslNewSessionTicket : public zvtNewSessionTicket {
public:
    ZVT_KINDS("sslNewSessionTicket", "zvtNewSessionTicket", "zvtsslDissector_Composite")

    sslNewSessionTicket(TicketKeys& keys, ZvtSSLSession& session, const ZVTKRYAlgorithmFactory* factory = nullptr);

    // Writes the whole body, or leaves `out` empty when a key of the application has just expired.
    void encode(zvtsslData& out) override;
    // Reads a ticket in either form: bare, as most clients return it, or the whole body. On success the session is the one that was sealed;
    // every refusal throws and leaves it alone.
    void decode(zvtsslData& in) override;

private:
    TicketKeys& d_keys;
    ZvtSSLSession& d_session;
    const ZVTKRYAlgorithmFactory* d_factory;

    ZVTBuffer mac(const ZVTBuffer& key);
    bool open(const ZVTBuffer& key);
};

// Whether these bytes begin like a ticket that `sslNewSessionTicket` made, without the lifetime and length in front.
bool isBareTicket(ZVTASNCBuffer bytes);

// What a client sends out of the NewSessionTicket body it has stored: the bare ticket, and to servers of this library the whole body.
ZVTASNCBuffer ticketToPresent(ZVTASNCBuffer storedBody);
