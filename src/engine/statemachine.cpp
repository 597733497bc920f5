// The order of a handshake up to TLS 1.2.
//
//   0 Initial -> 1 Negotiate -> 2 ChangeCipherSpecPending -> 3 FinishedPending -> 4 Connect
//
// 1: the hellos, certificates and key exchanges are under way. 2: this side has derived its keys, and the peer's ChangeCipherSpec is due. 3: that has
// arrived, and the peer's Finished is due. 4: application data flows. A renegotiation runs from 4 through 5, 6 and 7, which are 1, 2 and 3 with
// application data still flowing, and ends in 4.

#include "engine/statemachine.h"

#include <string>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/tls/handshake.h"
#include "engine/alerts.h"
#include "engine/messageorder.h"
#include "engine/protocol.h"
#include "engine/protocolmanager.h"
#include "engine/renegotiation.h"
#include "record/codes.h"
#include "record/socketio.h"
#include "state/connection.h"
#include "state/states.h"

namespace {

constexpr const char* stateNames[stateCount] = {
    "state_Initial", "state_Negotiate",          "state_ChangeCipherSpecPending",          "state_FinishedPending",
    "state_Connect", "state_ConnectedNegotiate", "state_ConnectedChangeCipherSpecPending", "state_ConnectedFinishedPending"};

// The new state, by the current and the requested one; -1: not allowed.
constexpr std::int8_t transitions[stateCount][5] = {
    {-1, 1, -1, -1, -1},  // Initial
    {0, 1, 2, -1, -1},    // Negotiate
    {0, -1, -1, 3, -1},   // ChangeCipherSpecPending
    {0, -1, -1, -1, 4},   // FinishedPending
    {0, 5, -1, -1, -1},   // Connect
    {0, 5, 6, -1, -1},    // ConnectedNegotiate
    {0, -1, -1, 7, -1},   // ConnectedChangeCipherSpecPending
    {0, -1, -1, -1, 4},   // ConnectedFinishedPending
};

using namespace HandshakeType;

// The context of one call of the state machine.
struct Step {
    HandshakeEngine& protocol;
    SSLHandle& shp;
    std::uint8_t* buffer;  // for application data; null while a handshake call runs
    int capacity;
    bool& done;

