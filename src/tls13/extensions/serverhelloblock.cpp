// The extensions of ServerHello and HelloRetryRequest: the server's choices from the ClientHello.

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "tls13/extensions/blocks.h"

namespace {

constexpr const char* notOnServers = "Servers should not decode server_hello.";

}  // namespace

// ---- ServerHello ----

void tls13ServerHelloExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ServerHelloExtns::encode");
    demandServer("Clients dont encode server_hello msgs.");
    // Removes what a previous call may have left, since appendAll only adds.
    list.clear();
    appendAll(list);
}

// Reads the version ahead of all other extensions. It does not demand that the server has sent
// one: the callers test isAccepted afterwards, because a missing version means a fallback in one
// case and an error in the other.
void tls13ServerHelloExtns::decodeVersion(TLSV13ExtensionList& list, const char* notOffered) {
    if (owner.getHellos().clientHello.extensions.list.find(ExtensionType::supportedVersions) == nullptr)
        throwError<ZVTSSLException>(Code::wrongState, notOffered);
    readAll(list, ExtensionType::supportedVersions);
}

// Returns false if a ServerHello cannot have this type, and leaves the reaction to the caller. A
// type that is possible but was not in the ClientHello is refused here.
bool tls13ServerHelloExtns::decodeAnswer(TLSV13SingleExtension& extension) {
    const unsigned type = extension.extension_type.get();
    // decodeVersion has read it already, and a second `read` would refuse it as a duplicate.
    if (type == ExtensionType::supportedVersions)
        return true;
    const tls13ExtnRow* const row = findExtnRow(type);
    if (row == nullptr || row->at(ExtnPlace::serverHello).decode == nullptr)
        return false;
    if (owner.getHellos().clientHello.extensions.list.find(type) == nullptr)
        refuse(Alert::unsupportedExtension, Code::unsupported);
    return read(extension);
}

void tls13ServerHelloExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ServerHelloExtns::decode");
    demandClient(notOnServers);
    decodeVersion(list, "Did not get a supported version extn");
    if (!isAccepted(ExtensionType::supportedVersions)) {
        // Version 3.3 on the wire is TLS 1.2. Without supported_versions, the server has not
        // chosen TLS 1.3, so the exception signals a fallback and the rest of the block is not
        // read.
        engine.helloVersion = {3, 3};
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    }
    for (unsigned i = 0; i < list.count(); ++i) {
        if (!decodeAnswer(list.at(i))) {
            traceType(list.at(i));
            refuse(Alert::unsupportedExtension, Code::badMessage);
        }
    }
    // A key share is required even if the server resumes a session, so a pre-shared key alone is
    // not enough.
    if (!isAccepted(ExtensionType::keyShare))
        refuse(Alert::missingExtension, Code::badMessage);
    // The session is not new if the client has tried to resume it. Only after the whole block has
    // been read is it certain that the server did not accept the ticket.
    if (!engine.session->newSession && !isAccepted(ExtensionType::preSharedKey))
        tls13ServerHelloPreSharedKey(&owner, &engine).noteDeclinedTicket();
}

void tls13ServerHelloRetryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ServerHelloRetryExtns::decode");
    demandClient(notOnServers);
    decodeVersion(list, "no supported version");
    // There is no fallback after a HelloRetryRequest, so a missing version is an error here.
    if (!isAccepted(ExtensionType::supportedVersions))
        refuse(Alert::missingExtension, Code::badMessage);
    for (unsigned i = 0; i < list.count(); ++i) {
        // Unlike in the first ServerHello, an unknown type is only traced, and the handshake goes
        // on.
        if (!decodeAnswer(list.at(i)))
            traceType(list.at(i));
    }
    if (!isAccepted(ExtensionType::keyShare))
        refuse(Alert::missingExtension, Code::badMessage);
    if (!engine.session->newSession && !isAccepted(ExtensionType::preSharedKey)) {
        tls13ServerHelloPreSharedKey(&owner, &engine).noteDeclinedTicket();
        owner.createCryptoProcessor(engine.negotiatedCipher);  // the current one contains the ticket's secrets
    }
}

// ---- HelloRetryRequest ----

void tls13HelloRetryRequestExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13HelloRetryRequestExtns::encode");
    demandServer("Clients should not encode hello_retry_requests.");
    TLSV13ExtensionList& offered = owner.getHellos().clientHello.extensions.list;
    // Tested on the client's hello before the list is touched, because a HelloRetryRequest makes
    // sense only for a client that has offered its versions this way.
    if (offered.find(ExtensionType::supportedVersions) == nullptr)
        refuse(Alert::missingExtension, Code::badMessage);
    list.clear();
    appendAll(list);
}

void tls13HelloRetryRequestExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13HelloRetryRequestExtns::decode");
    demandClient("Servers should not decode hello_retry_requests.");
    const bool isShareOffered = owner.getHellos().clientHello.extensions.list.find(ExtensionType::keyShare) != nullptr;
    readAll(list, ExtensionType::cookie);  // first, because a mark in it starts the post-quantum mode
    // Must follow the cookie: the processor decapsulates the ciphertext only if pqcDemoNegotiated
    // is already set.
    readAll(list, ExtensionType::pqcKeyShare);
    if (engine.connection->settings.pqcDemoNegotiated && !isAccepted(ExtensionType::pqcKeyShare))
        refuse(Alert::missingExtension, Code::badMessage);
    for (unsigned i = 0; i < list.count(); ++i) {
        const unsigned type = list.at(i).extension_type.get();
        // Both types were read above, and another `read` would refuse them as duplicates.
        if (type == ExtensionType::cookie || type == ExtensionType::pqcKeyShare)
            continue;
        // The server may ask for another share only if the client has sent the key_share extension
        // at all.
        if (type == ExtensionType::keyShare && !isShareOffered)
            refuse(Alert::unsupportedExtension, Code::unsupported);
        if (!read(list.at(i))) {
            traceType(list.at(i));
            refuse(Alert::unsupportedExtension, Code::badMessage);
        }
    }
    // A cookie is a sufficient reason for a HelloRetryRequest. But in the post-quantum mode, the share must be sent again in any case, sealed.
    const bool isShareDue = isShareOffered && (engine.connection->settings.pqcDemoNegotiated || !isAccepted(ExtensionType::cookie));
    // Example: supported_versions and a cookie without key_share are enough in the normal mode,
    // but are refused in the post-quantum mode if the client had offered a share. With neither
    // cookie nor key_share, the message is refused in both modes after such an offer.
    if (!isAccepted(ExtensionType::supportedVersions) || (isShareDue && !isAccepted(ExtensionType::keyShare)))
        refuse(Alert::missingExtension, Code::badMessage);
}
