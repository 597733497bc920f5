#include <algorithm>

#include "api/connectioncalls.h"
#include "certificate/keys.h"
#include "certificate/peerchain.h"
#include "cms/base/library.h"
#include "cms/base/utility.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "dtls/handle.h"
#include "engine/protocolmanager.h"
#include "engine/resumable.h"
#include "record/recordread.h"
#include "session/sessioncache.h"
#include "sslv2/protocol.h"
#include "state/context.h"
#include "state/environment/algorithms.h"
#include "state/environment/hellos.h"
#include "state/environment/sessions.h"
#include "state/registry.h"
#include "state/states.h"
#include "tls13/protocol.h"

namespace {

// How the engine runs a handshake.

HandshakeMode::Value handshakeModeOf(const SecureSocSettings& settings) {
    switch (settings.sessionType) {
        case ZVT_SERVER_SESSION:
            return HandshakeMode::server;
        case ZVT_SERVER_SESSION_WITH_CL_AUTH:
            return HandshakeMode::serverThatAsks;
        case ZVT_SERVER_SESSION_WITH_CL_AUTH_CRITICAL:
            return HandshakeMode::serverThatRequires;
        default:
            return settings.sslv2HelloEnable ? HandshakeMode::clientWithV2Hello : HandshakeMode::client;
    }
}

// SSLv2 has no hello extensions, so a client that wants one cannot offer SSLv2.
bool wantsHelloExtension(const SecureSocSettings& settings, const EnvironmentHandle& environment) {
    const HelloSettings& hellos = *environment.hellos;
    return hellos.maxFragmentSize != 0 || hellos.extendedRandomSize != 0 || hellos.certStatusRequestEnable ||
           hellos.multipleCertStatusRequestEnable || settings.tcaEnable || environment.sessions->sessionTicketEnable ||
           environment.sessions->newSessionTicketEnable || settings.etmClientEnable || hellos.paddingExtensionEnable ||
           !settings.serverNameRequest.empty() || !settings.serverNameKeyMap.isEmpty() || hellos.clientDeflateEnable ||
           !settings.npnList.getAPIList().empty() || !settings.alpnList.getAPIList().empty();
}

// If the application names no peer, the connection gets a random peer ID, so that no other connection resumes its session.
void settlePeerId(SecureSocHandle& connection) {
    if (!connection.peerId.empty()) {
        traceMessage("peer_id from application");
        return;
    }
    traceMessage("peer_id generated");
    ZVTBuffer id = ZVTKRYUtility::generatePublicRandomData(peerIdSize, &connection.context->algorithmFactory);
    std::ranges::replace(id.span(), 0, ' ');
    connection.peerId = id;
    connection.isPeerIdDrawn = true;
}

// Returns an error only if the handshake cannot do without the key.
int chooseOwnKey(SecureSocHandle& connection, SSLHandle& engine) {
    const int code = cms_setSSLKey(connection.settings.keyLabel, KeyRole{engine.isServer}, engine);
    if (code == 0)
        return 0;
    traceMessage("cms_setSSLKey bad rc", ZVTTraceMask::failure);
    if (!connection.settings.serverNameKeyMap.isEmpty()) {
        traceMessage("postpone eval fail due to SNI");  // the server name from the client will select the key
        return 0;
    }
    const bool hasPreSharedKey = connection.settings.keyLabel.empty() && !connection.environment->algorithms->preSharedKeyLabel.empty();
    return hasPreSharedKey ? 0 : code;
}

// Some old servers may use strong ciphers only if their certificate permits it. So after a handshake with a weak cipher, the client starts another
// one.
int stepUp(SecureSocHandle& connection, SSLHandle& engine) {
    const std::uint32_t strength = engine.write.cipherSpec.Strength;
    const bool isExport = strength == CipherSpec::export40 || strength == CipherSpec::export56;
    if (engine.isServer || !engine.stepUpApproved || !isExport || isSSLv2(engine))
        return 0;
    connection.context->sidCacheManager->Delete(*engine.session);
    engine.session->sessionId.clear();
    engine.session->rehash();
    engine.session->newSession = true;
    connection.settings.cipherSuite.setStepUpCipherSpecs();
    return runEngine([&] { return engine.protocolManager->ReHandshake(); });
}

// Returns the public code for the engine's result. An event is stored in the connection's state, for the next call.
int settleOutcome(SecureSocHandle& connection, int code) {
    if (code == 0) {
        connection.state = ConnectionState::running;
        return ZVT_OK;
    }
    for (const PendingEvent& event : pendingEvents) {
        if (event.code == code)
            connection.state = event.state;
    }
    return old2newerr(code);
}

// A failure of the cryptography, or of the library itself, is more than a failed handshake, so it is also reported as unexpected.
template <class Step>
int runHandshake(Step step) {
    return runEngine([&] {
        try {
            return step();
        } catch (const ZVTException&) {
            const int code = caughtToInternalCode();
            if (code == Code::cryptoFailed || code == Code::internal)
                reportUnexpected();
            return code;
        }
    });
}

// A handshake that stopped without an event cannot be continued, and a new one on the same stream would receive the rest of the old one.
bool isBrokenOff(const SSLHandle& engine, int code) {
    const bool hasMovedNothing = engine.recordHeader[0] == 0 && engine.output.appendedBytes == 0;
    return code == Code::wouldBlock && !hasMovedNothing;
}

int finishHandshake(SecureSocHandle& connection, SSLHandle& engine, int code) {
    if (code == 0)
        code = engine.hasFailed ? Code::wrongState : stepUp(connection, engine);
    if ((code == Code::wantRead || code == Code::wantWrite) && !engine.isUsingNonBlockingHandshakes())
        code = Code::wouldBlock;  // only data transfers have events
    if (isFailure(code) || isBrokenOff(engine, code)) {
        endConnection(connection);
        if (!engine.renegotiating)
            engine.provenPeer.reset();  // a first handshake can still fail after the peer's Finished
        noteEndOfOffer(engine);
    }
    if (code == 0 && !engine.isServer && isWritingItself(connection) && isTLS13(engine))  // a close may find unread tickets there
        engine.knownSocket = SocketUse::ofThisProcess(connection.fd);
    releaseReadBuffer(engine);
    return settleOutcome(connection, code);
}

// Returns an internal code.
int runFirstHandshake(SecureSocHandle& connection, SSLHandle& engine) {
    if (const int code = settlePassThrough(engine); code != 0)
        return code;
    settlePeerId(connection);
    const ZVTBuffer peerId = sessionPeerId(connection.peerId);
    traceMessage([&](std::ostream& out) { out << "PEER_ID: \n" << ZVTUtility::hexdump(peerId); });
    engine.session = std::make_unique<ZvtSSLSession>(engine.isServer, peerId);
    engine.session->isPrivate = !engine.isServer && connection.isPeerIdDrawn;

    if (const int code = chooseOwnKey(connection, engine); code != 0) {
        if (engine.isServer)  // otherwise the client would never learn that its hello gets no answer
            engine.protocolManager->getProtocol()->SendAlert(Alert::fatal, Alert::handshakeFailure);
        return code;
    }
    return engine.protocolManager->Handshake(handshakeModeOf(connection.settings));
}

std::shared_ptr<SSLHandle> makeEngine(SecureSocHandle& connection, std::uint32_t protocols) {
    const bool isServer = connection.settings.sessionType != ZVT_CLIENT_SESSION;
    if ((protocols & ProtocolMask::anyDTLS) != 0)
        return std::make_shared<DTLSHandle>(protocols, &connection, isServer);
    return makeStreamEngine(protocols, &connection, isServer);
}

int startHandshake(SecureSocHandle& connection) {
    const HandshakePlace place(connection);
    if (const std::shared_ptr<SSLHandle> before = connection.sslHandle; before && isGoodbyeOwed(*before))
        runEngine([&] { return before->protocolManager->Close(); });  // the peer may wait for our closing alert before it starts again
    SecureSocSettings& settings = connection.settings;
    const EnvironmentHandle& environment = *connection.environment;
    connection.state = ConnectionState::running;

    const std::uint32_t protocols = usableProtocols(settings, environment, connection.context->providerLimits);
    if (protocols == 0) {
        traceMessage("sslVersionSupported == 0, No Ciphers enabled!");
        return ZVT_ERROR_NO_CIPHERS;
    }

    const std::shared_ptr<SSLHandle> engine = makeEngine(connection, protocols);
    connection.setEngine(engine);
    // A client can reach SSL 2.0 only with a hello in SSLv2 format.
    if ((engine->enabledProtocols & ProtocolMask::SSLV2) != 0 && (engine->isServer || settings.sslv2HelloEnable)) {
        const auto sslv2 = std::make_shared<SSLV2Protocol>(*engine);
        engine->protocolManager->standBy(sslv2, *sslv2);
    }
    return finishHandshake(connection, *engine, runHandshake([&] { return runFirstHandshake(connection, *engine); }));
}

}  // namespace

