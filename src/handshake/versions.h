/*
 * Declares one handshake class per protocol version, each derived from the version before it, so
 * that a class lists what differs and inherits the other messages. HandshakeEngine is the common
 * base, and a virtual call on an object reaches the newest override that its class has or
 * inherits. A change to a message in an older class therefore also affects the newer classes that
 * do not override it.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine/protocol.h"

// The messages of SSL 3.0 to TLS 1.2. Each file of this folder covers one subject, for all versions.
class SSLV3Protocol : public HandshakeEngine {
public:
    using HandshakeEngine::HandshakeEngine;
    ZVTString getClassName() const override { return "SSLV3Protocol"; }
    // Lets an inherited function that serves several versions find out which one the object
    // speaks.
    ProtocolLevel level() const override { return ProtocolLevel::SSLV3; }

    int ReceiveV2(std::uint8_t* buffer, int length) override;
    int RcvClientHello() override;
    int RcvServerHello() override;
    int RcvCertificate() override;
    int RcvCertificateRequest() override;
    int RcvServerDone() override;
    int RcvServerKeyExchange() override;
    int RcvClientKeyExchange() override;
    int RcvCertificateVerify() override;

    int SendServerHello(std::uint32_t suite, ZVTASNCBuffer sessionId, ZVTASNCBuffer extensions) override;
    int SendClientHello(bool checkCache) override;
    int SendV2ClientHello() override;
    int SendCertificate() override;
    int SendCertificateRequest() override;
    int SendServerDone() override;
    int SendClientKeyExchange() override;
    int SendServerKeyExchange() override;
    int SendCertificateVerify() override;
    int SendNextProtocol(bool record) override;

    int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) override;
    int judgeKeptChain() override;

    // Hello extensions
    virtual ZVTBuffer getRequestExtensions();
    virtual int parseReplyExtensions(ZVTASNCBuffer block);
    virtual ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block);  // returns the reply
    virtual ZVTBuffer pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t type);
};

class TLSV10Protocol : public SSLV3Protocol {
public:
    using SSLV3Protocol::SSLV3Protocol;
    ZVTString getClassName() const override { return "TLSV10Protocol"; }
    ProtocolLevel level() const override { return ProtocolLevel::TLSV10; }

    int RcvNextProtocol() override;
    // Certificate status and session tickets are agreed on through hello extensions, which SSLv3
    // peers do not negotiate.
    int RcvCertificateStatus() override;
    int RcvNewSessionTicket() override;
    int SendNextProtocol(bool record) override;
    int SendCertificateStatus() override;
    int SendNewSessionTicket() override;
    // A subclass that overrides just this overload hides the one without arguments, unless it adds
    // a using declaration.
    virtual int SendHeartBeat(SSLV3HeartBeat& message);  // gives a response fresh padding
    int SendHeartBeat();                                 // a request

    int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) override;

    ZVTBuffer getRequestExtensions() override;
    int parseReplyExtensions(ZVTASNCBuffer block) override;
    ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block) override;
    // TLSV12Protocol does not override this one, unlike the other three extension functions, so
    // this body serves TLS 1.0 to 1.2.
    ZVTBuffer pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t type) override;
};

// Replaces no handshake message, only the name and the level. The level matters to the key
// derivation in record/keys.cpp: from TLS 1.1 on, it sets explicitIV and refuses export suites.
class TLSV11Protocol : public TLSV10Protocol {
public:
    using TLSV10Protocol::TLSV10Protocol;
    ZVTString getClassName() const override { return "TLSV11Protocol"; }
    ProtocolLevel level() const override { return ProtocolLevel::TLSV11; }
};

class TLSV12Protocol : public TLSV11Protocol {
public:
    using TLSV11Protocol::TLSV11Protocol;
    ZVTString getClassName() const override { return "TLSV12Protocol"; }
    ProtocolLevel level() const override { return ProtocolLevel::TLSV12; }

    // In TLS 1.2, a CertificateRequest also lists the signature algorithms that the server
    // accepts, and a signature in a handshake message is preceded by its hash and signature
    // algorithm.
    int RcvCertificateRequest() override;
    int RcvServerKeyExchange() override;
    int RcvClientKeyExchange() override;
    int RcvCertificateVerify() override;
    int SendCertificate() override;
    int SendCertificateRequest() override;
    int SendClientKeyExchange() override;
    int SendServerKeyExchange() override;
    int SendCertificateVerify() override;

    int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) override;

    ZVTBuffer getRequestExtensions() override;
    int parseReplyExtensions(ZVTASNCBuffer block) override;
    ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block) override;

    int SendServerKeyExchangeDHEPSK();
    int SendClientKeyExchangeDHEPSK();
    int RcvServerKeyExchangeDHEPSK();
    int RcvClientKeyExchangeDHEPSK();
    // The pair is a non-const reference, so the call can change it; use its value from after the
    // call.
    ZVTBuffer signData(ZVTASNCBuffer data, std::pair<std::uint32_t, std::uint32_t>& algorithm);
    bool verifySignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm);
    bool verifyRSAPSSSignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm);
};

// Creates the protocol object for one bit of a protocol mask, up to TLS 1.2. The object for SSLv3 also starts SSLv2 handshakes.
std::shared_ptr<SSLProtocol> makeProtocolUpToTLS12(std::uint32_t versionBit, SSLHandle* handle, SSLProtocolManager* manager);
