#pragma once

#include <cstdint>
#include <vector>

#include "codec/tls13/messages.h"

class tls13ProtocolProcessor;

// The handshake messages of a connection, sent and received, in order and in wire format. Provides the byte strings that are hashed for the key
// schedule, Finished, CertificateVerify and the binders.
//
// Messages after the handshake are stored separately: post-handshake authentication signs the handshake, the request and the answer.
class tls13Transcript {
public:
    static constexpr unsigned maxMessages = 30;           // of the handshake, and as many after it
    static constexpr unsigned maxLaterBytes = 64 * 1024;  // of messages after the handshake; above it, spare ones are removed

    explicit tls13Transcript(tls13ProtocolProcessor* owner) : d_owner(owner) {}

    static bool isHelloRetryRequest(ZVTASNCBuffer message);  // a complete message; only its random distinguishes it from a ServerHello

    // A HelloRetryRequest replaces the first ClientHello with its hash, and installs a crypto processor for the suite that it names.
    void add(TLSV13Handshake& message);
    void reset();
    // Call this when a post-handshake authentication is over: its messages may then be removed to make room. Only a server can have other open
    // requests.
    void endExchange(bool isServer);
    bool getIsPostHandshake() const { return !d_postHandshakeMessages.empty(); }

    // Concatenated messages
    ZVTFastBuffer getCHTraffic() const;                        // up to the first ServerHello or HelloRetryRequest, exclusive
    ZVTFastBuffer getHSTraffic() const;                        // up to and including the ServerHello
    ZVTFastBuffer getServerCertVerify() const;                 // up to and including the server's Certificate
    ZVTFastBuffer getClientCertVerify() const;                 // up to and including the client's Certificate
    ZVTFastBuffer getServerFinishedVerify() const;             // before the server's Finished
    ZVTFastBuffer getClientFinishedVerify() const;             // before the client's Finished
    ZVTFastBuffer getAPTraffic() const;                        // up to and including the server's Finished
    ZVTFastBuffer getPostHSClientFinished() const;             // everything except tickets, key updates and late requests
    ZVTFastBuffer getBinderHSTraffic(bool excludeLast) const;  // before a ClientHello that is already recorded (server) or not yet (client)
    ZVTFastBuffer getAllHSTraffic() const;

private:
    struct Entry {
        std::uint8_t type;
        bool isRetry;  // a HelloRetryRequest
        bool isSpare;  // not needed for any future signature or Finished value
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
    static std::size_t find(const Entries& entries, std::uint8_t type, int number);  // its index, or the number of entries
    std::size_t findServerHello(std::size_t limit) const;                            // the number of messages up to and including it
};
