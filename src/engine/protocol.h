#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "cms/crypto/algorithms.h"
#include "codec/stream/data.h"
#include "codec/tls/handshake.h"
#include "codec/tls/records.h"
#include "record/keys.h"
#include "record/recordread.h"
#include "record/recordwrite.h"
#include "state/handle.h"
#include "state/states.h"

class SSLProtocolManager;
class SSLV3HeartBeat;

// One object speaks one protocol version. The classes form a tree in which each version overrides what it does differently:
//
//   SSLProtocol <- SSLV3Protocol <- TLSV10Protocol <- TLSV11Protocol <- TLSV12Protocol
//               <- TLSV13Protocol (src/tls13/)
//
// The objects hold no state of the connection: that stands in SSLHandle, so that one version can take over from another in the middle of a
// handshake. Bodies stand in the folder of their subject: messages in src/handshake/, extensions in src/extension/, records and keys as
// one-line calls of free functions in src/record/.
//
// Results: senders answer byte counts (> 0 done, 0 the peer closed, negative failure), message operations >= 0 for success, key derivations 0 or
// non-zero, positive codes included.
class SSLProtocol {
public:
    SSLProtocol(SSLHandle* handle, SSLProtocolManager* owner) : shp(handle), manager(owner) {}
    SSLProtocol(const SSLProtocol&) = delete;
    SSLProtocol& operator=(const SSLProtocol&) = delete;
    virtual ~SSLProtocol() = default;

    virtual int Receive(std::uint8_t* buffer, int length) = 0;
    virtual int Peek(std::uint8_t* buffer, int length) = 0;
    virtual int Send(const std::uint8_t* data, int length) = 0;
    virtual int Handshake() = 0;
    virtual int Handshake(int how) = 0;
    virtual int ReHandshake();
    virtual int Close() = 0;
    // What a version lacks throws -29 from one body.
    virtual int KeyUpdate();
    virtual int SendTicket();
    virtual int SendPostHskCertificateRequest();
    virtual ZVTFastBuffer getAllHSTraffic();
    virtual int RcvClientHello();
    virtual int RcvServerHello();
    virtual int SendAlert(std::uint8_t level, std::uint8_t description);

    virtual bool isKindOf(const ZVTString& name) const { return name == getClassName(); }  // the exact own name only
    virtual ZVTString getClassName() const { return "SSLProtocol"; }
    virtual bool isVersionId(int id) const { return id == getVersionId(); }
    virtual int getVersionId() const { return VersionId::upToTLS12; }

    SSLHandle* const shp;
    SSLProtocolManager* const manager;
};

class SSLV3Protocol : public SSLProtocol {
public:
    using SSLProtocol::SSLProtocol;

    // Connection operations
    int Receive(std::uint8_t* buffer, int length) override;
    int Peek(std::uint8_t* buffer, int length) override { return Receive(buffer, length); }
    int Send(const std::uint8_t* data, int length) override;
    int Handshake() override;
    int Handshake(int how) override;
    int ReHandshake() override;
    int Close() override;
    int SendAlert(std::uint8_t level, std::uint8_t description) override;
    ZVTString getClassName() const override { return "SSLV3Protocol"; }
    virtual ProtocolLevel level() const { return ProtocolLevel::SSLV3; }

    // Handshake drivers
    virtual int ServerHandshake();
    virtual int ClientHandshake();
    virtual int Receive();
    virtual int ReceiveV2(std::uint8_t* buffer, int length);

    // Messages received
    int RcvClientHello() override;
    int RcvServerHello() override;
    virtual int RcvCertificate();
    virtual int RcvCertificateRequest();
    virtual int RcvServerDone();
    virtual int RcvServerKeyExchange();
    virtual int RcvClientKeyExchange();
    virtual int RcvCertificateVerify();
    virtual int RcvChangeCipherSpec();
    virtual int RcvNextProtocol() { return 0; }
    virtual int RcvFinished();
    virtual int RcvCertificateStatus();
    virtual int RcvNewSessionTicket();
    virtual int ProcessAlertMsg();

    // Messages sent
    virtual int SendHelloRequest();
    virtual int SendServerHello(std::uint32_t suite, ZVTASNCBuffer sessionId, ZVTASNCBuffer extensions);
    virtual int SendClientHello(bool checkCache);
    virtual int SendV2ClientHello();
    virtual int SendCertificate();
    virtual int SendCertificateRequest();
    virtual int SendServerDone();
    virtual int SendClientKeyExchange();
    virtual int SendServerKeyExchange();
    virtual int SendCertificateVerify();
    virtual int SendChangeCipherSpec();
    virtual int SendNextProtocol(bool record);
    virtual int SendFinished(bool record);
    virtual int SendCertificateStatus() { return 0; }
    virtual int SendNewSessionTicket();

    // Transcript
    virtual int SaveV3Msg(bool sent, const std::uint8_t* bytes, int length);
    virtual void SaveV3PostFinishedMsg(ZVTASNCBuffer message);  // waits for the client's Finished