    [[noreturn]] void reject(const char* text) const { failWithAlert(protocol, Alert::unexpectedMessage, Code::Engine::badMessage, text); }
};

int requireSuccess(const Step& step, int result, const char* text) {
    if (result >= 0)
        return result;
    // Most operations have already told the peer what was wrong. For the others, this sends an alert, unless the transport has failed or ended.
    const bool silent = result == Code::Engine::peerClosed || result == Code::Engine::ioFailed;
    if (!silent && !step.shp.hasFailed)
        step.protocol.SendAlert(Alert::fatal, Alert::handshakeFailure);
    throwError<ZVTSSLException>(result, text);
}

// ---- Hellos: they settle the version, and another protocol object may take over ----

ProtocolVersion getHelloVersion(const Step& step) {
    constexpr std::uint32_t headerAndVersion = 6;
    if (step.shp.recordLength < headerAndVersion)
        failWithAlert(step.protocol, Alert::decodeError, Code::Engine::badMessage,
                      step.shp.isServer ? "Client hello has wrong length." : "hello too short");
    return {step.shp.recordData[4], step.shp.recordData[5]};
}

int continueWithAgreedVersion(const Step& step, int (SSLProtocol::*processHello)(), const char* failure) {
    if (step.shp.version.major != 3)
        failWithAlert(step.protocol, Alert::protocolVersion, Code::Engine::badMessage, "V3 hello, has to have 3 as major.");
    const std::shared_ptr<SSLProtocol> agreed = step.shp.protocolManager->getProtocol();
    const int result = requireSuccess(step, ((*agreed).*processHello)(), failure);
    if (agreed.get() == &step.protocol)
        return result;  // the running loop continues: another one for each renegotiation would let the peer fill the stack
    step.done = true;
    return agreed->Receive(step.buffer, step.capacity);
}

int takeClientHello(const Step& step) {
    step.shp.tls13FallbackPending = false;
    const ProtocolVersion offered = getHelloVersion(step);
    ProtocolVersion listed;
    SSLProtocolManager& manager = *step.shp.protocolManager;
    const bool useList = step.shp.connection->settings.supportedVersionServerEnable && manager.getTLSSupportedVersionExtn(listed);
    manager.setProtocol(useList ? listed : offered);
    return continueWithAgreedVersion(step, &SSLProtocol::RcvClientHello, "Error in RcvClientHello");
}

int takeServerHello(const Step& step) {
    step.shp.tls13FallbackPending = false;
    const ProtocolVersion chosen = getHelloVersion(step);
    if (chosen.major != 3)
        step.reject("Server hello expected, but version major does not match.");
    // Higher minor versions go on to the protocol manager, which finds no match.
    constexpr std::uint32_t bits[] = {ProtocolMask::SSLV3, ProtocolMask::TLSV10, ProtocolMask::TLSV11, ProtocolMask::TLSV12};
    if (chosen.minor < std::size(bits) && (step.shp.enabledProtocols & bits[chosen.minor]) == 0)
        step.reject("Server hello expected, but version minor does not match.");
    step.shp.protocolManager->setProtocol(chosen);
    return continueWithAgreedVersion(step, &SSLProtocol::RcvServerHello, "Error in RcvServerHello");
}

int restartWithClientHello(const Step& step) {
    SSLHandle& shp = step.shp;
    const bool certificateRequested = shp.certificateRequested;
    shp.enabledProtocols = shp.connection->settings.protocolMask & ProtocolMask::SSLV3;
    // The client has not proven what it has shown so far, so the new hello must not resume it.
    shp.session->forgetResumption(shp.peerCertificateBefore);
    shp.Reset();
    step.protocol.ChangeState(state_Initial);
    shp.certificateRequested = certificateRequested;
    return requireSuccess(step, step.protocol.RcvClientHello(), "RcvClientHello bad return.");
}

// ---- Certificates: a chain that is refused gets the same alert from both sides ----

int takeServerCertificate(const Step& step) {
    const int result = step.protocol.RcvCertificate();
    if (result >= 0)
        return result;
    failWithAlert(step.protocol, Alert::badCertificate, result == Code::noDirectory ? result : Code::Engine::certificateRefused,
                  "Expected certificate but rc was negative");
}

int takeClientCertificate(const Step& step) {
    SSLHandle& shp = step.shp;
    shp.clientCertificateReceived = true;
    const int result = step.protocol.RcvCertificate();
    if (result >= 0)
        return result;
    shp.clientCertificateReceived = false;
    const std::string reason = result == Code::noDirectory ? "ZVTSUITE_ERROR_BAD_CRL" : std::to_string(result);
    failWithAlert(step.protocol, Alert::badCertificate, result == Code::noDirectory ? result : Code::Engine::certificateRefused,
                  "V3 certificate receive ended with negative return code:" + reason);
}

// Call this once no Certificate can follow. A new session holds only a certificate that its own handshake has proven. If it inherited the previous
// one, anybody with a session could renew it forever without the key.
void dropCertificateUnlessShown(const Step& step) {
    if (!step.shp.peerCertificateChain.empty())
        return;
    checkIdentity(step.protocol, {});
    step.shp.session->peerCertificate.clear();
    step.shp.session->peerHostConstraints.clear();
}

int takeServerHelloDone(const Step& step) {
    dropCertificateUnlessShown(step);
    return requireSuccess(step, step.protocol.RcvServerDone(), "Server hello done expected, but negative rc");
}

int takeClientKeyExchange(const Step& step) {
    if (step.shp.clientAuthRequired && !step.shp.clientCertificateReceived)
        failWithAlert(step.protocol, Alert::handshakeFailure, Code::Engine::certificateRefused, "No Client Certificate when Critical");
    dropCertificateUnlessShown(step);
    return requireSuccess(step, step.protocol.RcvClientKeyExchange(), "RcvClientKeyExchange bad return.");
}

int dropHelloRequest(const Step& step) {
    traceMessage("HELLO_REQUEST While negotiating a session");
    step.shp.recordLength = 0;
    return 0;
}

// ---- The end of a handshake ----

int takeFinished(const Step& step) {
    if (isPeerChanging(step.shp) && step.shp.keptInput.getRemaining() != 0)
        throw ZVTSSLIOWantReadEventException();  // the data must be read while the getters still report the peer that sent it
    const int result = requireSuccess(step, step.protocol.RcvFinished(), "RcvFinished bad return.");
    // A read continues with its application data; a handshake call is over.
    step.done = step.buffer == nullptr || step.capacity == 0;
    return result;
}

int takeNextProtocol(const Step& step) {
    return requireSuccess(step, step.protocol.RcvNextProtocol(), "RcvNextProtocol bad return.");
}

// ---- Which message may come when, and what handles it ----

enum Role { client, server };

struct MessageRule {
    HandshakeState state;  // 5, 6 and 7 follow the rules of 1, 2 and 3
    Role role;
    std::uint8_t type;
    bool (*inOrder)(const SSLHandle&);
    int (*run)(const Step&);
    const char* refusal = nullptr;  // for a message out of order; null: the text of the state
};

constexpr MessageRule messageRules[] = {
    {state_Initial, client, helloRequest, MessageOrder::isFirstMessage,
     [](const Step& s) {
         s.shp.recordLength = 0;
         return s.protocol.SendClientHello(true);
     }},
    {state_Initial, server, clientHello, MessageOrder::isFirstMessage, takeClientHello},

    {state_Negotiate, client, helloRequest, MessageOrder::isHelloSent, dropHelloRequest},
    {state_Negotiate, client, serverHello, MessageOrder::isServerHelloDue, takeServerHello},
    {state_Negotiate, client, certificate, MessageOrder::isServerCertificateDue, takeServerCertificate, "Server certificate processing failed"},
    {state_Negotiate, client, certificateStatus, MessageOrder::isCertificateStatusDue,
     [](const Step& s) { return s.protocol.RcvCertificateStatus(); }, "Server send unexpected SSL_V3_CERTIFICATESTATUS mesg"},
    {state_Negotiate, client, serverKeyExchange, MessageOrder::isServerIntroduced,
     [](const Step& s) { return requireSuccess(s, s.protocol.RcvServerKeyExchange(), "RcvServerKeyExchange bad return."); },
     "Server key exchange processing failed"},
    {state_Negotiate, client, certificateRequest, MessageOrder::isServerIntroduced,
     [](const Step& s) { return requireSuccess(s, s.protocol.RcvCertificateRequest(), "RcvCertificateRequest bad return."); },
     "Certificate request processing failed"},
    {state_Negotiate, client, serverHelloDone, MessageOrder::isServerHelloDoneDue, takeServerHelloDone, "Certificate processing failed"},

    {state_Negotiate, server, clientHello, MessageOrder::mayStartOver, restartWithClientHello},
    {state_Negotiate, server, certificate, MessageOrder::isClientCertificateDue, takeClientCertificate,
     "V3 certificate being processed but an unexpected message appeared."},
    {state_Negotiate, server, clientKeyExchange, MessageOrder::isClientKeyExchangeDue, takeClientKeyExchange,
     "V3 client key exchange occurring but an unexpected message appeared."},
    {state_Negotiate, server, certificateVerify, MessageOrder::isCertificateVerifyDue,
     [](const Step& s) { return requireSuccess(s, s.protocol.RcvCertificateVerify(), "RcvCertificateVerify bad return."); },
     "Certificate Verification failed."},

    {state_ChangeCipherSpecPending, client, newSessionTicket, MessageOrder::isServerFlightOver,
     [](const Step& s) { return s.protocol.RcvNewSessionTicket(); }},

    {state_FinishedPending, client, finished, MessageOrder::isServerFinishedDue, takeFinished},
    {state_FinishedPending, server, nextProtocol, MessageOrder::isNextProtocolDue, takeNextProtocol},
    {state_FinishedPending, server, finished, MessageOrder::isClientFinishedDue, takeFinished},

    {state_Connect, client, helloRequest, MessageOrder::isEstablished, [](const Step& s) { return answerHelloRequest(s.protocol); }},
    {state_Connect, server, clientHello, MessageOrder::isEstablished, [](const Step& s) { return answerRenegotiationHello(s.protocol); }},
};

// The refusal for a message without a rule, or with a rule that has no text of its own.
const char* getRefusal(HandshakeState state, Role role) {
    switch (state) {
        case state_Initial:
            return role == server ? "Data was not V3 client hello" : "Data was not V3 hello request";
        case state_Negotiate:
            return role == server ? "Unable to recognize data sent to server." : "Unable to recognize data sent to client.";
        case state_ChangeCipherSpecPending:
            return "state_ChangeCipherSpecPending, do not recognize data sent to client.";
        case state_FinishedPending:
            return "Unable to process V3 finished.";
        default:
            return "Handshake restarted, but was not recognizable.";
    }
}

// A renegotiation follows the rules of a first handshake.
HandshakeState getRulingState(const SSLHandle& shp) {
    return static_cast<HandshakeState>(shp.state > state_Connect ? shp.state - state_Connect : shp.state);
}

// Each message may come only once in a handshake. A ClientHello starts another one, and HelloRequests do not count.
bool isRepeated(const SSLHandle& shp, std::uint8_t type) {
    return type != clientHello && shp.receivedTypes[type];
}

int takeApplicationData(const Step& step) {
    if (step.shp.state != state_Connect && step.buffer == nullptr) {
        if (!step.shp.readDueSince)
            step.shp.readDueSince = std::chrono::steady_clock::now();
        throw ZVTSSLIOWantReadEventException();  // the application has to read before the renegotiation can continue
    }
    if (isPeerChanging(step.shp))
        step.reject("Application data of a peer that has yet to prove its certificate.");
    const int count = step.protocol.SSL_Read(step.buffer, step.capacity);
    step.done = count != Code::emptyRecord;
    if (!step.done)
        traceMessage(step.shp.state == state_ConnectedNegotiate ? "SSL_EMPTY_DATA_SEGMENT, Read next message!" : "Read next message!");
    else if (step.shp.state != state_Connect)
        traceMessage([&](std::ostream& out) { out << stateNames[step.shp.state] << " processing Application_Data_Content"; });
    return count;
}

const char* getContentRefusal(HandshakeState state, std::uint8_t type) {
    switch (state) {
        case state_Initial:
            return "Initial header did not have handshake content";
        case state_Negotiate:
            return type == ContentType::changeCipherSpec ? "Trying to resume when not possible - Server or SID cache problem"
                                                         : "Initial header was not handshake content";
        case state_Connect:
            return "Message was not handshake.";
        default:
            return getRefusal(state, client);
    }
}

}  // namespace

