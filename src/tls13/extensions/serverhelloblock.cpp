// The extensions of ServerHello and HelloRetryRequest: what the server has chosen from the ClientHello.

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
    list.clear();
    append(list, d_supportedVersions);
    append(list, d_preSharedKey);
    append(list, d_keyShare);
}

void tls13ServerHelloExtns::decodeVersion(TLSV13ExtensionList& list, const char* notOffered, const char* duplicate) {
    if (owner.getHellos().clientHello.extensions.list.find(ExtensionType::supportedVersions) == nullptr)
        throwError<ZVTSSLException>(Code::wrongState, notOffered);
    const tls13ExtnRow rows[] = {{ExtensionType::supportedVersions, d_supportedVersions, duplicate}};
    dispatchAll(list, rows);
}

bool tls13ServerHelloExtns::decodeAnswer(TLSV13SingleExtension& extension) {
    const unsigned type = extension.extension_type.get();
    if (type == ExtensionType::supportedVersions)
        return true;
    const tls13ExtnRow rows[] = {
        {ExtensionType::keyShare, d_keyShare, "More than one key share extn in extn block"},
        {ExtensionType::preSharedKey, d_preSharedKey, "More than preSharedKey extn in extn block"},
    };
    const bool isAnswer = type == ExtensionType::keyShare || type == ExtensionType::preSharedKey;
    if (isAnswer && owner.getHellos().clientHello.extensions.list.find(type) == nullptr)
        refuse(Alert::unsupportedExtension, Code::unsupported);
    return dispatch(extension, rows);
}

void tls13ServerHelloExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ServerHelloExtns::decode");
    demandClient(notOnServers);
    decodeVersion(list, "Did not get a supported version extn", "More than one supported version extn in extn block");
    if (!d_supportedVersions.present) {
        connection.helloVersion = {3, 3};
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    }
    for (unsigned i = 0; i < list.count(); ++i) {
        if (!decodeAnswer(list.at(i))) {
            traceType(list.at(i));
            refuse(Alert::unsupportedExtension, Code::badMessage);
        }
    }
    if (!d_keyShare.present)
        refuse(Alert::missingExtension, Code::badMessage);
    if (!connection.session->newSession && !d_preSharedKey.present)
        d_preSharedKey.noteDeclinedTicket();
}

void tls13ServerHelloRetryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ServerHelloRetryExtns::decode");
    demandClient(notOnServers);
    decodeVersion(list, "no supported version", "More than one supported versions extn in extn block");
    if (!d_supportedVersions.present)
        refuse(Alert::missingExtension, Code::badMessage);
    for (unsigned i = 0; i < list.count(); ++i) {
        if (!decodeAnswer(list.at(i)))
            traceType(list.at(i));
    }
    if (!d_keyShare.present)
        refuse(Alert::missingExtension, Code::badMessage);
    if (!connection.session->newSession && !d_preSharedKey.present) {
        d_preSharedKey.noteDeclinedTicket();
        owner.createCryptoProcessor(connection.negotiatedCipher);  // the present one has the ticket's secrets
    }
}

// ---- HelloRetryRequest ----

void tls13HelloRetryRequestExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13HelloRetryRequestExtns::encode");
    demandServer("Clients should not encode hello_retry_requests.");
    TLSV13ExtensionList& offered = owner.getHellos().clientHello.extensions.list;
    if (offered.find(ExtensionType::supportedVersions) == nullptr)
        refuse(Alert::missingExtension, Code::badMessage);
    list.clear();
    append(list, d_supportedVersions);
    if (offered.find(ExtensionType::keyShare) != nullptr)
        append(list, d_keyShare);
    if (connection.connection->settings.pqcDemoNegotiated) {
        append(list, d_cookie);
        append(list, d_pqcKeyShare);
    }
}

void tls13HelloRetryRequestExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13HelloRetryRequestExtns::decode");
    demandClient("Servers should not decode hello_retry_requests.");
    const tls13ExtnRow cookie[] = {{ExtensionType::cookie, d_cookie, "More than one cookie extn in extn block"}};
    const tls13ExtnRow postQuantum[] = {{ExtensionType::pqcKeyShare, d_pqcKeyShare, "More than one pqcKeyShare extn in extn block"}};
    const tls13ExtnRow second[] = {
        {ExtensionType::supportedVersions, d_supportedVersions, "More than one supported versions extn in extn block"},
        {ExtensionType::keyShare, d_keyShare, "More than one key share extn in extn block"},
    };
    const bool isShareOffered = owner.getHellos().clientHello.extensions.list.find(ExtensionType::keyShare) != nullptr;
    dispatchAll(list, cookie);  // its mark begins the post-quantum mode
    dispatchAll(list, postQuantum);
    if (connection.connection->settings.pqcDemoNegotiated && !d_pqcKeyShare.present)
        refuse(Alert::missingExtension, Code::badMessage);
    for (unsigned i = 0; i < list.count(); ++i) {
        const unsigned type = list.at(i).extension_type.get();
        if (type == ExtensionType::cookie || type == ExtensionType::pqcKeyShare)
            continue;
        if (type == ExtensionType::keyShare && !isShareOffered)
            refuse(Alert::unsupportedExtension, Code::unsupported);
        if (!dispatch(list.at(i), second)) {
            traceType(list.at(i));
            refuse(Alert::unsupportedExtension, Code::badMessage);
        }
    }
    if (!d_supportedVersions.present || (isShareOffered && !d_keyShare.present))
        refuse(Alert::missingExtension, Code::badMessage);
}
