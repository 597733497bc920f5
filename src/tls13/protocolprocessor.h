#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "catalogue/groups.h"
#include "codec/tls13/extensions.h"
#include "codec/tls13/messages.h"
#include "record/idlerun.h"
#include "state/handle.h"
#include "tls13/keys/ephemeral.h"
#include "tls13/keys/pqc.h"

class tls13SequencerProcessor;
class tls13AlertProcessor;
class tls13RecordProcessor;
class tls13CryptoProcessor;
class tls13KeyUpdateProcessor;
class tls13FlightProcessor;

// The hellos of a handshake, and data that only they need. An idle connection has none of this.
struct tls13Hellos {
    tls13Hellos(tls13ProtocolProcessor* owner, SSLHandle* engine) : pqcCryptoProcessor(owner, engine) {}

    TLSV13ClientHello clientHello, firstClientHello;  // the current one; after a retry, also the previous one
    TLSV13Handshake receivedClientHello;              // server: the current one as received, for the check of its binders
    TLSV13ServerHello serverHello;

    // Between HelloRetryRequest and second hello, the server's share contains the requested group.
    TLSV13Extension_KeyShare_Entry clientKeyShare, serverKeyShare;
    tls13PQCCryptoProcessor pqcCryptoProcessor;

    // Server: data that the extensions of the current ClientHello share.
    std::vector<TLSV13Extension_Supported_Groups_Named_Group> peerGroups;  // without repetitions
    bool isTicketWithKeyExchange = false;                                  // the client offers psk_dhe_ke
    TLSV13ExtensionList answers;                                           // for EncryptedExtensions

    ZVTBuffer cookie;  // to be sent back
    bool cookiePending = false;
    std::unique_ptr<ZvtSSLSession> sessionBeforeTicket;  // server: the session that an accepted ticket has replaced
};

// Runs TLS 1.3 on one connection. All files of this folder read and write its members.
class tls13ProtocolProcessor {
public:
    explicit tls13ProtocolProcessor(SSLHandle* engine);
    tls13ProtocolProcessor(const tls13ProtocolProcessor&) = delete;
    tls13ProtocolProcessor& operator=(const tls13ProtocolProcessor&) = delete;
    virtual ~tls13ProtocolProcessor();

    tls13Hellos& getHellos();  // throws Code::wrongState when the handshake is complete

    // Signatures. If the peer has sent no separate schemes for certificates, the second list is made from the same offer. A later CertificateRequest
    // replaces both.
    std::vector<TLSV13Extension_Signature_Schemes::Signature_Scheme> d_peerSignatureSchemes, d_peerCertSignatureSchemes;
    std::int32_t d_signatureSchemeUsed = 0, d_peerSignatureSchemeUsed = 0;  // of the two CertificateVerify messages

    // Key exchange
    tls13CryptoEphemeralKeyExchange d_keyExchange;  // getNamedGroup() returns 0xFFFF before the first key pair
    ZVTTLSV13PeerSupportedGroupsList d_peerSupportedGroups;

    // Tickets, names and staples
    std::uint16_t d_selectedIdentity = 0;    // the accepted ticket
    bool d_serverNameMatched = false;        // server: the current ClientHello names one of our hosts
    bool d_isClientStapleRequested = false;  // server: in its last CertificateRequest
    ZVTBuffer d_requestedStatusExtensions;   // client: OCSP request extensions of a CertificateRequest

    // Server, after the handshake: data from a new Certificate, until the client's Finished has proven it.
    ZVTBuffer d_unprovenPeerCertificate, d_unprovenPeerChain, d_unprovenHostConstraints;

    SSLHandle* d_engine;
    // Created in this order.
    std::shared_ptr<tls13SequencerProcessor> d_sequencer;
    std::shared_ptr<tls13AlertProcessor> d_alertProcessor;
    std::shared_ptr<tls13RecordProcessor> d_recordProcessor;
    std::shared_ptr<tls13CryptoProcessor> d_cryptoProcessor;
    std::shared_ptr<tls13KeyUpdateProcessor> d_keyUpdateProcessor;
    std::shared_ptr<tls13FlightProcessor> d_flightProcessor;

    bool d_sendCCS = false;  // send one dummy ChangeCipherSpec

    // Post-quantum mode, between a Certificate with two chains and its CertificateVerify. Without a key, the messages of that direction are plain.
    ZVTKeyRecord* d_ownPqcKeyRecord = nullptr;
    std::optional<ZVTKRYKey> d_peerPqcPublicKey;
    bool d_arePeerCertificatesBound = false;

    // The operations of a connection. All except `handshake` throw Code::wrongState until the handshake is complete. If an operation blocks, it
    // throws its event or returns its code, and has to be called again.
    int handshake();                                           // returns 0, or the code of the alert that has ended it
    int send(const std::uint8_t* data, int length);            // returns what record/sending.h describes
    int receive(std::uint8_t* buffer, int length, bool peek);  // length 0 only returns how much data is waiting
    void close();
    void keyUpdate();
    void sendTicket();
    void sendPostHskCertificateRequest();

    void save(ZVTASNCBuffer message);  // saves the message for the older engine, which may have to continue from here
    // REPLACES the crypto processor and its secrets: keep no reference across a hello.
    void createCryptoProcessor(std::uint32_t suite);
    [[noreturn]] void fallback(TLSV13Handshake& hello);  // hands the connection to the older engine, with the hello and everything after it
    bool getSendCCS();                                   // resets the flag; returns true at most once per connection
    void setSendCCS(bool wanted) { d_sendCCS = d_sendCCS || wanted; }
    void noteIdleRecord();  // a record or message without progress for the current call; sends unexpected_message if there are too many

    const std::shared_ptr<tls13AlertProcessor>& getAlertProcessor() const { return d_alertProcessor; }
    const std::shared_ptr<tls13RecordProcessor>& getRecordProcessor() const { return d_recordProcessor; }
    const std::shared_ptr<tls13FlightProcessor>& getFlightProcessor() const { return d_flightProcessor; }

private:
    std::unique_ptr<tls13Hellos> d_hellos;
    IdleRun d_idleRun;
    bool d_hasSentCCS = false;

    void demandHandshakeComplete(const char* refusal) const;
    bool readApplicationData(std::span<std::uint8_t> room);  // false if none has arrived yet
    void releaseHandshakeMemory();
    void takeMessages();
    void takeMessage(std::unique_ptr<TLSV13Handshake> message);
    void runPostHandshake();
    void sendMessage(TLSV13Handshake& message);
};
