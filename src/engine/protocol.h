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

// One object speaks one protocol version. The classes form a tree in which each version overrides what it does differently:
//
//   SSLProtocol <- HandshakeEngine <- SSLV3Protocol <- TLSV10Protocol <- TLSV11Protocol <- TLSV12Protocol    (handshake/versions.h)
//               <- TLSV13Protocol                                                                            (tls13/protocol.h)
//
// These objects hold no state of the connection. It is kept in SSLHandle, so that one version can take over from another in the middle of a
// handshake.
//
// Results: functions that send return byte counts (> 0 done, 0 the peer has closed, negative failure), message operations >= 0 for success, key
// derivations 0 or an error code, which can be positive.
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
    // If a version lacks one of these operations, it throws Code::internal.
    virtual int KeyUpdate();
    virtual int SendTicket();
    virtual int SendPostHskCertificateRequest();
    virtual ZVTFastBuffer getAllHSTraffic();
    virtual int RcvClientHello();
    virtual int RcvServerHello();
    virtual int SendAlert(std::uint8_t level, std::uint8_t description);

    virtual ZVTString getClassName() const { return "SSLProtocol"; }
    bool isVersionId(int id) const { return id == getVersionId(); }
    virtual int getVersionId() const { return VersionId::upToTLS12; }

    SSLHandle* const shp;
    SSLProtocolManager* const manager;
};

// Runs a connection of SSL 3.0 to TLS 1.2: the order of messages, Finished, alerts, renegotiation and data. Derived classes handle the contents of
// the other messages.
class HandshakeEngine : public SSLProtocol {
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
    virtual ProtocolLevel level() const = 0;

    // Handshake drivers
    int ServerHandshake();
    int ClientHandshake();
    int Receive();
    virtual int ReceiveV2(std::uint8_t* buffer, int length) = 0;

    // Messages received
    virtual int RcvCertificate() = 0;
    virtual int RcvCertificateRequest() = 0;
    virtual int RcvServerDone() = 0;
    virtual int RcvServerKeyExchange() = 0;
    virtual int RcvClientKeyExchange() = 0;
    virtual int RcvCertificateVerify() = 0;
    virtual int RcvChangeCipherSpec();
    virtual int RcvNextProtocol() { return 0; }
    virtual int RcvFinished();
    virtual int RcvCertificateStatus();
    virtual int RcvNewSessionTicket();
    virtual int ProcessAlertMsg();

    // Messages sent
    int SendHelloRequest();
    virtual int SendServerHello(std::uint32_t suite, ZVTASNCBuffer sessionId, ZVTASNCBuffer extensions) = 0;
    virtual int SendClientHello(bool checkCache) = 0;
    virtual int SendV2ClientHello() = 0;
    virtual int SendCertificate() = 0;
    virtual int SendCertificateRequest() = 0;
    virtual int SendServerDone() = 0;
    virtual int SendClientKeyExchange() = 0;
    virtual int SendServerKeyExchange() = 0;
    virtual int SendCertificateVerify() = 0;
    virtual int SendChangeCipherSpec();
    virtual int SendNextProtocol(bool record) = 0;
    virtual int SendFinished(bool record);
    virtual int SendCertificateStatus() { return 0; }
    virtual int SendNewSessionTicket();

    // Transcript
    virtual int SaveV3Msg(bool sent, const std::uint8_t* bytes, int length);
    void SaveV3PostFinishedMsg(ZVTASNCBuffer message);  // adds the message to the transcript after the client's Finished

    // Keys. These functions return 0 or an error code, which can be positive.
    virtual int DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) = 0;
    virtual int MakeMasterSecret(ZVTASNCBuffer premaster) { return ::MakeMasterSecret(*shp, level(), premaster); }
    int MakeReadWriteKeys() { return ::MakeReadWriteKeys(*shp, level()); }
    int UpdateWriteKey() { return ::UpdateWriteKey(*shp, level()); }
    int UpdateReadKey() { return ::UpdateReadKey(*shp, level()); }
    int MakeFinishMessage(bool own, std::span<std::uint8_t> out, std::uint32_t* length) {
        return ::MakeFinishMessage(*shp, level(), own, out, length);
    }

    // Records. The current content is in recordData and recordLength of the handle, its type in recordHeader[0].
    virtual int GetV3Header() { return ::GetV3Header(*shp); }
    int ReadMsg() { return ::ReadMsg(*shp); }
    int SSL_Read(std::uint8_t* destination, int capacity) { return ::SSL_Read(*shp, destination, capacity); }
    virtual int SSL_Write(const std::uint8_t* bytes, int length, std::uint8_t type) { return ::SSL_Write(*shp, bytes, length, type); }
    virtual int WriteHskMsg(const std::uint8_t* bytes, int length) { return ::WriteHskMsg(*shp, bytes, length); }  // ONE complete message

    // State
    // Call this only with the states up to state_Connect. In a renegotiation, it changes to the corresponding state_Connected... instead. Transitions
    // that the table does not allow are traced and ignored.
    void ChangeState(std::uint32_t state);
    // Examines the current record or message, and calls its operation. `done` ends the receive loop with the result.
    virtual int StateMachine(std::uint8_t* buffer, int capacity, bool& done);
    int GetHandshakeFromSHP(SSLV3Handshake& message);   // moves the message from the input to the transcript, and notes its type
    int PeekHandshakeFromSHP(SSLV3Handshake& message);  // leaves the message in the input
    int SendHandshake(SSLV3Handshake& message);
    bool isCurrentSessionID(ZVTASNCBuffer id) const;
    virtual int judgeKeptChain() = 0;  // client: runs the chain check that has waited for an OCSP answer, which has come now or cannot come any more
    virtual void GetHighestEnabledVersion(ProtocolVersion& version) const;
    bool IsBelowHighestVersion(ProtocolVersion version, ProtocolVersion highest) const { return version < highest; }
};
