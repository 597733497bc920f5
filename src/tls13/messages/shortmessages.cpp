// The short messages, and what all processors share.

#include "certificate/agents.h"
#include "cms/base/agent.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "state/validation.h"
#include "tls13/extensions/blocks.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/messageprocessor.h"

// Decoders call this before they read the body. refuse does not return, so a message of another
// type changes nothing here and costs the peer an alert.
void tls13HandshakeMessageProcessor::demandType(const TLSV13Handshake& message, unsigned type) const {
    if (message.hs_msg_type.get() != type)
        refuse(Alert::unexpectedMessage, Code::badPeer);
}

// Receiving such a message is the peer's mistake and is answered with an alert. Encoding one is a
// mistake on this side, so encode throws and sends nothing.
void tls13BadMessage::decode(TLSV13Handshake&) {
    refuse(Alert::unexpectedMessage, Code::badPeer);
}
void tls13BadMessage::encode(TLSV13Handshake&) {
    throwError<ZVTSSLException>(Code::wrongState, "tls13BadMessage");
}

void tls13EncryptedExtensions::encode(TLSV13Handshake& message) {
    TLSV13EncryptedExtensions extensions;
    tls13EncryptedExtensionsExtns(&owner, &connection).encode(extensions.list);
    writeBody(message, HandshakeType::encryptedExtensions, extensions);
}

void tls13EncryptedExtensions::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::encryptedExtensions);
    TLSV13EncryptedExtensions extensions;
    readBody(message, extensions);
    tls13EncryptedExtensionsExtns(&owner, &connection).decode(extensions.list);
}

// ---- CertificateRequest ----

// A request after the handshake bears a number of its own, by which the answer is known.
void tls13CertificateRequest::encodeContext(zvtsslDissector_Length1ByteVector& context) {
    SecureSocHandle& soc = *connection.connection;
    // During the handshake the context stays empty. Only a later request needs a number.
    if (!soc.settings.postHandshakeAuthEnable || !soc.postHandshakeCertRequestActive)
        return;
    // The check comes before the new entry is added, so the list never grows past the limit here:
    // with a limit of 2, the third open request is refused.
    if (soc.pendingCertRequestContexts.size() >= soc.maxPendingCertRequests)
        refuse(Alert::illegalParameter, Code::badMessage);
    std::atomic<int>& counter = soc.environment->certRequestContextCounter;
    // The counter belongs to the environment, so its connections draw from one sequence. Zero
    // counts as not yet seeded, and four random bytes then set the start.
    if (counter == 0) {
        zvtsslData seed(owner.d_cryptoProcessor->genPublicRandomBytes(4));
        counter += static_cast<int>(peekNumber(seed, 4));
    }
    zvtsslData number;
    // The increment is atomic, so two connections cannot draw the same value: a counter at 7 gives
    // 7 to this request and leaves 8 for the next.
    writeNumber(number, 4, static_cast<unsigned>(counter++));
    soc.certRequestContext = number.getBuffer();
    soc.pendingCertRequestContexts.push_back(soc.certRequestContext);
    context.setValue(soc.certRequestContext);
}

void tls13CertificateRequest::encode(TLSV13Handshake& message) {
    demandServer("Clients should not send Certificate Request.");
    TLSV13CertificateRequest request;
    encodeContext(request.certificate_request_context);
    tls13CertificateRequestExtns(&owner, &connection).encode(request.extensions.list);
    // This looks at the finished list, so it has to follow the encoding of the extensions. The
    // flag then tells what the request really contains.
    owner.d_isClientStapleRequested = request.extensions.list.find(ExtensionType::statusRequest) != nullptr;
    writeBody(message, HandshakeType::certificateRequest, request);
}

void tls13CertificateRequest::decodeContext(const zvtsslDissector_Length1ByteVector& context) {
    SecureSocHandle& soc = *connection.connection;
    const bool isInHandshake = !owner.getFlightProcessor()->isHandshakeComplete();
    // A context is accepted only after the handshake and with post-handshake authentication
    // enabled. An empty one passes in both cases, and also replaces the context of an earlier
    // request.
    if ((isInHandshake || !soc.settings.postHandshakeAuthEnable) && !context.getValue().empty())
        refuse(Alert::illegalParameter, Code::badMessage);
    soc.certRequestContext = context.getValue();
}

void tls13CertificateRequest::decode(TLSV13Handshake& message) {
    demandType(message, HandshakeType::certificateRequest);
    demandClient("Servers should not receive Certificate Request.");
    TLSV13CertificateRequest request;
    readBody(message, request);
    decodeContext(request.certificate_request_context);
    tls13CertificateRequestExtns(&owner, &connection).decode(request.extensions.list);
    traceMessage([&](std::ostream& out) { request.display(out, 0, " "); }, ZVTTraceMask::dump);
}

// ---- Finished ----

// The tickets issued so far stand for the peer as it was then. They may name the session by its ID, so a new certificate makes another session.
static void partFromEarlierTickets(SSLHandle& connection) {
    ZvtSSLSession& session = *connection.session;
    // An empty secret makes refreshSecrets take the next ticket for the first one, so it does not
    // fetch the old secrets from the cache again.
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
    // The comparison takes constant time, so its duration does not tell the peer how many bytes
    // were right.
    if (!equalInConstantTime(message.hs_body.getValue(), owner.d_cryptoProcessor->finishedVerifyDecode()))
        refuse(Alert::decryptError, Code::badMessage);
    // The certificate waits outside the session until the check above has succeeded. Without a
    // waiting one, the session keeps what it has.
    if (!owner.d_unprovenPeerCertificate.empty()) {
        // This must come before the exchange below, which overwrites the old certificate. The same
        // certificate again leaves earlier tickets usable.
        if (!(owner.d_unprovenPeerCertificate == connection.session->peerCertificate))
            partFromEarlierTickets(connection);
        connection.session->peerCertificate = std::exchange(owner.d_unprovenPeerCertificate, {});
        connection.peerCertificateChain = std::exchange(owner.d_unprovenPeerChain, {});
        connection.session->peerHostConstraints = std::exchange(owner.d_unprovenHostConstraints, {});
    }
    // Both calls follow the exchange, so they run with the proven certificate already in the
    // session.
    provePeer(connection);
    announcePeerCertificate();
}

void tls13Finished::announcePeerCertificate() {
    SecureSocHandle& soc = *connection.connection;
    const EnvironmentHandle& environment = *soc.environment;
    // A server calls the agent only if the client has sent a certificate. A client has no such
    // condition.
    if (!environment.peerCertReadyCallbackSet || !environment.peerCertReadyAgent || (connection.isServer && !connection.clientCertificateReceived))
        return;
    traceMessage("Calling peer cert ready callback");
    // The copy of the pointer keeps the buffer alive during the call, even if the application sets
    // other user data meanwhile.
    const std::shared_ptr<ZVTBuffer> userData = soc.userData;
    environment.peerCertReadyAgent->notify(&soc, userData ? userData->getValue() : nullptr);
}
