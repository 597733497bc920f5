/*
 * Runs the operations of a TLS 1.3 connection in a tls13ProtocolProcessor and turns their
 * exceptions into result codes. The operations go through answer; Receive and Send use
 * answerCount, because their positive results are numbers of bytes. If a handshake ends with the
 * fallback signal, useOlderVersion resets the manager without TLS 1.3, and the handshake goes on
 * in the object that the manager then has.
 */
#include "tls13/protocol.h"

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "engine/events.h"
#include "engine/protocolmanager.h"
#include "engine/start.h"
#include "handshake/versions.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/frame.h"
#include "state/states.h"
#include "tls13/records/alertprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

// Runs an operation of the processor. For a socket event, returns its code if the application has asked for events, otherwise "would block".
template <class Work>
int answer(bool hasEvents, Work&& work) {
    // Only the two exception types of the library become codes. Others, such as std::bad_alloc,
    // pass through to the caller.
    try {
        const int result = work();
        // The processor can also return wantRead instead of throwing it, and both ways must give
        // the same answer.
        return result == Code::wantRead && !hasEvents ? Code::wouldBlock : result;
    } catch (const ZVTSSLException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return exception.getError();
    } catch (const ZVTSSLIOEventException& event) {
        event.trace(__FILE__, __LINE__, ZVTTraceMask::library);
        // Events that do not concern the socket keep their own code, whether or not the
        // application has asked for events.
        const bool isOfTheSocket = event.getCode() == Code::wantRead || event.getCode() == Code::wantWrite;
        return isOfTheSocket && !hasEvents ? Code::wouldBlock : event.getCode();
    }
}

// If the result is a number of bytes, a positive code has to be thrown instead.
int demandNoCount(int code) {
    // A code of 7 returned from Receive would look like seven bytes. Zero and negative codes
    // cannot be mistaken for data and are returned.
    if (code > 0)
        throwError<ZVTSSLException>(code);
    return code;
}

template <class Work>
int answerCount(bool hasEvents, Work&& work) {
    // The count bypasses answer, which sees only 0 or wantRead. If the work yields 512, the code
    // is 0 and 512 is returned; if it yields wantRead, answer converts that first and
    // demandNoCount then checks the sign.
    int count = 0;
    const int code = answer(hasEvents, [&] {
        count = work();
        return count == Code::wantRead ? count : 0;
    });
    return code != 0 ? demandNoCount(code) : count;
}

}  // namespace

std::shared_ptr<SSLProtocol> makeStreamProtocol(std::uint32_t versionBit, SSLHandle* engine, SSLProtocolManager* manager) {
    if (versionBit == ProtocolMask::TLSV13)
        return std::make_shared<TLSV13Protocol>(engine, manager);
    return makeProtocolUpToTLS12(versionBit, engine, manager);
}

std::shared_ptr<SSLHandle> makeStreamEngine(std::uint32_t protocolMask, SecureSocHandle* connection, bool isServer) {
    std::shared_ptr<SSLHandle> engine = SSLHandle::Create(protocolMask, connection, isServer);
    // The manager gets a pointer to the engine, so the engine has to exist first.
    // makeStreamProtocol is passed as the factory for its protocol objects.
    engine->protocolManager = SSLProtocolManager::Create(engine.get(), makeStreamProtocol);
    return engine;
}

TLSV13Protocol::TLSV13Protocol(SSLHandle* engine, SSLProtocolManager* owner)
    : SSLProtocol(engine, owner), d_processor(std::make_shared<tls13ProtocolProcessor>(engine)) {}

int TLSV13Protocol::Receive(std::uint8_t* buffer, int length, bool peek) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, peek ? "TLSV13Protocol::Peek()" : "TLSV13Protocol::Receive()");
    // This is thrown outside answer, so the caller gets an exception and not a code.
    if (length < 0)
        throwError<ZVTSSLException>(Code::badParameter, "rlen < 0");
    const int result = answerCount(shp->connection->environment->useIoEvents, [&] { return d_processor->receive(buffer, length, peek); });
    if (result != Code::alertQueued && result != Code::alertEnded)
        return result;
    // The result of this flush is dropped on purpose, so that a failure to send does not hide the
    // reason for the alert.
    if (result == Code::alertQueued)  // the reason for the alert is more informative than a closed socket
        answer(true, [&] { return d_processor->getRecordProcessor()->tryFlush() ? 1 : 0; });
    return demandNoCount(d_processor->getAlertProcessor()->getError());
}

