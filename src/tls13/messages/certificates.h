#pragma once

#include "certificate/list.h"
#include "tls13/messages/messageprocessor.h"

// Certificate and CertificateVerify. In the post-quantum mode, each can contain two complete messages, for two chains that certify the same peer.

enum class HybridKey { classical, postQuantum };  // in the order of their labels in keyLabelList

bool hasHybridKeys(const SSLHandle& engine);
int selectHybridKey(SSLHandle& engine, HybridKey which);  // makes it the own key; returns 0, or the code of the failure

class tls13Certificate : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    // If the chain check has to wait, decode throws the event, and is called again with the same message.
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

    // The two steps of decode.
    void checkContext(ZVTASNCBuffer context);
    void take(TLSV13Certificate& certificate);

private:
    SSLCertificateList takeEntries(TLSV13Certificate& certificate);
    void takeStaples(TLSV13Certificate& certificate, const SSLCertificateList& chain);
    void takeEmptyList();
    int validate(const SSLCertificateList& chain);
    void checkChain(const SSLCertificateList& chain);
    void checkSignatures(const SSLCertificateList& chain, const ZVTASNCertificateContainer& path);
    [[noreturn]] void refuseChain(int status, const ZVTASNx509Certificate& certificate);

    bool isChainFit(const SSLCertificateList& chain);
    void addEntries(TLSV13Certificate& certificate, const SSLCertificateList& chain);
    void checkKeySizes(const SSLCertificateList& chain, int code);
    void checkKeyUsage(const SSLCertificateList& chain, int code);
};

class tls13PQCCertificate : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

private:
    void encodePart(HybridKey key, TLSV13Certificate& part);
};

class tls13CertificateVerify : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;

    // `prove` signs with the current own key, `isProven` verifies with the peer's current key. The signature covers the transcript and `besides`. An
    // ML-DSA key is allowed only if `place` is postQuantum.
    void prove(TLSV13CertificateVerify& verify, HybridKey place = HybridKey::classical, ZVTASNCBuffer besides = {});
    bool isProven(TLSV13CertificateVerify& verify, HybridKey place = HybridKey::classical, ZVTASNCBuffer besides = {});

private:
    std::uint32_t chooseScheme(HybridKey place);
};

class tls13PQCCertificateVerify : public tls13HandshakeMessageProcessor {
public:
    using tls13HandshakeMessageProcessor::tls13HandshakeMessageProcessor;
    void decode(TLSV13Handshake& message) override;
    void encode(TLSV13Handshake& message) override;
};
