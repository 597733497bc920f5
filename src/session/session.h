#pragma once

#include <cstdint>

#include "cms/base/buffer.h"
#include "cms/base/text.h"

// What a handshake has agreed on, and a later one may resume. Every connection owns one session; caches and tickets hold copies.
struct SSLSessionData {
    // An empty buffer that wipes its later contents.
    static ZVTBuffer secret() {
        ZVTBuffer buffer;
        buffer.setSensitiveData();
        return buffer;
    }

    ZVTBuffer sessionId;                // up to 32 bytes, 16 for SSLv2; the key of a server session
    ZVTBuffer peerId;                   // 16 bytes that identify the peer; the key of a client session
    ZVTBuffer masterSecret = secret();  // 48 bytes; in TLS 1.3 an encoded TLSV13MasterSecrets list
    ZVTBuffer keyArg = secret();        // SSLv2 only
    ZVTBuffer peerCertificate;          // the peer's own certificate, DER; empty: none
    ZVTBuffer peerHostConstraints;      // the name constraints on that certificate's path, which a resumption does not see again; usually empty
    ZVTBuffer localCertificateDigest;   // of the own certificate; if it has changed, the session is not resumed
    ZVTBuffer cipherSpec;               // 00, high and low byte of the suite
    std::uint32_t majorVersion = 0;     // 2: SSLv2 cache, 3: all others; a session with any other value is neither found nor stored
    std::uint32_t minorVersion = 0;

    bool newSession = true;  // true: full handshake; false: resumed. Can change while the hellos are read
    bool isServerSession = false;
    bool isPrivate = false;          // client: only this connection may resume it, so caches neither find nor keep it
    bool valid = true;               // cleared when the session is found expired
    std::int64_t expiryTime = 0;     // by the steady time; 0: not to be resumed
    std::int64_t latestExpiry = 0;   // set by the full handshake: no ticket extends expiryTime beyond it; 0: not set
    std::uint32_t hash = 0;          // of the key
    std::uint32_t serialNumber = 0;  // makes the IDs of SSLv2 sessions unique within this process

    // Results of the hello extensions
    std::uint32_t maxFragmentLength = 16384;
    ZVTBuffer requestedServerName;     // client: the name it asked for
    ZVTBuffer serverNameAcknowledged;  // the name agreed
    bool serverNameCritical = false;
    std::uint32_t extendedRandomSize = 0;
    bool extendedRandomCritical = false;
    bool statusRequestOffered = false;
    ZVTBuffer signatureAlgorithms;  // pairs the client sent, without headers
    std::uint32_t compressionMethod = 0;
    bool ticketSession = false;       // tickets are in use
    bool tls13TicketSession = false;  // `ticket` is an encoded TLSV13ClientSideNewSessionTicket store
    ZVTBuffer ticket = secret();      // client: the whole NewSessionTicket body, or the store of tls13TicketSession
    bool encryptThenMac = false;
    bool extendedMasterSecret = false;
    bool longTermSupport = false;
};

class ZvtSSLSession : public SSLSessionData {
public:
    explicit ZvtSSLSession(bool isServerSession, const ZVTBuffer& peerId = {});

    // The key by which caches find a session: the ID of a server session, the peer ID of a client session.
    const ZVTBuffer& key() const { return isServerSession ? sessionId : peerId; }
    void rehash();  // call this after every change of the key
    std::uint32_t Hash() const { return hash; }

    bool operator==(const ZvtSSLSession& other) const;  // compares the keys, chosen by the role of this session
    // Compares keys and roles. Without the role, the peer of a client session could resume it as a client of ours, because it knows the session's ID
    // and master secret.
    bool Compare(const ZvtSSLSession& other) const { return isServerSession == other.isServerSession && *this == other; }
    bool Valid();  // not yet expired; once false, it stays false

    void expireBy(std::int64_t time);            // sets expiryTime, but not beyond latestExpiry or the end of the peer's certificate
    std::int64_t getPeerCertificateEnd() const;  // epoch seconds; the largest number if there is none

    void generateSessionID();
    // Call this whenever a session found is not resumed: nothing in it may vouch for the peer of the full handshake that follows.
    // `peerCertificateBefore` is the certificate in this session before the lookup; a renegotiation compares with it.
    void forgetResumption(const ZVTBuffer& peerCertificateBefore);

    // Both texts end with one NUL, but are empty for an empty ID.
    ZVTString getSessionIDBase64() const;
    ZVTString getPeerIDBase64() const;
};
