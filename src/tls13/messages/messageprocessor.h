#pragma once

#include "codec/exceptions.h"
#include "codec/tls13/messages.h"
#include "session/tls13ticket.h"
#include "tls13/processorbase.h"
#include "tls13/protocolprocessor.h"

// Reads or builds one handshake message: `decode` checks a message from the peer and applies it to the connection, `encode` fills an empty one with
// its type and body. Refusals go through the alert processor, which throws.
class tls13HandshakeMessageProcessor : public tls13ProcessorBase {
public:
    using tls13ProcessorBase::tls13ProcessorBase;

    virtual void decode(TLSV13Handshake& message) = 0;
    virtual void encode(TLSV13Handshake& message) = 0;

protected:
    void demandType(const TLSV13Handshake& message, unsigned type) const;  // sends unexpected_message for any other type
};

// Convert the body of a message to its codec, and back. Extra bytes after the last field are as wrong as missing ones.
template <class Body>
void readBody(TLSV13Handshake& message, Body& body) {
    zvtsslInnerData data(message.hs_body.value);
    body.decode(data);
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong length");
}
template <class Body>
void writeBody(TLSV13Handshake& message, unsigned type, Body& body) {
    zvtsslData data;
    data.expect(usualEncodingLength);
    body.encode(data);
    message = TLSV13Handshake(type, data.takeBuffer());
}

// ---- The messages without a header file of their own ----

class tls13BadMessage : public tls13HandshakeMessageProcessor {  // for every message that this engine does not know
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;
};

class tls13EncryptedExtensions : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;
};

class tls13CertificateRequest : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    void decodeContext(const zvtsslDissector_Length1ByteVector& context);
    void encodeContext(zvtsslDissector_Length1ByteVector& context);
};

class tls13Finished : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    void announcePeerCertificate();
};

// A server issues tickets, a client stores them in its session.
class tls13NewSessionTicket : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    // Throws ERROR_VALUE if the session does not fit into a ticket. Leaves the message empty if
    // - tickets are switched off,
    // - tickets only name sessions, and the resumed session is no longer in the cache, or
    // - the ticket key has just expired, and the application has set keys before. The next call then uses a new key.
    void encode(TLSV13Handshake& message) override;

private:
    void keep(TLSV13Handshake& message, std::uint32_t lifetime, TLSV13ClientSideNewSessionTicket& store);
    void addSecret(const zvtsslDissector_96Bits& nonce);
    bool refreshSecrets();
    ZVTBuffer describeSession(const zvtsslDissector_96Bits& nonce);
};