int TLSV13Protocol::Send(const std::uint8_t* data, int length) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::Send()");
    const bool hasEvents = shp->connection->environment->useIoEvents;
    // With events, one call takes at most one fragment: if the limit is 16384, a call with 16385
    // bytes is refused before anything is queued.
    if (hasEvents && length > static_cast<int>(d_processor->getRecordProcessor()->getMaxFragmentLength()))
        return Code::badBufferSize;
    return answerCount(hasEvents, [&] { return d_processor->send(data, length); });
}

// Ignores the level, because the description determines it.
int TLSV13Protocol::SendAlert(std::uint8_t, std::uint8_t description) {
    // The lambda has no return statement because encode leaves by an exception. answer catches it,
    // and its code is ignored, as the flush below decides the result.
    answer(true, [&]() -> int { d_processor->getAlertProcessor()->encode(description, Code::unsupported); });
    return answer(true, [&] { return d_processor->getRecordProcessor()->tryFlush() ? 1 : 0; });
}

// The manager keeps this object alive, because it is still running.
std::shared_ptr<SSLProtocol> TLSV13Protocol::useOlderVersion() {
    try {
        // Clearing the bit keeps the manager from choosing TLS 1.3 again.
        manager->resetInitialProtocol(shp->enabledProtocols & ~ProtocolMask::TLSV13);
    } catch (const ZVTSSLException&) {  // no older version is enabled, so the handshake ends, and the peer gets an alert
        SendAlert(Alert::fatal, Alert::protocolVersion);
        throw;
    }
    return manager->getProtocol();
}

int TLSV13Protocol::Handshake(int how) {
    const TraceFunctionGuard trace(ZVTTraceMask::library,
                                   shp->isServer ? "TLSV13Protocol::Handshake(how) as server" : "TLSV13Protocol::Handshake(how) as client");
    if (how < HandshakeMode::server || how > HandshakeMode::client) {
        traceMessage("UNKNOWN_ERROR set: unknown handshake type.", ZVTTraceMask::failure);
        return Code::unknown;
    }
    // The role has to be set before the handshake runs, because the processors branch on isServer.
    takeRole(*shp, how);
    const int result = answer(true, [&] { return d_processor->handshake(); });
    // The older object gets the same argument, so it takes the same role.
    return result == Code::fallbackSignal ? useOlderVersion()->Handshake(how) : result;
}

int TLSV13Protocol::Handshake() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::Handshake()");
    const int result = answer(true, [&] { return d_processor->handshake(); });
    if (result != Code::fallbackSignal)
        return result;
    // This pointer keeps the older object alive while its handshake runs.
    const std::shared_ptr<SSLProtocol> older = useOlderVersion();
    // The cast to a reference throws std::bad_cast if the object is of another kind.
    auto& protocol = dynamic_cast<SSLV3Protocol&>(*older);
    return answerEvents([&] { return shp->isServer ? protocol.ServerHandshake() : protocol.ClientHandshake(); });
}

int TLSV13Protocol::Close() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::Close()");
    // close returns nothing, so the comma expression supplies 0 for success. The operations below
    // do the same.
    const int result = answer(shp->connection->environment->useIoEvents, [&] { return d_processor->close(), 0; });
    // An internal error is the one code that is not returned: it is reported and then thrown as an
    // invalid state.
    if (result != Code::internal)
        return result;
    reportUnexpected();
    throwError<ZVTSSLException>(ZVT_INVALID_STATE);
}

int TLSV13Protocol::KeyUpdate() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::KeyUpdate()");
    // This follows the handshake's event setting, unlike Receive, Send and Close, which follow the
    // one for data.
    return answer(shp->connection->environment->useIoEventsHandshake, [&] { return d_processor->keyUpdate(), 0; });
}

int TLSV13Protocol::SendTicket() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::SendTicket()");
    return answer(true, [&] { return d_processor->sendTicket(), 0; });
}

int TLSV13Protocol::SendPostHskCertificateRequest() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "TLSV13Protocol::SendPostHskCertificateRequest()");
    return answer(true, [&] { return d_processor->sendPostHskCertificateRequest(), 0; });
}

ZVTFastBuffer TLSV13Protocol::getAllHSTraffic() {
    // This also works after the handshake, because releaseHandshakeMemory leaves the transcript in
    // place.
    return d_processor->getRecordProcessor()->transcript.getAllHSTraffic();
}
