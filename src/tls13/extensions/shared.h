/*
 * Lets extension classes written for older TLS versions work as TLS 1.3 processors. Each call
 * builds a temporary tls13SharedMethod from owner and engine, and converts between its encoded
 * bytes and a TLSV13SingleExtension. On a server, decoding the ClientHello stores the answers in
 * owner.getHellos().answers, and encoding EncryptedExtensions looks them up there by type, so the
 * hello must be decoded first. Nothing is kept in the temporary object between the two steps.
 */
#pragma once

#include "engine/protocolmanager.h"
#include "extension/methods.h"
#include "state/environment/sessions.h"
#include "tls13/extensions/processor.h"
#include "tls13/records/alertprocessor.h"

// Extensions that also exist in older versions, handled by their classes for those versions (extension/methods.h).

template <class Method>
class tls13SharedMethod : public Method {
public:
    tls13SharedMethod(tls13ProtocolProcessor& owner, SSLHandle& engine)
        : Method(&engine, engine.protocolManager->getProtocol().get()), d_owner(owner) {}

private:
    tls13ProtocolProcessor& d_owner;

    // Overrides the older class's way of reporting an alert, so that its failures reach the peer
    // through the alert processor of TLS 1.3.
    void tellPeer(Alert::Description description, const char* text, int code) override {
        traceMessage(text);
        d_owner.getAlertProcessor()->encode(description, code);
    }
};

// Offered to all servers. The answer comes in EncryptedExtensions.
template <class Method>
class tls13SharedOffer : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PLACES(tls13SharedOffer, clientHello)

    void encode(TLSV13SingleExtension& extension) { writeWhole(extension, tls13SharedMethod<Method>(owner, engine).getExtensionRequest()); }
    void decode(TLSV13SingleExtension& extension) {
        const ZVTBuffer answer = tls13SharedMethod<Method>(owner, engine).parseExtensionRequest(TLSExtnMethod::encodeExtension(extension));
        owner.getHellos().answers.addEncoded(answer);
        // An empty answer leaves the extension unaccepted.
        present = !answer.empty();
    }
};

template <class Method>
class tls13SharedAnswer : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PLACES(tls13SharedAnswer, encryptedExtensions)

    void encode(TLSV13SingleExtension& extension) {
        const TLSV13SingleExtension* const answer = owner.getHellos().answers.find(Method::type);
        present = answer != nullptr;
        if (present)
            extension = *answer;
    }
    void decode(TLSV13SingleExtension& extension) {
        // A server may answer only what the client has offered, so the type is looked up in the
        // client's own hello before the reply is parsed.
        if (owner.getHellos().clientHello.extensions.list.find(Method::type) == nullptr)
            refuse(Alert::unsupportedExtension, Code::badMessage);
        tls13SharedMethod<Method>(owner, engine).parseExtensionReply(TLSExtnMethod::encodeExtension(extension));
        present = true;
    }
};

// Offered in case the server chooses an older version.
template <class Method>
class tls13OlderOffer : public tls13ExtnProcessor {
public:
    TLS13_EXTENSION_PLACES(tls13OlderOffer, clientHello)

    void encode(TLSV13SingleExtension& extension) {
        // One enabled older version is enough. With TLS 1.3 alone, nothing is written.
        if (engine.enabledProtocols & (ProtocolMask::TLSV10 | ProtocolMask::TLSV11 | ProtocolMask::TLSV12))
            writeWhole(extension, makeRequest());
    }

private:
    ZVTBuffer makeRequest() { return tls13SharedMethod<Method>(owner, engine).getExtensionRequest(); }
};

// An older server cannot use TLS 1.3 tickets, so it is asked for one of its own.
template <>
inline ZVTBuffer tls13OlderOffer<TLSExtnMethod::ST>::makeRequest() {
    if (!environment().sessions->sessionTicketEnable)
        return {};
    if (!engine.session->tls13TicketSession)
        return tls13SharedMethod<TLSExtnMethod::ST>(owner, engine).getExtensionRequest();
    // The session's ticket is for TLS 1.3, so the extension goes out with its type and no body,
    // which asks for a new ticket without presenting one.
    engine.session->ticketSession = true;
    return TLSExtnMethod::encodeExtension(TLSExtnMethod::ST::type);
}
