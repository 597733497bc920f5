#pragma once

#include <utility>

#include "certificate/list.h"
#include "state/connection.h"
#include "state/handle.h"
#include "state/peer.h"

// While a certificate callback runs, the getters describe the chain that it has to decide on, although the peer has not proven anything yet. The
// callback runs under the connection's lock, so no other thread sees that. Without a chain, the getters work as usual.
class PeerInQuestion {
public:
    PeerInQuestion(const SSLHandle& engine, const SSLCertificateList& chain, const ZVTBuffer& hostConstraints)
        : d_connection(*engine.connection), d_before(d_connection.peerInQuestion) {
        if (chain.empty())
            return;
        if (engine.session)
            d_peer = getClaimedPeer(engine);
        d_peer.chain = chain.getChain();
        d_peer.hostConstraints = hostConstraints;
        d_connection.peerInQuestion = &d_peer;
    }
    ~PeerInQuestion() { d_connection.peerInQuestion = d_before; }
    PeerInQuestion(const PeerInQuestion&) = delete;
    PeerInQuestion& operator=(const PeerInQuestion&) = delete;

private:
    SecureSocHandle& d_connection;
    const PeerRecord* d_before;
    PeerRecord d_peer;
};
