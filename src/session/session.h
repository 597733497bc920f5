#pragma once

#include <cstdint>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// What a handshake has agreed and a later one may take up again. Every connection owns one; caches and tickets hold copies.
struct SSLSessionData {
    // An empty buffer that wipes whatever will stand in it.
    static ZVTBuffer secret() {
        ZVTBuffer buffer;
        buffer.setSensitiveData();
        return buffer;
    }

    ZVTBuffer sessionId;                // up to 32 bytes, 16 for SSLv2; the key of a server session
    ZVTBuffer peerId;                   // 16 bytes that stand for the peer; the key of a client session
    ZVTBuffer masterSecret = secret();  // 48 bytes; in TLS 1.3 an encoded TLSV13MasterSecrets list
    ZVTBuffer keyArg = secret();        // SSLv2 only
    ZVTBuffer peerCertificate;          // the peer's own certificate, DER; empty: none
    ZVTBuffer peerHostConstraints;      // of that certificate's path, which a resumption does not see again; mostly empty
    ZVTBuffer localCertificateDigest;   // of the own certificate; when it has changed, the session is not resumed
    ZVTBuffer cipherSpec;               // 00, high and low byte of the suite
    std::uint32_t majorVersion = 0;     // 2: SSLv2 cache, 3: all others; with any other value a session is neither found nor stored
    std::uint32_t minorVersion = 0;

    bool newSession = true;  // a full handshake; false: resumed. It can change while hellos are read
    bool isServerSession = false;
    bool isPrivate = false;          // client: nobody but this connection can name it, so no cache finds or keeps it
    bool valid = true;               // cleared once the session was found expired
    std::int64_t expiryTime = 0;     // by the steady time; 0: not to be resumed
    std::int64_t latestExpiry = 0;   // set by the full handshake: no ticket takes expiryTime beyond it; 0: not set
    std::uint32_t hash = 0;          // of the key
    std::uint32_t serialNumber = 0;  // of the object in this process; copies keep it

    // Results of the hello extensions
    std::uint32_t maxFragmentLength = 16384;
    ZVTBuffer requestedServerName;     // client: the name asked for
    ZVTBuffer serverNameAcknowledged;  // the name agreed
    bool serverNameCritical = false;
    std::uint32_t extendedRandomSize = 0;
    bool extendedRandomCritical = false;
    bool statusRequestOffered = false;
    ZVTBuffer signatureAlgorithms;  // pairs the client sent, without headers
    std::uint32_t compressionMethod = 0;
    bool ticketSession = false;       // tickets are in use
    bool tls13TicketSession = false;  // `ticket` is an encoded TLSV13ClientSideNewSessionTicket store
    ZVTBuffer ticket = secret();      // client: the whole NewSessionTicket body, or that store
    bool encryptThenMac = false;
    bool extendedMasterSecret = false;
    bool longTermSupport = false;
};

class ZvtSSLSession : public SSLSessionData {
public:
    explicit ZvtSSLSession(bool isServerSession, const ZVTBuffer& peerId = {});

    // The ID of a server session, the peer ID of a client session: what caches find a session by.
    const ZVTBuffer& key() const { return isServerSession ? sessionId : peerId; }
    void rehash();  // due after every change of the key
    std::uint32_t Hash() const { return hash; }

    bool operator==(const ZvtSSLSession& other) const;  // equal keys, chosen by the role of this one
    // Equal keys and equal roles. Without the second, the far end of a client session could come back as a client of ours, since it
    // knows the session's ID and master secret.
    bool Compare(const ZvtSSLSession& other) const { return isServerSession == other.isServerSession && *this == other; }
    bool Valid();  // not yet expired; once false, it stays false

    void expireBy(std::int64_t time);            // sets expiryTime, at most to latestExpiry and to the end of the peer's certificate
    std::int64_t getPeerCertificateEnd() const;  // epoch seconds; the largest number when there is none

    void generateSessionID();
    // For every resumption that does not take place: nothing of the session found may speak for the peer of the full handshake that
    // follows. `peerCertificateBefore` stood in this session before the look-up; a renegotiation compares with it.
    void forgetResumption(const ZVTBuffer& peerCertificateBefore);

    ZVTString getSessionIDBase64() const;  // with one closing NUL, like the next; empty for an empty ID
    ZVTString getPeerIDBase64() const;
};
