#include <algorithm>
#include <chrono>
#include <span>

#include "api/connectioncalls.h"
#include "certificate/keys.h"
#include "cms/base/presence.h"
#include "codec/codes.h"
#include "engine/protocolmanager.h"
#include "record/sending.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment/sessions.h"
#include "state/frame.h"
#include "state/registry.h"
#include "state/states.h"

namespace {

int useSecondKey(SecureSocHandle&, SSLHandle& engine) {
    ZVTKeyRecord* const inUse = engine.localKeyRecord;
    int code = cms_setSSLKey("second", KeyRole{engine.isServer}, engine);
    if (code == 0 && engine.localKeyRecord == nullptr)  // acceptable for a client's handshake, but not here
        code = Code::noSuchLabel;
    if (code != 0)
        engine.localKeyRecord = inUse;
    return code;
}

bool isRenegotiating(const SSLHandle& engine) {
    return engine.state > state_Connect;
}

// The running session, as caches identify it. During a renegotiation, a server's session already has the ID from the client's hello, which proves
// nothing yet. So its ID comes from the proven peer.
ZvtSSLSession getRunningSession(const SSLHandle& engine) {
    if (!engine.isServer || !isRenegotiating(engine) || !engine.provenPeer)
        return *engine.session;
    const std::string_view id = engine.provenPeer->sessionId.c_str();  // without its NUL
    return serverSession(ZVTASNCBuffer(id));
}

int forgetSession(SecureSocHandle& connection, SSLHandle& engine) {
    ZvtSSLSession running = getRunningSession(engine);
    connection.context->sidCacheManager->Delete(running);
    if (!(running == *engine.session))  // the session that a renegotiation is about to resume
        connection.context->sidCacheManager->Delete(*engine.session);
    if (engine.session->isPrivate)
        engine.session->expiryTime = 0;
    if (isTLS13(engine))
        engine.keepsNoSession = true;  // tickets can come at any time
    return ZVT_OK;
}

int invalidateSession(SecureSocHandle& connection, SSLHandle& engine) {
    forgetSession(connection, engine);
    ZvtSSLSession& session = *engine.session;
    if (engine.isServer) {
        session.generateSessionID();
        return ZVT_OK;
    }
    engine.keepsNoSession = true;  // all invalidated sessions share the peer ID that is set below
    session.ticket.clear();
    session.sessionId.clear();
    session.peerId.resize(peerIdSize);
    for (unsigned i = 0; i < peerIdSize; ++i)
        session.peerId.assignAt(i, static_cast<unsigned char>(i));
    session.rehash();
    return ZVT_OK;
}

// Resumes an operation whose message an earlier call has sealed. runToTransport sends what is left of it.
int sendRest(SecureSocHandle&, SSLHandle&) {
    return 0;
}

int continueRenegotiation(SecureSocHandle&, SSLHandle& engine) {
    return isRenegotiating(engine) ? engine.protocolManager->ReHandshake() : 0;
}

int renegotiate(SecureSocHandle& connection, SSLHandle& engine) {
    if (isTLS13(engine))
        return engine.protocolManager->KeyUpdate();
    if (isRenegotiating(engine))
        return continueRenegotiation(connection, engine);
    engine.session->newSession = false;
    return engine.protocolManager->ReHandshake();
}

int beginFullHandshake(SSLHandle& engine) {
    engine.session->sessionId.clear();
    engine.session->rehash();
    engine.session->newSession = true;
    return engine.protocolManager->ReHandshake();
}

// A renegotiation that was already under way counts only if it was a full handshake. After a resumption, a client starts another one, and a server
// asks for one when the Finished arrives.
int continueRenegotiationNew(SecureSocHandle& connection, SSLHandle& engine) {
    const int code = continueRenegotiation(connection, engine);
    const bool isStillDue = code == 0 && !engine.isServer && !isTLS13(engine) && engine.provenPeer->isResumed;
    return isStillDue ? beginFullHandshake(engine) : code;
}

int renegotiateNew(SecureSocHandle& connection, SSLHandle& engine) {
    if (isTLS13(engine))
        return renegotiate(connection, engine);
    forgetSession(connection, engine);
    engine.newSessionDemanded = engine.isServer;
    return isRenegotiating(engine) ? continueRenegotiationNew(connection, engine) : beginFullHandshake(engine);
}

// Whether another thread is about to repeat its interrupted write. It has one second for that after the socket becomes writable again; then the write
// counts as abandoned.
bool isRepetitionDue(const SecureSocHandle& connection, SSLHandle& engine) {
    constexpr std::chrono::seconds longestPause(1);
    if (!isWriteOpen(engine) || engine.hasWriteFailed || engine.lastWriteThread == zvtThread::current())
        return false;
    const auto now = std::chrono::steady_clock::now();
    if (!engine.repetitionDueSince || !isReadyToWrite(connection))
        engine.repetitionDueSince = now;
    return now - *engine.repetitionDueSince < longestPause;
}

// Programs with a blocking descriptor repeat the call in a tight loop, so wait a little.
int postponeShutdown(SecureSocHandle& connection) {
    constexpr std::chrono::milliseconds pause(10);
    if (isBlocking(connection) && !connection.lock->isThisThreadInIO())
        awaitOthers(connection, pause);
    return blockedWriteCode(connection);
}

// Sends the closing alert, but only after the whole write of another thread, which is sealed piece by piece if there are no events.
int shutDown(SecureSocHandle& connection, SSLHandle& engine) {
    if (isUsingIoEvents(connection) || engine.closedForSending)
        return engine.protocolManager->Close();
    if (engine.hasWriteFailed && engine.isWriteCut)  // the peer would mistake the part for the whole
        return Code::Engine::ioFailed;
    const bool isUnderWay = bool(connection.activeWriter.load()), isHalted = !isUnderWay && isRepetitionDue(connection, engine);
    if (ZVTPresence::isEndedHere() && (isUnderWay || (isHalted && engine.isWriteCut)))  // no thread is left to finish that write
        return Code::Engine::ioFailed;
    if (isUnderWay || isHalted)
        return postponeShutdown(connection);
    const bool isOthersPart = engine.isWriteCut && engine.lastWriteThread != zvtThread::current();
    return isOthersPart ? Code::Engine::ioFailed : engine.protocolManager->Close();
}

int isSessionCached(SecureSocHandle& connection, SSLHandle& engine) {
    ZvtSSLSession sought = getRunningSession(engine);
    return connection.context->sidCacheManager->Peek(sought) ? ZVT_OK : ZVT_INVALID_SESSION;
}

int sendTicket(SecureSocHandle& connection, SSLHandle& engine) {
    if (!engine.isServer || !connection.environment->sessions->newSessionTicketEnable || !isTLS13(engine))
        return ZVT_INVALID_STATE;
    const bool needsCachedSession = connection.environment->sessions->ticketForwardSecrecy && !engine.session->newSession;
    if (engine.keepsNoSession || (needsCachedSession && !engine.session->masterSecret.empty() && isSessionCached(connection, engine) != ZVT_OK))
        return ZVT_INVALID_SESSION;
    return engine.protocolManager->SendTicket();
}

int requestCertificate(SecureSocHandle& connection, SSLHandle& engine) {
    if (!engine.isServer || !connection.settings.postHandshakeAuthEnable || !isTLS13(engine))
        return ZVT_INVALID_STATE;
    if (engine.isClosedByPeer())  // it cannot answer any more
        return ZVT_ERROR_SOCKET_CLOSED;
    if (connection.pendingCertRequestContexts.size() >= connection.maxPendingCertRequests)
        return ZVT_ERROR_TOO_MANY_CERT_REQUESTS;
    connection.postHandshakeCertRequestActive = true;
    const int code = runEngine([&] { return engine.protocolManager->SendPostHskCertificateRequest(); });
    connection.postHandshakeCertRequestActive = false;
    return code;
}

// Both functions return an internal or a public code.
struct Operation {
    int id;
    int (*run)(SecureSocHandle&, SSLHandle&);
    int (*resume)(SecureSocHandle&, SSLHandle&);  // replaces `run` after an interruption; null: the operation sends nothing
    int onSSLv2;                                  // result for SSLv2; 0: the operation works there too
};

constexpr Operation operations[] = {
    {ZVT_SOC_USE_SECOND_KEY, useSecondKey, nullptr, 0},
    {ZVT_SOC_INVALIDATE_SESSION, invalidateSession, nullptr, 0},
    {ZVT_SOC_RENEGOTIATE, renegotiate, continueRenegotiation, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_FORGET_SESSION, forgetSession, nullptr, 0},
    {ZVT_SOC_SHUTDOWN, shutDown, shutDown, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_RENEGOTIATE_NEW, renegotiateNew, continueRenegotiationNew, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_SEND_TICKET, sendTicket, sendRest, ZVT_INVALID_STATE},
    {ZVT_SOC_REQUEST_CERTIFICATE, requestCertificate, sendRest, ZVT_INVALID_STATE},
    {ZVT_SOC_IS_SESSION_CACHED, isSessionCached, nullptr, 0},
};

// An operation that sends is complete when the transport has taken its bytes. Until then the engine remembers it, so that a repeated call does not
// start it a second time, even if another thread has completed it meanwhile. If another thread is writing, the operation's messages follow the record
// that is being sent.
int runToTransport(SecureSocHandle& connection, SSLHandle& engine, const Operation& operation) {
    const int before = engine.interruptedOperation;
    const bool isRepeated = before == operation.id;
    std::uint64_t end = isRepeated ? engine.operationEnd : 0;
    int code = runEngine([&] {
        if (end == 0) {
            if (const int result = (isRepeated ? operation.resume : operation.run)(connection, engine); result != 0)
                return result;
            end = engine.output.appendedBytes;
        }
        // Without events, wait for a reader that is sending a short answer. Inside a callback of that reader, the wait would be in vain.
        const bool mayWait = !isUsingIoEvents(connection) && !connection.lock->isThisThreadInIO();
        while (mayWait && engine.output.writerInside && !connection.activeWriter.load() && awaitOthers(connection)) {
        }
        return sendUpTo(engine, end, isTLS13(engine) ? Waiting::never : Waiting::asSet);
    });
    if (code == Code::wantWrite || code == Code::wouldBlock)
        code = blockedWriteCode(connection);
    if (isInterruption(code) || old2newerr(code) == ZVT_ERROR_IO) {
        engine.interruptedOperation = operation.id;
        engine.operationEnd = end;
    } else if ((isRepeated || code == 0) && engine.interruptedOperation == before) {  // otherwise another thread has started an operation meanwhile
        engine.interruptedOperation = 0;
    }
    const bool isLeftToReads = old2newerr(code) == ZVT_ERROR_IO || old2newerr(code) == ZVT_ERROR_SOCKET_CLOSED;
    const bool isWrongCall = code == ZVT_INVALID_STATE;  // for instance a ticket before TLS 1.3; nothing has changed
    const bool hasRenegotiationFailed = isFailure(code) && engine.renegotiating && !isLeftToReads && !isWrongCall;
    if (hasRenegotiationFailed || engine.hasFailed)
        endConnection(connection);
    return code;
}

// Completes a handshake that an event has interrupted. Returns a public code: 0 if the operation can start.
int finishPendingHandshake(SecureSocHandle& connection) {
    if (!isHandshakePending(connection))
        return connection.state == ConnectionState::running ? ZVT_OK : ZVT_INVALID_STATE;
    return continueHandshake(connection);
}

// Checks the certificate of the connection's key label as a peer would.
int validateOwnCertificate(SecureSocHandle& connection) {
    ZVTString label;
    {
        ZVTSSLSOCLocker locker(&connection);
        label = connection.settings.keyLabel;
    }
    cms_cert_data_elem_t* elements = nullptr;
    std::uint32_t count = 0;
    const int found = old2newerr(cms_getCertByLabel(*connection.context, label, elements, count, nullptr));
    if (found != ZVT_OK && found != ZVT_ERROR_CERT_VALIDATION)
        return found;

    const cms_cert_data_elem_t* certificate = nullptr;
    for (const cms_cert_data_elem_t& element : std::span(elements, count)) {
        if (element.id != CERT_INFO_DER)
            continue;
        if (certificate != nullptr)
            return ZVT_KEY_LABEL_NOT_FOUND;
        certificate = &element;
    }
    if (certificate == nullptr)
        return ZVT_KEY_LABEL_NOT_FOUND;
    if (const int code = validateChain(connection, {certificate->value, certificate->length}, ChainOwner::self); code != ZVT_OK)
        return code;
    return connection.context->GetKeyByLabel(label, true)->isTakenByProvider() ? ZVT_OK : ZVT_ERROR_CRYPTO;
}

}  // namespace

