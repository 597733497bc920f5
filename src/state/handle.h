#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "cms/asn1/structures.h"
#include "cms/base/clock.h"
#include "cms/base/process.h"
#include "cms/crypto/algorithms.h"
#include "cms/crypto/key.h"
#include "codec/stream/data.h"
#include "session/session.h"
#include "state/cipherspec.h"
#include "state/ending.h"
#include "state/flight.h"
#include "state/forward.h"
#include "state/peer.h"
#include "state/socketuse.h"
#include "state/states.h"

class zvtsslDissector;
class SSLV3Handshake;

// The protection of one direction. A change of keys assigns a completely new value. TLS 1.3 keeps its keys in its crypto processor instead.
struct Direction {
    CipherSpec cipherSpec;
    std::shared_ptr<KRYContext> protection;  // cipher with its key set once
    std::unique_ptr<ZVTKRYDigestAlgorithm> macContext;
    ZVTBuffer macSecret;                // marked sensitive
    std::uint64_t sequence = 0;         // records under these keys
    std::uint64_t bytes = 0;            // bytes under these keys, for the usage limits
    std::uint32_t compression = 0;      // 0 none, 1 deflate
    bool encryptThenMacActive = false;  // since this direction's ChangeCipherSpec
    bool isWarningDue = false;          // see warnOfLimit
};

// Sealed records waiting for the socket, for all versions of SSL and TLS. Records are appended under the connection lock. One thread at a time drains
// the queue; the others only append. DTLS has a queue of datagrams instead, and uses only `writerInside` and the spare buffers.
class OutputQueue {
public:
    std::vector<ZVTFastBuffer> blockedFragments;  // all sealed records not yet sent
    std::uint32_t writeBufOffset = 0;             // bytes of the first record that are already sent
    std::uint64_t appendedBytes = 0;              // total so far, see hasSent
    zvtThread writerInside;
    bool isAwaited = false;  // reads send these records too: the peer waits for them, or no write may follow

    void append(ZVTFastBuffer&& record);
    // > 0: all sent, or left to the thread that is sending; else the result of the socket. Throws the want-write event when events are on.
    int drain(SecureSocHandle& connection);
    bool writeBlocked() const { return !blockedFragments.empty(); }
    std::uint64_t countUnsentBytes() const;
    bool hasSent(std::uint64_t upTo) const { return appendedBytes - countUnsentBytes() >= upTo; }  // upTo: an earlier value of appendedBytes

    // Sent buffers are reused for the thread's next record. So the steady state allocates nothing, and idle connections hold no buffers.
    static ZVTFastBuffer takeSpare();
    static void giveSpare(ZVTFastBuffer record);
};

// The beginning of a write, as far as it is already sealed. A repeated write starts with the same bytes again, which must not be sealed twice.
struct SealedWrite {
    std::uint32_t length = 0;
    std::size_t mark = 0;  // hash of these bytes, to recognise them
    bool operator==(const SealedWrite&) const = default;
};

// State that lasts for one handshake. SSLHandle::Reset replaces it before the next one, so that nothing is left over.
struct HandshakeData {
    std::int64_t begunAt = ZVTClock::getSteadyTime();

    // Messages
    std::bitset<256> receivedTypes;                       // types of the messages received so far
    std::uint8_t lastSentType = 0, lastReceivedType = 0;  // 0: none yet
    bool tls13FallbackPending = false;   // the TLS 1.3 engine has read the hello of an older version, which waits for the state machine
    ZVTFastBuffer handshakeBuffer;       // the transcript: the messages of this handshake, sent and received, in order
    ZVTFastBuffer postFinishedMessages;  // a NewSessionTicket that enters the transcript after the client's Finished

    // Hellos
    std::array<std::uint8_t, 32> clientRandom{}, serverRandom{};
    ZVTBuffer clientExtendedRandom, serverExtendedRandom;  // appended to the randoms for the master secret
    ZVTBuffer client_server_hello_hash;                    // for long-term support and DHE_PSK
    std::uint32_t paddingLength = 200;                     // length of the ClientHello so far, for the padding extension
    std::uint32_t negotiatedCipher = 0;                    // the two-byte suite; SSLv2: the kind
    CipherSpec pendingCipherSpec;                          // negotiated, and in force with the next keys
    std::uint32_t pendingCompression = 0;                  // negotiated, and in force with the next keys

    // Extensions
    std::vector<std::uint16_t> offeredExtensions;  // client: the types in its hello, see noteOffers
    ZVTBuffer agreedServerName;                    // from these hellos; a session that was looked up may hold another
    bool fragmentLengthAgreed = false;             // by these hellos; a session that was looked up may hold another length
    bool renegotiationScsvReceived = false;
    bool emsOffered = false, emsNegotiated = false;  // a server sets both when it agrees
    bool etmOffered = false, etmNegotiated = false;  // for records, encryptThenMacActive counts
    bool ltsOffered = false, ltsNegotiated = false;
    bool npnExtensionSent = false, npnReplyReceived = false;
    bool alpnRequested = false, alpnNegotiated = false;

