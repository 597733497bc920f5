#include <algorithm>
#include <optional>
#include <span>

#include "api/connectioncalls.h"
#include "certificate/keys.h"
#include "codec/codes.h"
#include "engine/protocolmanager.h"
#include "session/sessioncache.h"
#include "state/context.h"
#include "state/environment.h"
#include "state/registry.h"
#include "state/states.h"

namespace {

int useSecondKey(SecureSocHandle&, SSLHandle& engine) {
    static_cast<void>(cms_setSSLKey("second", engine.isServer, engine));
    return ZVT_OK;
}

int invalidateSession(SecureSocHandle&, SSLHandle& engine) {
    ZvtSSLSession& session = *engine.session;
    if (engine.isServer) {
        session.generateSessionID();
        return ZVT_OK;
    }
    session.sessionId.clear();
    session.peerId.resize(peerIdSize);
    for (unsigned i = 0; i < peerIdSize; ++i)
        session.peerId.assignAt(i, static_cast<unsigned char>(i));
    session.rehash();
    return ZVT_OK;
}

int updateKeys(SecureSocHandle& connection, SSLHandle& engine) {
    return settleOutcome(connection, runEngine([&] { return engine.protocolManager->KeyUpdate(); }), &PendingEvent::handshakeState);
}

// The caller is the only writer. A new handshake reads, too, and keeps other readers out without taking the lock a second time.
class OnlyReader {
public:
    explicit OnlyReader(SecureSocHandle& connection) : d_connection(connection) {
        const ZVTSSLSOCReadLocker reader(&connection);
        ++d_connection.activeReaders;
    }
    ~OnlyReader() { --d_connection.activeReaders; }
    OnlyReader(const OnlyReader&) = delete;
    OnlyReader& operator=(const OnlyReader&) = delete;

private:
    SecureSocHandle& d_connection;
};

int renegotiate(SecureSocHandle& connection, SSLHandle& engine) {
    if (isTLS13(engine))
        return updateKeys(connection, engine);
    const OnlyReader reader(connection);
    engine.session->newSession = false;
    return settleOutcome(connection, runEngine([&] { return engine.protocolManager->ReHandshake(); }), &PendingEvent::handshakeState);
}

int forgetSession(SecureSocHandle& connection, SSLHandle& engine) {
    connection.context->sidCacheManager->Delete(*engine.session);
    return ZVT_OK;
}

int renegotiateNew(SecureSocHandle& connection, SSLHandle& engine) {
    if (isTLS13(engine))
        return updateKeys(connection, engine);
    const OnlyReader reader(connection);
    forgetSession(connection, engine);
    engine.session->sessionId.clear();
    engine.session->rehash();
    engine.session->newSession = true;
    return settleOutcome(connection, runEngine([&] { return engine.protocolManager->ReHandshake(); }), &PendingEvent::handshakeState);
}

int shutDown(SecureSocHandle& connection, SSLHandle& engine) {
    const int code = runEngine([&] { return engine.protocolManager->Close(); });
    if (code == Code::wantWrite && connection.environment->useIoEventsHandshake)
        return settleOutcome(connection, code, &PendingEvent::handshakeState);  // the alert is still to go
    if (code == 0 || code == Code::wouldBlock || code == Code::wantRead || code == Code::wantWrite)
        engine.closedForSending = true;
    return old2newerr(code);
}

int sendTicket(SecureSocHandle& connection, SSLHandle& engine) {
    if (!engine.isServer || !connection.environment->newSessionTicketEnable || !isTLS13(engine))
        return ZVT_INVALID_STATE;
    return settleOutcome(connection, runEngine([&] { return engine.protocolManager->SendTicket(); }), &PendingEvent::postHandshakeState);
}

int requestCertificate(SecureSocHandle& connection, SSLHandle& engine) {
    if (!engine.isServer || !connection.settings.postHandshakeAuthEnable || !isTLS13(engine))
        return ZVT_INVALID_STATE;
    if (connection.pendingCertRequestContexts.size() >= connection.maxPendingCertRequests)
        return ZVT_ERROR_TOO_MANY_CERT_REQUESTS;
    connection.postHandshakeCertRequestActive = true;
    const int code = runEngine([&] { return engine.protocolManager->SendPostHskCertificateRequest(); });
    connection.postHandshakeCertRequestActive = false;
    return settleOutcome(connection, code, &PendingEvent::postHandshakeState);
}

int isSessionCached(SecureSocHandle& connection, SSLHandle& engine) {
    ZvtSSLSession sought = *engine.session;  // a search changes the session that it is given
    return connection.context->sidCacheManager->Find(sought, false, false) ? ZVT_OK : ZVT_INVALID_SESSION;
}

struct Operation {
    int id;
    int (*run)(SecureSocHandle&, SSLHandle&);
    int onSSLv2;  // what SSLv2 answers; 0: it can do this too
};

constexpr Operation operations[] = {
    {ZVT_SOC_USE_SECOND_KEY, useSecondKey, 0},
    {ZVT_SOC_INVALIDATE_SESSION, invalidateSession, 0},
    {ZVT_SOC_RENEGOTIATE, renegotiate, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_FORGET_SESSION, forgetSession, 0},
    {ZVT_SOC_SHUTDOWN, shutDown, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_RENEGOTIATE_NEW, renegotiateNew, ZVT_ERROR_NOT_SSLV3},
    {ZVT_SOC_SEND_TICKET, sendTicket, ZVT_INVALID_STATE},
    {ZVT_SOC_REQUEST_CERTIFICATE, requestCertificate, ZVT_INVALID_STATE},
    {ZVT_SOC_IS_SESSION_CACHED, isSessionCached, 0},
};

// What an event has interrupted goes first. Answers nothing when the operation itself is due.
std::optional<int> resumeInterrupted(SecureSocHandle& connection) {
    ZVTSSLSOCLocker locker(&connection);
    switch (connection.state) {
        case ConnectionState::wantValidate:
        case ConnectionState::wantHandshake:
            return continueHandshake(connection);
        case ConnectionState::wantRead:
        case ConnectionState::wantWrite:
            if (connection.environment->useIoEventsHandshake)
                continueHandshake(connection);
            return std::nullopt;
        case ConnectionState::wantReadLater:
        case ConnectionState::wantWriteLater:
            if (connection.environment->useIoEvents)
                return continuePostHandshake(connection);
            return std::nullopt;
        default:
            return std::nullopt;
    }
}

int runOperation(SecureSocHandle& connection, int id) {
    // Locked once: a lock taken twice would stay closed during socket calls, and readers would wait for a blocked writer.
    ZVTSSLSOCWriteLocker locker(&connection);
    if (connection.state != ConnectionState::running)
        return ZVT_INVALID_STATE;
    const std::shared_ptr<SSLHandle> engine = connection.sslHandle;
    if (!engine)
        return ZVT_INVALID_STATE;
    if (engine->closedForSending)
        return ZVT_ERROR_SSL_CLOSED;
    for (const Operation& operation : operations) {
        if (operation.id == id)
            return operation.onSSLv2 != 0 && isSSLv2(*engine) ? operation.onSSLv2 : operation.run(connection, *engine);
    }
    return ZVT_MISC_INVALID_ID;
}

// The certificate of the connection's key label, checked as a peer would.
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
    return validateChain(connection, {certificate->value, certificate->length});
}

}  // namespace