int runOperation(SecureSocHandle& connection, int id) {
    const bool isRepeated = id != 0 && connection.sslHandle && connection.sslHandle->interruptedOperation == id;
    if (const int code = isRepeated ? ZVT_OK : finishPendingHandshake(connection); code != 0)
        return code;
    if (connection.handshaker)  // by another thread
        return ZVT_INVALID_HANDLE;
    const std::shared_ptr<SSLHandle> engine = connection.sslHandle;
    const Ending& ending = connection.getEnding();
    if (id == ZVT_SOC_SHUTDOWN && !engine && !ending.hasFailed && ending.closedForSending)
        return ZVT_OK;  // a read has met the peer's closing alert, and has answered it
    if (!engine || engine->hasFailed)
        return ZVT_INVALID_STATE;
    if (isClosing(*engine) && !(id == ZVT_SOC_SHUTDOWN && (isRepeated || engine->isClosedByPeer())))
        return ZVT_ERROR_SSL_CLOSED;
    const Operation* const operation = std::ranges::find(operations, id, &Operation::id);
    if (operation == std::end(operations))
        return ZVT_MISC_INVALID_ID;
    if (operation->onSSLv2 != 0 && isSSLv2(*engine))
        return operation->onSSLv2;
    return old2newerr(operation->resume != nullptr ? runToTransport(connection, *engine, *operation) : operation->run(connection, *engine));
}

int zvt_secure_soc_misc(void* soc, int operation) {
    return guardedCall("zvt_secure_soc_misc", Failures::traced, [&]() -> int {
        traceHandle(soc);
        traceMessage([&](std::ostream& out) { out << operation; });
        const auto connection = HandleRegistry::instance().connection(soc);
        if (!connection)
            return ZVT_INVALID_HANDLE;
        if (operation == ZVT_SOC_UNEXPECTED_FAILURE) {
            reportUnexpected();
            return ZVT_INTERNAL_ERROR;
        }
        if (operation == ZVT_SOC_VALIDATE_OWN_CERT)
            return validateOwnCertificate(*connection);

        const ZVTSSLSOCLocker locker(connection.get());
        return answerBesideClose(connection.get(), runOperation(*connection, operation));
    });
}