    // Resumption
    bool ticketExtensionReceived = false, clientTicketExpected = false;  // a ticket is promised: by this server; to this client
    bool ticketKept = false;                                             // client: a ticket has come, and is stored in the session
    ZVTBuffer offeredSessionId;       // client: ID of the session offered in the hello, until the handshake is complete
    ZVTBuffer peerCertificateBefore;  // the session's peer certificate before the look-up; see ZvtSSLSession::forgetResumption
    ZVTBuffer peerIdBefore;           // server: the session's peer ID before the look-up; restored if the session found is not resumed
    ZVTBuffer resumedServerName;      // server: the name stored in the session found, before the hello's own server_name is read

    // Key exchange
    std::vector<std::uint32_t> sharedList;  // server: groups that both sides support, in the client's order
    std::uint32_t selectedNamedGroup = 0;
    bool eccSuitesAllowed = false;                       // the offered suites need the EC extensions
    std::optional<ZVTKRYKey> keyHolder;                  // ephemeral; server: its own private key; client: the server's public key
    std::shared_ptr<ZVTRSATempKeyPair> temporaryRsaKey;  // export suites: public key for the client, private key for the premaster secret
    KeyMaterial keyMaterial;

    // Signatures, as (hash, signature)
    std::vector<std::pair<std::uint32_t, std::uint32_t>> peerSignatureAlgorithms;       // server: those of the ClientHello
    std::vector<std::pair<std::uint32_t, std::uint32_t>> certificateRequestAlgorithms;  // client: those of the CertificateRequest
    std::vector<std::pair<std::uint32_t, std::uint32_t>> offeredSignatureAlgorithms;    // client: those of its hello, schemes of TLS 1.3 included

    // Certificates. Getters report them only once the handshake is complete, or inside a certificate callback: see PeerRecord
    ZVTBuffer peerCertificateChain;          // chain form: u24 length and DER for each, leaf first, no total
    std::optional<ZVTKRYKey> peerPublicKey;  // from the peer's certificate
    bool certificateRequested = false;       // server: it asks for a certificate; client: a CertificateRequest was accepted
    bool certificateOwed = false;            // a client certificate is expected; together with certificateRequested, a CertificateVerify follows
    bool clientCertificateReceived = false;  // server: a non-empty one came

    // Staples
    bool statusRequestAccepted = false, statusRequestV2Accepted = false;          // the peer asked for an OCSP answer and gets one
    bool statusRequestAcknowledged = false, statusRequestV2Acknowledged = false;  // client: the server promised a CertificateStatus
    bool statusRequestSent = false;                                               // this side has asked for a staple
    bool certificateStatusDue = false;       // client: the server's chain has come, but its check waits for the promised CertificateStatus
    ZVTBuffer statusRequestExtensions;       // OCSP request extensions in the ClientHello's status_request
    ZVTBuffer multiStatusRequestExtensions;  // OCSP request extensions in the ClientHello's status_request_v2
};

// The engine of a connection, one for all versions up to TLS 1.3. Protocol objects come and go; the state is kept here. The members of this class
// last as long as the connection. Never copied. The code for TLS 1.2 and older versions calls the engine `shp`.
class SSLHandle : public HandshakeData, public Ending {
public:
    // The result can only judge chains. To speak a protocol it needs a manager: see makeStreamEngine and DTLSHandle.
    static std::shared_ptr<SSLHandle> Create(std::uint32_t protocolMask, SecureSocHandle* connection, bool isServer);
    SSLHandle(std::uint32_t protocolMask, SecureSocHandle* connection, bool isServer);
    SSLHandle(const SSLHandle&) = delete;
    SSLHandle& operator=(const SSLHandle&) = delete;
    virtual ~SSLHandle();

    // Owners
    SecureSocHandle* connection;  // valid as long as the caller holds the connection
    ZVTContext* context;          // kept alive by the connection
    std::shared_ptr<SSLProtocolManager> protocolManager;

    // Role and version
    bool isServer;
    std::uint32_t enabledProtocols;  // versions still possible; only loses bits
    ProtocolVersion version;         // in use; (0,0) none yet
    ProtocolVersion helloVersion;    // up to TLS 1.2: version field of the ClientHello; goes into the RSA premaster secret
    bool fellBackFromTLS13 = false;  // never cleared; makes the ServerHello carry the downgrade mark

    // Progress
    std::uint32_t state = state_Initial;  // changed by ChangeState, and directly in SSLv2
    int interruptedOperation = 0;         // the ZVT_SOC_ operation that has started but not yet returned 0
    std::uint64_t operationEnd = 0;       // position of its last message's end in the output; 0: not everything is sealed yet

    // Session
    bool newSessionDemanded = false;         // server: resumes nothing until a full handshake is complete
    bool keepsNoSession = false;             // the session must not enter the cache or a ticket, for example because the application has ended it
    std::unique_ptr<ZvtSSLSession> session;  // set before the first handshake, reused by a renegotiation

