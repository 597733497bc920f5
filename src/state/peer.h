#pragma once

#include <cstdint>
#include <optional>

#include "cms/base/buffer.h"
#include "cms/base/text.h"
#include "state/forward.h"

// Who is at the other end, and on which terms: all that the application is told of a handshake.
//
// While a handshake runs, the session and the engine hold what the peer claims. No getter reads those. They read this record, which is replaced as a
// whole when the peer's Finished is good.
struct PeerRecord {
    ZVTASNCBuffer getCertificate() const;  // DER; empty: none

    ZVTBuffer chain;                    // chain form, as it came; a resumed session has none
    ZVTBuffer certificateWithoutChain;  // the session's; not kept a second time where the chain has it
    ZVTBuffer hostConstraints;          // of the certificate's path; mostly empty
    bool isResumed = false;
    ZVTString sessionId, sessionPeerId;                   // in Base64, with a closing NUL
    ZVTString requestedServerName;                        // server: what the client asked for, with a closing NUL
    ZVTBuffer serverName;                                 // the name agreed
    std::optional<ZVTBuffer> nextProtocol, alpnProtocol;  // none is not the same as empty
    std::uint32_t suite = 0;
    bool encryptThenMac = false, extendedMasterSecret = false, longTermSupport = false;
};

// What the running handshake has learnt so far.
PeerRecord getClaimedPeer(const SSLHandle& engine);

// The peer's Finished is good: its claims become what is reported. Due before the session goes into a cache.
void provePeer(SSLHandle& engine);

// TLS 1.3 names a session when its first ticket is made or comes, which is after the Finished.
void noteSessionId(SSLHandle& engine);

// Whether getters have something to tell: also while a handshake or an operation waits to be taken up again, once there is a proven peer.
bool isRunning(const SecureSocHandle& connection);

// For the getters: the peer of the last complete handshake, an empty record before the first. Inside a certificate callback, the peer in question.
const PeerRecord& getReportedPeer(const SSLHandle& engine);