int continuePostHandshake(SecureSocHandle& connection) {
    traceMessage("IO Event continue");
    const std::shared_ptr<SSLHandle> engine = connection.sslHandle;
    if (!engine)
        return ZVT_INVALID_STATE;

    if (connection.state == ConnectionState::wantWriteLater) {
        ZVTSSLSOCWriteLocker locker(&connection);
        int code = runEngine([&] { return isTLS13(*engine) ? engine->protocolManager->Send(nullptr, 0) : 0; });
        if (code == Code::wouldBlock)
            code = Code::wantWrite;  // still blocked
        return settleOutcome(connection, std::min(code, 0), &PendingEvent::postHandshakeState);
    }
    ZVTSSLSOCReadLocker locker(&connection);
    const int code = runEngine([&] {
        std::uint8_t scratch;
        // What the peer has sent is taken in, if nothing waits already. How that ends shows at the next read.
        if (isTLS13(*engine) && engine->protocolManager->Peek(nullptr, 0) == 0)
            engine->protocolManager->Peek(&scratch, 1);
        return 0;
    });
    return settleOutcome(connection, code, &PendingEvent::postHandshakeState);
}

int zvt_secure_soc_misc(void* soc, int operation) {
    return guardedCall("zvt_secure_soc_misc", Failures::traced, [&]() -> int {
        traceHandle(soc);
        traceMessage([&](std::ostream& out) { out << operation; });
        const auto connection = HandleRegistry::instance().connection(soc);
        if (!connection)
            return ZVT_INVALID_HANDLE;
        if (operation == ZVT_SOC_UNEXPECTED_FAILURE) {
            ZVTTrace::s_defaultTracePtr->writeYCAP(__FILE__, __LINE__, ZVTTraceMask::library, ZVTTraceMask::failure, "Unexpected");
            return ZVT_INTERNAL_ERROR;
        }
        if (operation == ZVT_SOC_VALIDATE_OWN_CERT)
            return validateOwnCertificate(*connection);

        const std::optional<int> resumed = resumeInterrupted(*connection);
        return resumed ? *resumed : runOperation(*connection, operation);
    });
}