    // Identities
    ZVTKeyRecord* localKeyRecord = nullptr;  // own key, in the key vector of context or connection
    std::optional<PeerRecord> provenPeer;    // from the last complete handshake; set by provePeer alone
    bool clientAuthRequired = false;         // server: no certificate, no connection
    bool clientAuthPassThrough = false;      // chain checks return 0 at once
    bool stepUpApproved = false;             // by the server's certificate

    // Names. They are kept until the hellos of a renegotiation replace them.
    ZVTString serverName;                                                 // server: the name that the client has asked for, with one closing NUL
    std::optional<ZVTBuffer> selectedNextProtocol, selectedALPNProtocol;  // not set: none was chosen; a name can be empty

    // Renegotiation
    bool renegotiating = false;
    bool hasRenegotiated = false;                  // from the first renegotiation on; never cleared
    bool renegotiation_protected = false;          // the peer takes part in secure renegotiation
    ZVTBuffer clientVerifyData, serverVerifyData;  // the last Finished values, for renegotiation_info

    // Record protection
    Direction read, write;
    std::unique_ptr<ZVTKRYCompressionAlgorithm> recordCompressor;  // the state of both outlasts a change of keys
    std::unique_ptr<ZVTKRYDecompressionAlgorithm> recordDecompressor;

    // Input
    zvtsslData handshakeMessages;  // received handshake bytes not yet cut into messages
    std::array<std::uint8_t, 5> recordHeader{};
    bool recordHeaderPresent = false;
    ZVTFastBuffer readBuffer;                   // the record being read, opened in place; an idle connection has none
    std::uint32_t readBufferUsed = 0;           // number of its bytes that may hold plaintext
    std::span<const std::uint8_t> undelivered;  // TLS 1.3: application data, in place in the last opened record
    // Inside readBuffer: one complete handshake message, or the rest of another record's content. Delivery of application data only advances the
    // pointer: the delivered plaintext stays where it is until releaseReadBuffer wipes it.
    std::uint8_t* recordData = nullptr;
    std::uint32_t recordLength = 0;
    std::uint32_t readBufOffset = 0;           // bytes of an unfinished record already read; kept across want-read
    zvtThread readerInside, readAwaitingTurn;  // managed by ReadingTurn
    zvtsslData keptInput;                      // application data that arrived while a write ran a handshake; reads return it first
    zvtThread lastReadThread;                  // of the application's last read
    SocketUse knownSocket;                     // TLS 1.3: the socket that brought a client's handshake, or the peer's closing alert
    // Set while application data waits for a read, after a write or an operation has come across it and left it in place.
    std::optional<std::chrono::steady_clock::time_point> readDueSince;

    // Output
    OutputQueue output;
    TLSV10HandshakeFlight handshakeFlight{this};  // decides when the records of a handshake may be sent
    std::vector<ZVTFastBuffer> pendingData;       // with I/O events: application data accepted while a handshake runs
    std::uint32_t maxRecordPlaintext = 15384;     // most application bytes in one record
    SealedWrite sealedWrite;                      // of an interrupted application write; when it is repeated, it continues after these bytes
    bool isWriteCut = false;                      // the latest application write is not sealed to its end
    bool hasWriteFailed = false;                  // the peer may get only a part of the latest write, so no other may follow
    zvtThread lastWriteThread;                    // of the application's last write
    // Set while ZVT_SOC_SHUTDOWN waits for lastWriteThread to repeat an interrupted write.
    std::optional<std::chrono::steady_clock::time_point> repetitionDueSince;

    // Call one of these for every alert, in all versions. noteReceivedAlert returns whether the alert ends the connection: a closing alert does,
    // other warnings do not.
    void noteSentAlert(AlertRecord alert);
    [[nodiscard]] bool noteReceivedAlert(AlertRecord alert);
    // Client: call this when either side has refused the handshake. The offered session would be refused the next time too.
    void forgetOfferedSession();

    void Reset();                                                       // before each new handshake
    void setCurrentRecordFromHandshake(const SSLV3Handshake& message);  // appends it to handshakeMessages
    void decodeCurrentRecord(zvtsslDissector& codec);
    virtual bool holdsInput() const;   // data in readBuffer, so the buffer cannot be returned to the thread
    virtual bool holdsOutput() const;  // bytes that the transport has not taken yet

    // Type 0 none, 1 RSA and RSA-PSS, 2 DSA, 3 EC.
    virtual void getLocalCertificateKeyInfo(std::uint32_t& type, std::uint32_t& bits, ZVTASNECParameters& curve, ZVTASNx509Extensions& extensions);
    // Hash 1 to 6, as in signature pairs, or 0 for any other; and whether it is a SHA-3 hash. The rest comes from getLocalCertificateKeyInfo.
    void getLocalCertificateSignatureInfo(std::uint32_t& hash, bool& sha3, std::uint32_t& type, std::uint32_t& bits, ZVTASNECParameters& curve,
                                          ZVTASNx509Extensions& extensions);
    bool isUsingNonBlockingHandshakes() const;
    bool isQueueingHandshakeFlight() const;
    bool isServerTicketRequested() const;
    bool isTicketExtensionWanted() const;
};