    // Keys. These answer 0 or a code, positive ones included.
    virtual int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec);
    virtual int PRF(std::span<std::uint8_t> out, ZVTASNCBuffer secret, ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2) {
        return ::PRF(*shp, level(), out, secret, label, seed1, seed2);
    }
    virtual int MakeMasterSecret(ZVTASNCBuffer premaster) { return ::MakeMasterSecret(*shp, level(), premaster); }
    virtual int MakeReadWriteKeys() { return ::MakeReadWriteKeys(*shp, level()); }
    virtual int UpdateWriteKey() { return ::UpdateWriteKey(*shp, level()); }
    virtual int UpdateReadKey() { return ::UpdateReadKey(*shp, level()); }
    virtual int MakeFinishMessage(bool own, std::span<std::uint8_t> out, std::uint32_t* length) {
        return ::MakeFinishMessage(*shp, level(), own, out, length);
    }

    // Records. What is at hand stands in recordData and recordLength of the handle, its type in recordHeader[0].
    virtual int GetV3Header() { return ::GetV3Header(*shp); }
    virtual int ReadMsg() { return ::ReadMsg(*shp); }
    virtual int SSL_Read(std::uint8_t* destination, int capacity) { return ::SSL_Read(*shp, destination, capacity); }
    virtual int SSL_Write(const std::uint8_t* bytes, int length, std::uint8_t type) { return ::SSL_Write(*shp, bytes, length, type); }
    virtual int WriteHskMsg(const std::uint8_t* bytes, int length) { return ::WriteHskMsg(*shp, bytes, length); }  // ONE complete message

    // Hello extensions
    virtual ZVTBuffer getRequestExtensions();
    virtual int parseReplyExtensions(ZVTASNCBuffer block);
    virtual ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block);  // the reply
    virtual ZVTBuffer pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t type);

    // Signatures
    virtual ZVTBuffer signData(ZVTASNCBuffer data, std::pair<std::uint32_t, std::uint32_t>& algorithm);

    // State
    // Asked for 0 to 4 alone; in a renegotiation 1 to 3 become 5 to 7. What the table does not allow is traced and ignored.
    virtual void ChangeState(std::uint32_t state);
    // Judges the record or message at hand and hands it to its operation. `done` ends the receive loop with the result.
    virtual int StateMachine(std::uint8_t* buffer, int capacity, bool& done);
    virtual int GetHandshakeFromSHP(SSLV3Handshake& message);   // takes it: transcript, lastReceivedType, out of the input
    virtual int PeekHandshakeFromSHP(SSLV3Handshake& message);  // leaves it there
    virtual int SendHandshake(SSLV3Handshake& message);
    virtual bool isCurrentSessionID(ZVTASNCBuffer id) const;
    int judgeKeptChain();  // client: the check that was put off for a promised OCSP answer, when that has come or can no longer come
    virtual void GetHighestEnabledVersion(ProtocolVersion& version) const;
    virtual bool IsBelowHighestVersion(ProtocolVersion version, ProtocolVersion highest) const { return version < highest; }
};

class TLSV10Protocol : public SSLV3Protocol {
public:
    using SSLV3Protocol::SSLV3Protocol;
    ZVTString getClassName() const override { return "TLSV10Protocol"; }
    ProtocolLevel level() const override { return ProtocolLevel::TLSV10; }

    int RcvServerKeyExchange() override;
    int RcvCertificateVerify() override;
    int RcvNextProtocol() override;
    int RcvCertificateStatus() override;
    int RcvNewSessionTicket() override;
    int SendCertificateVerify() override;
    int SendNextProtocol(bool record) override;
    int SendCertificateStatus() override;
    int SendNewSessionTicket() override;

    int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) override;

    ZVTBuffer getRequestExtensions() override;
    int parseReplyExtensions(ZVTASNCBuffer block) override;
    ZVTBuffer parseRequestExtensions(ZVTASNCBuffer block) override;
    ZVTBuffer pruneReplyExtensions(ZVTASNCBuffer block, std::uint32_t type) override;

    virtual int SendHeartBeat(SSLV3HeartBeat& message);
    virtual int SendHeartBeat();
};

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
    ZVTBuffer signData(ZVTASNCBuffer data, std::pair<std::uint32_t, std::uint32_t>& algorithm) override;

    virtual int SendServerKeyExchangeDHEPSK();
    virtual int SendClientKeyExchangeDHEPSK();
    virtual int RcvServerKeyExchangeDHEPSK();
    virtual int RcvClientKeyExchangeDHEPSK();
    virtual bool verifySignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm);
    virtual bool verifyRSAPSSSignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm);
};

// Makes the TLS 1.3 object; defined in src/tls13/.
std::shared_ptr<SSLProtocol> makeTLSV13Protocol(SSLHandle* handle, SSLProtocolManager* manager);
