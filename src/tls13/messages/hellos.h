#pragma once

#include "tls13/extensions/blocks.h"
#include "tls13/messages/messageprocessor.h"

// The hellos. The answer to a ClientHello may be a HelloRetryRequest, which differs from a ServerHello only in its random. A second pair of hellos
// follows then, with its own rules.
//
// Signals thrown here, and caught by the sequencer: Code::fallbackSignal if the peer does not support TLS 1.3, Code::retrySignal if a
// HelloRetryRequest has to be sent or has been received.

class tls13ClientHello : public tls13HandshakeMessageProcessor {
public:
    tls13ClientHello(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13HandshakeMessageProcessor(processor, engine), d_extensions(processor, engine) {}
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

protected:
    void encodeSuites(TLSV13ClientHello& hello);
    void notePaddingLength(TLSV13ClientHello& hello);
    void finish(TLSV13Handshake& message, TLSV13ClientHello& hello);  // adds the binders, which cover everything else
    [[nodiscard]] bool readHello(TLSV13Handshake& message);           // false: there are bytes after it
    void chooseSuite(const TLSV13ClientHello& hello);
    void checkCompression(const TLSV13ClientHello& hello);
    void checkVersion(const TLSV13ClientHello& hello);

private:
    tls13ClientHelloExtns d_extensions;

    void findSession();
    ZVTBuffer makeSessionId();
};

class tls13ClientHelloRetry : public tls13ClientHello {  // the ClientHello after a HelloRetryRequest
public:
    tls13ClientHelloRetry(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ClientHello(processor, engine), d_extensions(processor, engine) {}
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    tls13ClientHelloRetryExtns d_extensions;
};

class tls13ServerHello : public tls13HandshakeMessageProcessor {
public:
    tls13ServerHello(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13HandshakeMessageProcessor(processor, engine), d_extensions(processor, engine) {}
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

protected:
    void encodeEcho(TLSV13ServerHello& hello);  // the answers to the ClientHello: session ID, suite, compression
    void checkMark(const TLSV13ServerHello& hello);
    void checkEcho(const TLSV13ServerHello& hello);  // session ID and compression must fit the ClientHello
    void demandKnownSuite(std::uint32_t suite);
    void noteSuite(std::uint32_t suite);
    void finishKeyExchange();

private:
    tls13ServerHelloExtns d_extensions;

    void checkRandom(const TLSV13ServerHello& hello);
    void takeSuite(std::uint32_t suite);
};

class tls13ServerHelloRetry : public tls13ServerHello {  // the ServerHello after a HelloRetryRequest
public:
    tls13ServerHelloRetry(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ServerHello(processor, engine), d_extensions(processor, engine) {}
    void decode(TLSV13Handshake& message) override;

private:
    tls13ServerHelloRetryExtns d_extensions;
};

class tls13HelloRetryRequest : public tls13ServerHello {
public:
    tls13HelloRetryRequest(tls13ProtocolProcessor* processor, SSLHandle* engine)
        : tls13ServerHello(processor, engine), d_extensions(processor, engine) {}
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    tls13HelloRetryRequestExtns d_extensions;
};
