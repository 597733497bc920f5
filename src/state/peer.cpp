#include "state/peer.h"

#include "cms/base/memory.h"
#include "codec/stream/fields.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/handle.h"
#include "state/states.h"

namespace {

const PeerRecord& getProvenPeer(const SSLHandle& engine) {
    static const PeerRecord* const nobody = new PeerRecord;  // never destroyed: exit handlers may still ask
    return engine.provenPeer ? *engine.provenPeer : *nobody;
}

// A session that was looked up but not resumed must not leave its server name in the new session of this handshake.
void settleSession(SSLHandle& engine) {
    ZvtSSLSession& session = *engine.session;
    // TLS 1.3 negotiates the name in every handshake, older versions once per session.
    if (session.newSession || engine.version == ProtocolVersion{3, 4})
        session.serverNameAcknowledged = engine.agreedServerName;
}

}  // namespace

ZVTASNCBuffer PeerRecord::getCertificate() const {
    if (chain.empty())
        return certificateWithoutChain;
    constexpr unsigned lengthSize = 3;
    const ZVTASNCBuffer entries = chain;
    zvtsslData length(entries.sub(0, lengthSize));
    return entries.sub(lengthSize, peekNumber(length, lengthSize));
}

PeerRecord getClaimedPeer(const SSLHandle& engine) {
    const ZvtSSLSession& session = *engine.session;
    return {.chain = engine.peerCertificateChain,
            .certificateWithoutChain = engine.peerCertificateChain.empty() ? session.peerCertificate : ZVTBuffer(),
            .hostConstraints = session.peerHostConstraints,
            .isResumed = !session.newSession,
            .sessionId = session.getSessionIDBase64(),
            .sessionPeerId = session.getPeerIDBase64(),
            .requestedServerName = engine.serverName,
            .serverName = session.newSession ? engine.agreedServerName : session.serverNameAcknowledged,
            .nextProtocol = engine.selectedNextProtocol,
            .alpnProtocol = engine.selectedALPNProtocol,
            .suite = engine.negotiatedCipher,
            .encryptThenMac = engine.etmNegotiated,
            .extendedMasterSecret = engine.emsNegotiated,
            .longTermSupport = engine.ltsOffered && engine.ltsNegotiated};
}

void provePeer(SSLHandle& engine) {
    settleSession(engine);
    PeerRecord peer = getClaimedPeer(engine);
    if (const PeerRecord& before = getProvenPeer(engine); peer.chain.empty() && peer.getCertificate() == before.getCertificate())
        peer.chain = before.chain;  // the peer is the same, and has not sent its chain again
    engine.provenPeer = std::move(peer);
    // Forget the new ID too, because a restarted server may assign old ones again.
    for (const ZVTBuffer* const id : {&engine.offeredSessionId, &engine.session->sessionId})
        engine.context->sidCacheManager->unansweredOffers.forget(*id);
    discard(engine.offeredSessionId);
}

void noteSessionId(SSLHandle& engine) {
    if (engine.provenPeer)
        engine.provenPeer->sessionId = engine.session->getSessionIDBase64();
}

bool isRunning(const SecureSocHandle& connection) {
    const SSLHandle* const engine = connection.sslHandle.get();
    return connection.state == ConnectionState::running || (engine != nullptr && engine->provenPeer);
}

const PeerRecord& getReportedPeer(const SSLHandle& engine) {
    const PeerRecord* const inQuestion = engine.connection->peerInQuestion;
    return inQuestion != nullptr ? *inQuestion : getProvenPeer(engine);
}