int takeHandshakeMessage(HandshakeEngine& protocol, std::uint8_t* buffer, int capacity, bool& done) {
    const Step step{protocol, *protocol.shp, buffer, capacity, done};
    const HandshakeState state = getRulingState(step.shp);
    const Role role = step.shp.isServer ? server : client;
    const std::uint8_t type = step.shp.recordData[0];
    for (const MessageRule& rule : messageRules) {
        if (rule.state != state || rule.role != role || rule.type != type)
            continue;
        if (isRepeated(step.shp, type) || !rule.inOrder(step.shp))
            step.reject(rule.refusal != nullptr ? rule.refusal : getRefusal(state, role));
        return rule.run(step);
    }
    step.reject(getRefusal(state, role));
}

void HandshakeEngine::ChangeState(std::uint32_t requested) {
    const std::int8_t next = requested < std::size(transitions[0]) ? transitions[shp->state][requested] : std::int8_t{-1};
    if (next >= 0)
        shp->state = static_cast<std::uint32_t>(next);
    else
        traceMessage([&](std::ostream& out) { out << stateNames[shp->state] << ": illegal new state"; }, ZVTTraceMask::failure);
    shp->hasRenegotiated |= shp->state > state_Connect;
    if (shp->state == state_Connect) {
        shp->readDueSince.reset();
        noteChange(*shp->connection);  // a write may be waiting for the end of this handshake
    }
}

int HandshakeEngine::StateMachine(std::uint8_t* buffer, int capacity, bool& done) {
    const Step step{*this, *shp, buffer, capacity, done};
    const HandshakeState state = getRulingState(*shp);

    switch (shp->recordHeader[0]) {
        case ContentType::handshake: {
            const int length = ReadMsg();
            if (length == Code::emptyRecord)
                return length;
            if (length <= 0) {  // the socket would block, or the peer has closed
                traceMessage("Length for reading handshake message was not correct");
                done = true;
                return length == 0 ? Code::Engine::peerClosed : length;
            }
            return takeHandshakeMessage(*this, buffer, capacity, done);
        }
        case ContentType::changeCipherSpec:
            if (state != state_ChangeCipherSpecPending)
                step.reject(getContentRefusal(state, shp->recordHeader[0]));
            return RcvChangeCipherSpec();
        case ContentType::applicationData:
            if (shp->state >= state_Connect)
                return takeApplicationData(step);
            [[fallthrough]];
        default:
            step.reject(getContentRefusal(state, shp->recordHeader[0]));
    }
}