std::uint32_t usableProtocols(SecureSocSettings& settings, const EnvironmentHandle& environment, const ProviderLimits& limits) {
    constexpr std::uint32_t SSLV2 = ProtocolMask::SSLV2, SSLV3 = ProtocolMask::SSLV3;
    std::uint32_t mask = settings.protocolMask;
    if (mask & ProtocolMask::anyDTLS)  // if DTLS is on, TLS is off, even if no DTLS version has ciphers
        mask &= ProtocolMask::anyDTLS;
    mask &= ~limits.missingVersions;
    limits.applyTo(settings);
    const auto without = [&](std::uint32_t versions) {
        mask &= ~versions;
        settings.sslv2HelloEnable = false;
    };

    for (unsigned i = 0; i < cipherProtocolCount; ++i) {
        const auto protocol = static_cast<CipherProtocol>(i);
        if (!settings.cipherSuite[protocol].empty())
            continue;
        mask &= ~CipherSuite::getProtocolMask(protocol);
        if (protocol >= CipherProtocol::DTLSV10)
            settings.sslv2HelloEnable = false;
    }
    if (mask & ProtocolMask::TLSV12)
        settings.sslv2HelloEnable = false;
    if (mask & ProtocolMask::TLSV13)
        without(SSLV2 | SSLV3);
    if (environment.algorithms->fipsModeProcessing == ZVT_FIPS_MODE_PROCESSING_ON)
        mask &= ~(SSLV2 | SSLV3);

    if (settings.sessionType == ZVT_CLIENT_SESSION) {
        if (wantsHelloExtension(settings, environment))
            without(SSLV2);
        if (environment.hellos->renegotiationIndicationEnable && environment.hellos->renegotiationIndicationRiExtn)
            settings.sslv2HelloEnable = false;
        if (settings.emsClientEnable)
            without(SSLV2 | SSLV3);
    } else {
        if (settings.emsCritical && settings.emsServerEnable)
            without(SSLV2 | SSLV3);
        if (settings.etmCritical && settings.etmServerEnable)
            without(SSLV2);
    }
    return mask;
}

