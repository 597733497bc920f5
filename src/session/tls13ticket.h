#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "codec/stream/fields.h"
#include "codec/tls13/messages.h"
#include "session/ticketkeys.h"

// The data behind a TLS 1.3 resumption: a server's ticket, the secrets it keeps for its tickets, and a client's store of tickets.

// A list of entries, oldest first, that a session stores as one byte string: a count, then the entries up to the end of the buffer.
template <class Entry>
class ResumptionList {
public:
    explicit ResumptionList(unsigned capacity) : d_capacity(capacity) {}

    std::vector<Entry> entries;

    // Reads the session's buffer; an empty one is an empty list. For a damaged one, throws a zvtsslDissectorException, and keeps the entries before
    // the damage.
    void decode(ZVTASNCBuffer stored) {
        entries.clear();
        if (stored.empty())
            return;
        zvtsslData in(stored);
        in.setSensitiveData();
        zvtsslDissector_32Bits storedCount;  // ignored: the list goes to the end of the buffer
        storedCount.decode(in);
        while (in.getRemaining() != 0) {
            Entry entry;
            entry.decode(in);
            entries.push_back(std::move(entry));
        }
    }
    ZVTBuffer encode() {
        zvtsslData out;
        out.setSensitiveData();
        zvtsslDissector_32Bits(static_cast<std::uint32_t>(entries.size())).encode(out);
        for (Entry& entry : entries)
            entry.encode(out);
        return out.takeBuffer();
    }

protected:
    unsigned add(Entry entry) {  // if there are too many, the oldest is removed
        entries.push_back(std::move(entry));
        if (entries.size() > d_capacity)
            entries.erase(entries.begin());
        return static_cast<unsigned>(entries.size());
    }

private:
    unsigned d_capacity;
};

// Server: the resumption secret for each ticket of a session; stored in the session's `masterSecret`.
class hsSessionSecrets : public Message<hsSessionSecrets> {
public:
    zvtsslDissector_32Bits secretId;           // last word of the ticket's nonce
    zvtsslDissector_Length2ByteVector secret;  // resumption master secret when the ticket was issued
    static constexpr auto fields = list(&hsSessionSecrets::secretId, &hsSessionSecrets::secret);
};

class TLSV13MasterSecrets : public ResumptionList<hsSessionSecrets> {
public:
    explicit TLSV13MasterSecrets(unsigned capacity = 0) : ResumptionList(capacity) {}  // `sessionTicketNumber` + 1; 0 to read only

    static std::uint32_t getSecretId(const zvtsslDissector_96Bits& nonce);
    unsigned addSecret(const ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce);  // returns the number of entries
    int findSecret(ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce) const;      // index, or -1
    int takeSecret(ZVTBuffer& secret, const zvtsslDissector_96Bits& nonce);            // like findSecret, and removes the entry
};

// Client: the newest tickets received; stored in `ticket` of a session with `tls13TicketSession`.
class hsSessionTicket : public Message<hsSessionTicket> {
public:
    zvtsslDissector_32Bits receivedSeconds, receivedMilliseconds;
    TLSV13Handshake newSessionTicket;                    // as received
    zvtsslDissector_Length2ByteVector resumptionSecret;  // the resumption master secret at that time
    static constexpr auto fields = list(&hsSessionTicket::receivedSeconds, &hsSessionTicket::receivedMilliseconds, &hsSessionTicket::newSessionTicket,
                                        &hsSessionTicket::resumptionSecret);
};

class TLSV13ClientSideNewSessionTicket : public ResumptionList<hsSessionTicket> {
public:
    TLSV13ClientSideNewSessionTicket() : ResumptionList(3) {}

    unsigned addTicket(hsSessionTicket ticket) { return add(std::move(ticket)); }  // returns the number of entries
    unsigned takeFirstTicket(hsSessionTicket& ticket);  // the oldest; returns how many are left; throws std::out_of_range if there is none
};

// The content of a ticket that a TLS 1.3 server issues and reads back.
//
// Normally the ticket contains the session, and is encrypted. With forward secrecy, it is not encrypted, and contains only the ID of a session in the
// server's cache.
class TLSV13ServerSideNewSessionTicket : public Message<TLSV13ServerSideNewSessionTicket> {
public:
    ZVT_KINDS("TLSV13ServerSideNewSessionTicket", "zvtsslDissector_Composite")

    zvtsslDissector_32Bits issuedSeconds, issuedMilliseconds;
    zvtsslDissector_Length2ByteVector sessionData;  // DER session record, or a session ID
    zvtsslDissector_96Bits ticketNonce;             // also the IV of the sealing
    static constexpr auto fields = list(&TLSV13ServerSideNewSessionTicket::issuedSeconds, &TLSV13ServerSideNewSessionTicket::issuedMilliseconds,
                                        &TLSV13ServerSideNewSessionTicket::sessionData, &TLSV13ServerSideNewSessionTicket::ticketNonce);

    TLSV13ServerSideNewSessionTicket(TicketKeys& keys, bool forwardSecrecy, const ZVTKRYAlgorithmFactory* factory = nullptr)
        : d_keys(keys), d_forwardSecrecy(forwardSecrecy), d_factory(factory) {}

    // Leaves `out` empty if TicketKeys::forSealing returns nothing; the next call succeeds.
    void encode(zvtsslData& out) override;
    // Throws ERROR_VALUE if the key has long expired, and Code::cryptoFailed if no key opens the ticket. For a damaged ticket that is not encrypted,
    // throws ERROR_SHORT.
    void decode(zvtsslData& in) override;
    ZVTBuffer getClientNonce() const;  // the ticket_nonce on the wire: wolfSSL's clients take no more than these 8 bytes
    void trace() const;                // all fields, but only the length of the session

private:
    using Plain = Message<TLSV13ServerSideNewSessionTicket>;

    TicketKeys& d_keys;
    bool d_forwardSecrecy;
    const ZVTKRYAlgorithmFactory* d_factory;

    bool open(const ZVTBuffer& key, const ZVTBuffer& name, ZVTASNCBuffer sealed);
};
