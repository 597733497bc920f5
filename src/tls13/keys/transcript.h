#pragma once

#include <cstdint>
#include <vector>

#include "codec/tls13/messages.h"

class tls13ProtocolProcessor;

// The handshake messages of a connection, sent and received, in order and as they stood on the wire. It hands out the byte strings that the key
// schedule, Finished, CertificateVerify and the binders hash.
//
// Messages after the handshake are kept apart: what post-handshake authentication signs is the handshake, the request and the answer.
class tls13Transcript {
public:
    static constexpr unsigned maxMessages = 30;           // of each kind
    static constexpr unsigned maxLaterBytes = 64 * 1024;  // of messages after the handshake that nothing will sign any more

    explicit tls13Transcript(tls13ProtocolProcessor* owner) : d_owner(owner) {}

    static bool isHelloRetryRequest(ZVTASNCBuffer message);  // a whole one; only its random tells it from a ServerHello

    // A HelloRetryRequest replaces the first ClientHello by its hash, and installs a crypto processor for the suite that it names.
    void add(TLSV13Handshake& message);
    void reset();
    // A post-handshake authentication is over: its messages may go when there is little room. Only a server has requests that are still open.
    void endExchange(bool isServer);
    bool getIsPostHandshake() const { return !d_postHandshakeMessages.empty(); }

    // Concatenated messages
    ZVTFastBuffer getCHTraffic() const;                        // before the first ServerHello or HelloRetryRequest
    ZVTFastBuffer getHSTraffic() const;                        // through the ServerHello
    ZVTFastBuffer getServerCertVerify() const;                 // through the server's Certificate
    ZVTFastBuffer getClientCertVerify() const;                 // through the client's Certificate
    ZVTFastBuffer getServerFinishedVerify() const;             // before the server's Finished
    ZVTFastBuffer getClientFinishedVerify() const;             // before the client's Finished
    ZVTFastBuffer getAPTraffic() const;                        // through the server's Finished
    ZVTFastBuffer getPostHSClientFinished() const;             // everything but tickets, key updates and late requests
    ZVTFastBuffer getBinderHSTraffic(bool excludeLast) const;  // before a ClientHello that is recorded already (server) or is not (client)
    ZVTFastBuffer getAllHSTraffic() const;

private:
    struct Entry {
        std::uint8_t type;
        bool isRetry;  // a HelloRetryRequest
        bool isSpare;  // enters no signature and no Finished value that is still to come
        ZVTFastBuffer bytes;
        ZVTASNCBuffer context() const;  // of a Certificate or CertificateRequest
    };
    using Entries = std::vector<Entry>;
    struct Exchange;  // the latest post-handshake authentication

    tls13ProtocolProcessor* d_owner;
    Entries d_handshakeMessages, d_postHandshakeMessages;
    bool d_finishedSeen = false, d_postHandshake = false;

    void shrink(Entries& entries);
    void replaceFirstHello(std::uint32_t suite);
    Exchange findExchange() const;
    static ZVTFastBuffer join(const Entries& entries, std::size_t count);
    static std::size_t find(const Entries& entries, std::uint8_t type, int number);  // its index, or the count of entries
    std::size_t findServerHello(std::size_t limit) const;                            // how many messages reach through it
};
