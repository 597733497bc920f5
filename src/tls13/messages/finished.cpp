// The Finished messages. When the peer's Finished has been verified, the peer's identity is proven.

#include "certificate/agents.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/chains.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/messageprocessor.h"

// The tickets issued so far belong to the peer's previous identity. They may name the session by its ID, so a new certificate needs a new ID and new
// secrets.
static void partFromEarlierTickets(SSLHandle& engine) {
    ZvtSSLSession& session = *engine.session;
    session.masterSecret.clear();
    if (!session.sessionId.empty())
        session.generateSessionID();
}

void tls13Finished::encode(TLSV13Handshake& message) {
    TLSV13Finished finished;
    finished.verify_data.setValue(owner.d_cryptoProcessor->finishedVerify());
    writeBody(message, HandshakeType::finished, finished);
}

void tls13Finished::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::finished);
    if (!equalInConstantTime(message.hs_body.getValue(), owner.d_cryptoProcessor->finishedVerifyDecode()))
        refuse(Alert::decryptError, Code::badMessage);
    if (!owner.d_unprovenPeerCertificate.empty()) {
        if (!(owner.d_unprovenPeerCertificate == engine.session->peerCertificate))
            partFromEarlierTickets(engine);
        engine.session->peerCertificate = std::exchange(owner.d_unprovenPeerCertificate, {});
        engine.peerCertificateChain = std::exchange(owner.d_unprovenPeerChain, {});
        engine.session->peerHostConstraints = std::exchange(owner.d_unprovenHostConstraints, {});
    }
    provePeer(engine);
    announcePeerCertificate();
}

void tls13Finished::announcePeerCertificate() {
    SecureSocHandle& soc = *engine.connection;
    const EnvironmentHandle& environment = *soc.environment;
    if (!environment.chains->peerCertReadyCallbackSet || !environment.chains->peerCertReadyAgent ||
        (engine.isServer && !engine.clientCertificateReceived))
        return;
    traceMessage("Calling peer cert ready callback");
    const std::shared_ptr<ZVTBuffer> userData = soc.userData;
    environment.chains->peerCertReadyAgent->notify(&soc, userData ? userData->getValue() : nullptr);
}