ZVTBuffer sessionPeerId(ZVTASNCBuffer peerId) {
    const unsigned used = std::min(peerId.getLength(), peerIdSize);
    ZVTBuffer id;
    id.resize(peerIdSize - used);
    id.append(peerId.sub(0, used));
    return id;
}

int continueHandshake(SecureSocHandle& connection) {
    using namespace ConnectionState;
    const HandshakePlace place(connection);
    const char* const event = connection.state == wantValidate ? "Validate" : connection.state == wantHandshake ? "Handshake" : "IO";
    const std::shared_ptr<SSLHandle> engine = connection.sslHandle;
    traceMessage([&](std::ostream& out) { out << event << " Event continue" << (engine ? "" : " with bad state - state destroyed elsewhere"); });
    if (!engine || engine->isFailureTold)  // a failed engine may still have to send its alert and report its code
        return ZVT_INVALID_STATE;
    const bool inChainCheck = isInChainCheck(connection.state);
    const int code = runHandshake([&] { return engine->protocolManager->Handshake(); });
    if (inChainCheck && (code == Code::wantValidate || code == Code::wantHandshake))
        return old2newerr(code);  // the chain check maintains the state itself while it runs
    if (engine->renegotiating && isInterruption(code) && !engine->isUsingNonBlockingHandshakes()) {
        connection.state = ConnectionState::running;  // without handshake events, reads and operations continue it
        releaseReadBuffer(*engine);
        return old2newerr(code);
    }
    return finishHandshake(connection, *engine, code);
}

namespace {

int beginOrContinue(SecureSocHandle& connection) {
    if (connection.sslHandle && connection.sslHandle->interruptedOperation != 0)
        return runOperation(connection, connection.sslHandle->interruptedOperation);
    if (isHandshakePending(connection))
        return continueHandshake(connection);
    const SSLHandle* const engine = connection.sslHandle.get();
    const bool isCutOff = connection.handshaker.isGone();                                 // by a fork, while the peer waits for the rest
    const bool isDTLS = (connection.settings.protocolMask & ProtocolMask::anyDTLS) != 0;  // DTLS has no second handshake
    const bool isEstablished = engine != nullptr && engine->provenPeer;
    return connection.getEnding().hasFailed || isCutOff || (isDTLS && isEstablished) ? ZVT_INVALID_STATE : startHandshake(connection);
}

}  // namespace

int zvt_secure_soc_init(void* soc) {
    return guardedCall("zvt_secure_soc_init", Failures::silent, [&]() -> int {
        traceHandle(soc);
        const auto connection = HandleRegistry::instance().connection(soc);
        if (!connection)
            return ZVT_INVALID_HANDLE;
        if (hasLibcryptoGone())
            return ZVT_INVALID_STATE;
        ZVTSSLSOCLocker locker(connection.get());
        return answerBesideClose(connection.get(), beginOrContinue(*connection));
    });
}
