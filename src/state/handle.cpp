/*
 * Keeps the connection's state consistent between handshakes and after alerts, and answers
 * questions that depend on several of its fields. Reset clears what belongs to one handshake,
 * while alerts set the lasting flags and may remove a session from the cache. The queries at the
 * end only read this state and the environment's settings.
 */
#include "state/handle.h"

#include "cms/base/trace.h"
#include "codec/numbers.h"
#include "codec/tls/handshake.h"
#include "session/sessioncache.h"
#include "state/connection.h"
#include "state/context.h"
#include "state/environment/sessions.h"

std::shared_ptr<SSLHandle> SSLHandle::Create(std::uint32_t protocolMask, SecureSocHandle* connection, bool isServer) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLHandle::Create");
    return std::make_shared<SSLHandle>(protocolMask, connection, isServer);
}

// The owner must have its context already, as the pointer is read here. isServer is declared
// before handshakeFlight, so the role is set when the flight is constructed with this handle.
SSLHandle::SSLHandle(std::uint32_t protocolMask, SecureSocHandle* owner, bool server)
    : connection(owner), context(owner->context.get()), isServer(server), enabledProtocols(protocolMask) {}

SSLHandle::~SSLHandle() = default;

void SSLHandle::Reset() {
    TraceFunctionGuard guard(ZVTTraceMask::library, "SSLHandle::Reset");
    // The reference limits the assignment to the base part, so keys, session and verify data
    // survive. handshakeFlight is a member of SSLHandle itself and needs its own reset.
    HandshakeData& data = *this;
    data = HandshakeData{};
    handshakeFlight.reset();
}

void SSLHandle::noteSentAlert(AlertRecord alert) {
    sentAlert = alert;
    if (alert.isClosing()) {
        closedForSending = true;
    } else if (alert.level != Alert::warning) {
        hasFailed = true;
        forgetOfferedSession();
    }
}

bool SSLHandle::noteReceivedAlert(AlertRecord alert) {
    receivedAlert = alert;
    if (alert.isClosing())
        return true;
    // TLS 1.3 has no alert levels. But before the version is chosen, an older server may send a client a warning, for instance about an unknown
    // server name.
    const bool hasLevels = version != ProtocolVersion{3, 4};
    // In version (3,3), or (0,0) before the choice, a warning lets the connection go on. In (3,4)
    // the level is ignored, and only userCanceled does.
    if (hasLevels ? alert.level == Alert::warning : alert.description == Alert::userCanceled)
        return false;
    hasFailed = true;
    forgetOfferedSession();
    if (isServer && session && alert.level == Alert::fatal)
        context->sidCacheManager->Delete(*session);
    return true;
}

void SSLHandle::forgetOfferedSession() {
    // Taking the ID out makes a second call harmless: it finds an empty ID and returns before
    // session is dereferenced.
    const ZVTBuffer offered = std::exchange(offeredSessionId, {});
    if (isServer || offered.empty())
        return;
    // Lives until the function returns, so it spans Peek and the Delete that relies on its result.
    const auto hold = context->sidCacheManager->hold(*session);
    for (const std::uint32_t majorVersion : {2, 3}) {  // SSL 2.0 has a cache of its own
        // A copy, so that changing majorVersion for the look-up leaves the connection's own
        // session untouched.
        ZvtSSLSession cached = *session;
        cached.majorVersion = majorVersion;
        if (context->sidCacheManager->Peek(cached) && cached.sessionId == offered)  // otherwise a newer session has replaced it
            context->sidCacheManager->Delete(cached);
    }
}

void SSLHandle::setCurrentRecordFromHandshake(const SSLV3Handshake& message) {
    SSLV3Handshake copy(message);
    zvtsslData encoded;
    copy.encode(encoded);
    handshakeMessages.append(encoded);
}

void SSLHandle::decodeCurrentRecord(zvtsslDissector& codec) {
    zvtsslData body(ZVTASNCBuffer(recordData, recordLength));
    codec.decode(body);
}

bool SSLHandle::holdsInput() const {
    // A header counts even before the first byte of its body has arrived.
    return recordLength != 0 || !undelivered.empty() || recordHeaderPresent || readBufOffset != 0;
}

bool SSLHandle::holdsOutput() const {
    // pendingData counts too, although it is not in the output queue yet.
    return output.writeBlocked() || !pendingData.empty();
}

bool SSLHandle::isUsingNonBlockingHandshakes() const {
    return connection->environment->useIoEventsHandshake;
}

bool SSLHandle::isServerTicketRequested() const {
    return isServer && ticketExtensionReceived;
}

// If a server owes a ticket, or handshakes use events, all messages of a flight are sent together with its last one.
bool SSLHandle::isQueueingHandshakeFlight() const {
    return isServerTicketRequested() || isUsingNonBlockingHandshakes();
}

bool SSLHandle::isTicketExtensionWanted() const {
    // A new session follows the environment's setting; a resumed one wants the extension only if
    // it is a ticket session, whatever that setting says.
    return session->newSession ? connection->environment->sessions->sessionTicketEnable : session->ticketSession;
}
