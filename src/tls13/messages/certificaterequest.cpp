// A server asks for the client's certificate, in the handshake or after it.

#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment.h"
#include "tls13/extensions/blocks.h"
#include "tls13/flightprocessor.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/messages/messageprocessor.h"

// A request after the handshake contains a unique number, which identifies its answer.
void tls13CertificateRequest::encodeContext(zvtsslDissector_Length1ByteVector& context) {
    SecureSocHandle& soc = *engine.connection;
    // In the handshake the context stays empty, as checkContext demands of the answer.
    if (!soc.settings.postHandshakeAuthEnable || !soc.postHandshakeCertRequestActive)
        return;
    // Tested before a number is taken. With a limit of 4, a fifth request is refused until
    // checkContext has removed an answered one.
    if (soc.pendingCertRequestContexts.size() >= soc.maxPendingCertRequests)
        refuse(Alert::illegalParameter, Code::badMessage);
    std::atomic<int>& counter = soc.environment->certRequestContextCounter;
    // The counter belongs to the environment, so connections share it. Two of them may see 0 at
    // the same time; adding the seed, instead of storing it, keeps the second from setting back a
    // counter that is already in use.
    if (counter == 0) {
        zvtsslData seed(owner.d_cryptoProcessor->genPublicRandomBytes(4));
        counter += static_cast<int>(peekNumber(seed, 4));
    }
    zvtsslData number;
    // The atomic increment gives concurrent callers different numbers: at 5, this request gets 5
    // and the next one 6. The cast lets a negative counter be written as four plain bytes.
    writeNumber(number, 4, static_cast<unsigned>(counter++));
    soc.certRequestContext = number.getBuffer();
    soc.pendingCertRequestContexts.push_back(soc.certRequestContext);
    context.setValue(soc.certRequestContext);
}

void tls13CertificateRequest::encode(TLSV13Handshake& message) {
    demandServer("Clients should not send Certificate Request.");
    TLSV13CertificateRequest request;
    encodeContext(request.certificate_request_context);
    tls13CertificateRequestExtns(&owner, &engine).encode(request.extensions.list);
    // The extension encoder decides whether to ask for a staple, so this can only be read from the
    // list after encoding.
    owner.d_isClientStapleRequested = request.extensions.list.find(ExtensionType::statusRequest) != nullptr;
    writeBody(message, HandshakeType::certificateRequest, request);
}

void tls13CertificateRequest::decodeContext(const zvtsslDissector_Length1ByteVector& context) {
    SecureSocHandle& soc = *engine.connection;
    const bool isInHandshake = !owner.getFlightProcessor()->isHandshakeComplete();
    // A client that has not enabled post-handshake authentication refuses a non-empty context at
    // any time. An accepted context is kept, because tls13Certificate::encode has to return it to
    // the server.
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
    tls13CertificateRequestExtns(&owner, &engine).decode(request.extensions.list);
    traceMessage([&](std::ostream& out) { request.display(out, 0, " "); }, ZVTTraceMask::dump);
}
