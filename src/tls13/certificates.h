#pragma once

#include "certificate/list.h"
#include "tls13/messageprocessor.h"

// Certificate and CertificateVerify. In the post-quantum mode each holds two whole messages, and two chains vouch for the same peer.

class tls13Certificate : public tls13HandshakeMessageProcessor {
public:
    TLS13_MESSAGE_PROCESSOR(tls13Certificate)
    // Events of a chain check pass on from here, and the same message is decoded once more.
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    void checkContext(ZVTASNCBuffer context);
    void takeEntries(TLSV13Certificate& certificate);
    void takeEmptyList();
    int validate(const SSLCertificateList& chain);
    void checkChain(const SSLCertificateList& chain);
    void checkChainOrder(const SSLCertificateList& chain);

    bool isChainFit(const SSLCertificateList& chain);
    void addEntries(TLSV13Certificate& certificate, const SSLCertificateList& chain);
    void checkKeySizes(const SSLCertificateList& chain, int code);
    void checkKeyUsage(const SSLCertificateList& chain, int code);
};

class tls13PQCCertificate : public tls13HandshakeMessageProcessor {
public:
    TLS13_MESSAGE_PROCESSOR(tls13PQCCertificate)
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;
};

class tls13CertificateVerify : public tls13HandshakeMessageProcessor {
public:
    TLS13_MESSAGE_PROCESSOR(tls13CertificateVerify)
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    std::uint32_t chooseScheme();
};

class tls13PQCCertificateVerify : public tls13HandshakeMessageProcessor {
public:
    TLS13_MESSAGE_PROCESSOR(tls13PQCCertificateVerify)
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    void addToTranscript(const TLSV13Handshake& message);
    bool areBound(const SSLCertificateList& classical, const SSLCertificateList& postQuantum) const;
};
