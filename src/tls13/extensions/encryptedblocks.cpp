// The extensions of the encrypted messages: EncryptedExtensions, CertificateRequest and the entries of a Certificate.

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "tls13/extensions/blocks.h"

// ---- EncryptedExtensions ----

void tls13EncryptedExtensionsExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13EncryptedExtensionsExtns::encode");
    demandServer("Clients dont encode encrypted extension extn msgs.");
    list.clear();
    append(list, d_supportedGroups);
    append(list, d_serverName);
    append(list, d_alpn);
}

void tls13EncryptedExtensionsExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13EncryptedExtensionsExtns::decode");
    demandClient("Servers should not decode encrytped extns.");
    const tls13ExtnRow rows[] = {
        {ExtensionType::serverName, d_serverName, "More than one server name extn in extn block"},
        {ExtensionType::supportedGroups, d_supportedGroups, "More than one supported group extn in extn block"},
        {ExtensionType::alpn, d_alpn, "More than one alpn extn in extn block"},
    };
    using namespace ExtensionType;
    constexpr unsigned ofOtherMessages[] = {
        statusRequest, signatureAlgorithms, signedCertificateTimestamp, padding,    preSharedKey,      supportedVersions,
        cookie,        pskKeyExchangeModes, certificateAuthorities,     oidFilters, postHandshakeAuth, signatureAlgorithmsCert,
        keyShare};
    for (unsigned i = 0; i < list.count(); ++i) {
        if (dispatch(list.at(i), rows))
            continue;
        const bool isForbidden = std::ranges::find(ofOtherMessages, list.at(i).extension_type.get()) != std::end(ofOtherMessages);
        traceType(list.at(i), isForbidden ? "Forbidden Extension (hex) " : "Unknown Extension (hex) ");
        refuse(Alert::illegalParameter, Code::badMessage);
    }
    if (connection.connection->settings.serverNameRequestCritical && !d_serverName.present)
        refuse(Alert::handshakeFailure, Code::badMessage);
}

// ---- CertificateRequest ----

void tls13CertificateRequestExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateRequestExtns::encode");
    demandServer("Clients should not encode certificate requests.");
    list.clear();
    append(list, d_signatureSchemes);
    append(list, d_signatureSchemesCert);
    append(list, d_authorities);
    append(list, d_statusRequest);
}

void tls13CertificateRequestExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateRequestExtns::decode");
    demandClient("Servers should not decode certificate requests.");
    const tls13ExtnRow rows[] = {
        {ExtensionType::signatureAlgorithms, d_signatureSchemes, "More than one sig scheme extn in extn block"},
        {ExtensionType::signatureAlgorithmsCert, d_signatureSchemesCert, "More than one sig scheme cert extn in extn block"},
        {ExtensionType::certificateAuthorities, d_authorities, ""},  // may come again
        {ExtensionType::statusRequest, d_statusRequest, "More than one status request extn in extn block"},
    };
    connection.statusRequestAccepted = false;
    for (unsigned i = 0; i < list.count(); ++i) {
        if (!dispatch(list.at(i), rows))
            traceType(list.at(i));
    }
    notePeerSchemes(owner, d_signatureSchemes, d_signatureSchemesCert);
    if (list.find(ExtensionType::certificateAuthorities) == nullptr)
        d_authorities.chooseCertificate({});
}

// ---- One entry of a Certificate ----

void tls13CertificateEntryExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryExtns::encode");
    list.clear();
    if (d_isStatusWanted)
        append(list, d_statusRequest);
}

void tls13CertificateEntryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CertificateEntryExtns::decode");
    const tls13ExtnRow rows[] = {{ExtensionType::statusRequest, d_statusRequest, "More than one status request extn in extn block"}};
    const bool isStapleRequested = connection.isServer ? owner.d_isClientStapleRequested
                                                       : owner.getHellos().clientHello.extensions.list.find(ExtensionType::statusRequest) != nullptr;
    for (unsigned i = 0; i < list.count(); ++i) {
        if (list.at(i).extension_type.get() == ExtensionType::statusRequest && !d_statusRequest.present && !isStapleRequested)
            refuse(Alert::unsupportedExtension, Code::unsupported);
        if (!dispatch(list.at(i), rows)) {
            traceType(list.at(i));
            refuse(Alert::decodeError, Code::badMessage);
        }
    }
}
