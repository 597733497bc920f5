// The extensions of the encrypted messages: EncryptedExtensions, CertificateRequest and the entries of a Certificate.

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "tls13/extensions/blocks.h"

// ---- EncryptedExtensions ----

namespace {
// Whether the trace calls an extension forbidden in EncryptedExtensions, because it belongs to other messages. Extensions for older servers count as
// unknown, and so do two others: early data is allowed there, and the type of the post-quantum share means nothing to most peers.
bool isOfOtherMessages(unsigned type) {
    // This only chooses the words of the trace. The decoder refuses both kinds with the same
    // alert.
    const tls13ExtnRow* const row = findExtnRow(type);
    return row != nullptr && !row->isForOlderServers && type != ExtensionType::earlyData && type != ExtensionType::pqcKeyShare;
}
}  // namespace

void tls13EncryptedExtensionsExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13EncryptedExtensionsExtns::encode");
    demandServer("Clients dont encode encrypted extension extn msgs.");
    list.clear();
    appendAll(list);
}

void tls13EncryptedExtensionsExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13EncryptedExtensionsExtns::decode");
    demandClient("Servers should not decode encrytped extns.");
    for (unsigned i = 0; i < list.count(); ++i) {
        // False means that no row reads this type in this message. Here that ends the handshake,
        // whereas ClientHello and CertificateRequest only trace it: EncryptedExtensions answers
        // the client's own offers, so there should be nothing unknown in it.
        if (read(list.at(i)))
            continue;
        traceType(list.at(i), isOfOtherMessages(list.at(i).extension_type.get()) ? "Forbidden Extension (hex) " : "Unknown Extension (hex) ");
        refuse(Alert::illegalParameter, Code::badMessage);
    }
    // This waits until the loop is done, as the extensions may come in any order. With the setting
    // on, a server that does not confirm the name is refused.
    if (engine.connection->settings.serverNameRequestCritical && !isAccepted(ExtensionType::serverName))
        refuse(Alert::handshakeFailure, Code::badMessage);
}

// ---- CertificateRequest ----

void tls13CertificateRequestExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateRequestExtns::encode");
    demandServer("Clients should not encode certificate requests.");
    list.clear();
    appendAll(list);
}

void tls13CertificateRequestExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateRequestExtns::decode");
    demandClient("Servers should not decode certificate requests.");
    // Cleared first, so that a value left by an earlier request does not count for this one.
    engine.statusRequestAccepted = false;
    for (unsigned i = 0; i < list.count(); ++i) {
        const unsigned type = list.at(i).extension_type.get();
        // Both are kept for the steps after the loop. The certificate can be chosen only when the
        // peer's schemes are settled, wherever these extensions stand in the list.
        const bool isLater = type == ExtensionType::signatureAlgorithmsCert || type == ExtensionType::certificateAuthorities;
        if (!isLater && !read(list.at(i)))
            traceType(list.at(i));
    }
    settlePeerSchemes(list);
    tls13CertificateRequestCertificateAuthorities(&owner, &engine).chooseCertificate(list);
}

// ---- One entry of a Certificate ----

void tls13CertificateEntryExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryExtns::encode");
    // The list is emptied even if no status is wanted, so the entry then gets an empty block and
    // keeps nothing from before.
    list.clear();
    if (!d_isStatusWanted)
        return;
    TLSV13SingleExtension extension;
    d_statusRequest.encode(extension);
    // The processor may find no OCSP answer to send. Then present stays false and the entry goes
    // out without the extension.
    if (d_statusRequest.present)
        list.addChild(std::move(extension));
}

void tls13CertificateEntryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryExtns::decode");
    for (unsigned i = 0; i < list.count(); ++i) {
        // A status request is the only extension accepted in an entry; others are traced and
        // refused.
        if (list.at(i).extension_type.get() != ExtensionType::statusRequest) {
            tls13HandshakeExtnProcessor::traceType(list.at(i));
            refuse(Alert::decodeError, Code::badMessage);
        }
        // The flag left by an earlier decode shows the repetition. This is why each entry needs an
        // object of its own: with a shared one, the answer of the second certificate would look
        // like a duplicate.
        if (d_statusRequest.present)
            throwError<ZVTSSLException>(Code::wrongState, "More than one status request extn in extn block");
        // Which request counts depends on the role. A server reads the client's chain and checks
        // whether it asked for staples itself; a client looks for status_request in the hello it
        // sent. An answer nobody requested is refused, as TLS 1.3 demands.
        const bool isStapleRequested = engine.isServer ? owner.d_isClientStapleRequested
                                                       : owner.getHellos().clientHello.extensions.list.find(ExtensionType::statusRequest) != nullptr;
        if (!isStapleRequested)
            refuse(Alert::unsupportedExtension, Code::unsupported);
        d_statusRequest.decode(list.at(i));
    }
}
