#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/buffer.h"
#include "cms/base/text.h"
#include "state/forward.h"

// Who the peer is, and what was agreed with it: everything that the application is told about a handshake.
//
// While a handshake runs, the session and the engine hold what the peer claims. Getters never read those claims. They read this record, which is
// replaced as a whole when the peer's Finished has been verified.
struct PeerRecord {
    ZVTASNCBuffer getCertificate() const;  // DER; empty: none

    ZVTBuffer chain;                    // chain form, as it came; after a resumption, from an earlier handshake of this connection, or empty
    ZVTBuffer certificateWithoutChain;  // the certificate of a resumed session; counts only if `chain` is empty
    ZVTBuffer hostConstraints;          // the name constraints on the certificate's path; usually empty
    bool isResumed = false;
    ZVTString sessionId, sessionPeerId;                   // in Base64, with a closing NUL
    ZVTString requestedServerName;                        // server: what the client asked for, with a closing NUL
    ZVTBuffer serverName;                                 // the name agreed
    std::optional<ZVTBuffer> nextProtocol, alpnProtocol;  // not set: none was chosen; a name can be empty
    std::uint32_t suite = 0;
    bool encryptThenMac = false, extendedMasterSecret = false, longTermSupport = false;
};

// What the current handshake has learnt so far.
PeerRecord getClaimedPeer(const SSLHandle& engine);

// Call this when the peer's Finished has been verified, and before the session goes into a cache. From then on, its claims are reported.
void provePeer(SSLHandle& engine);

// Call this when a ticket is created or received: a TLS 1.3 session gets its ID with its first ticket, after the Finished.
void noteSessionId(SSLHandle& engine);

// Whether getters have something to report. Once there is a proven peer, that includes interrupted handshakes and operations.
bool isRunning(const SecureSocHandle& connection);

// For the getters: the peer of the last complete handshake, or an empty record before the first. Inside a certificate callback, the peer being
// judged.
const PeerRecord& getReportedPeer(const SSLHandle& engine);
