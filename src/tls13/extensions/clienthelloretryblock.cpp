// The extensions of the second ClientHello, which follows a HelloRetryRequest. It repeats the first one, but for the key share, and for what depends
// on it.

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/extensiontypeset.h"
#include "tls13/extensions/blocks.h"

namespace {

// Types that the second hello must bring just as the first one did. Tickets are bound anew, and padding depends on the length.
constexpr unsigned repeatedTypes[] = {
    ExtensionType::serverName, ExtensionType::statusRequest,     ExtensionType::supportedGroups,         ExtensionType::signatureAlgorithms,
    ExtensionType::alpn,       ExtensionType::postHandshakeAuth, ExtensionType::signatureAlgorithmsCert, ExtensionType::supportedVersions,
};
// Types that may vanish. A ticket does so when the request settled on a suite with another hash.
constexpr unsigned droppableTypes[] = {ExtensionType::earlyData, ExtensionType::padding, ExtensionType::preSharedKey,
                                       ExtensionType::pskKeyExchangeModes};

template <std::size_t Count>
bool isOneOf(unsigned type, const unsigned (&types)[Count]) {
    return std::ranges::find(types, type) != std::end(types);
}

ExtensionTypeSet getTypes(TLSV13ExtensionList& list) {
    ExtensionTypeSet types;
    for (unsigned i = 0; i < list.count(); ++i)
        types.insert(list.at(i).extension_type.get());
    return types;
}

// A nonce in the request extensions may be a fresh one.
bool isSameStatusRequest(TLSV13SingleExtension& a, TLSV13SingleExtension& b) {
    if (a.extension_data.length == 0 || b.extension_data.length == 0)
        return a.extension_data.length == b.extension_data.length;
    SSLV3Extension_CSR first, second;
    first.assign(a);
    second.assign(b);
    return first.request.status_type.get() == second.request.status_type.get() &&
           ZVTASNCBuffer(first.request.responder_id_list.getValue()) == ZVTASNCBuffer(second.request.responder_id_list.getValue());
}

}  // namespace

// ---- Client ----

void tls13ClientHelloRetryExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::encode");
    demandClient(onlyClientsEncode);
    list.clear();
    append(list, d_supportedVersions);
    append(list, d_retryKeyShare);
    append(list, d_supportedGroups);
    append(list, d_signatureSchemes);
    append(list, d_signatureSchemesCert);
    append(list, d_serverName);
    append(list, d_cookie);
    if (connection.connection->settings.postHandshakeAuthEnable)
        append(list, d_postHandshakeAuth);
    if (const TLSV13SingleExtension* const request = owner.getHellos().firstClientHello.extensions.list.find(ExtensionType::statusRequest))
        list.addChild(TLSV13SingleExtension(*request));  // with the same nonce
    append(list, d_alpn);
    const TLSV13SingleExtension* const kemShare = owner.getHellos().firstClientHello.extensions.list.find(ExtensionType::pqcKeyShare);
    if (kemShare != nullptr && !connection.connection->settings.pqcDemoNegotiated)
        list.addChild(TLSV13SingleExtension(*kemShare));  // a server that does not know it expects it again, like all the rest
    appendOlder(list);
    appendEnding(list);
    // The modes stay even when the ticket has gone: strict servers let nothing else vanish.
    const TLSV13SingleExtension* const modes = owner.getHellos().firstClientHello.extensions.list.find(ExtensionType::pskKeyExchangeModes);
    if (modes != nullptr && list.find(ExtensionType::pskKeyExchangeModes) == nullptr)
        list.addChild(TLSV13SingleExtension(*modes));
}

// ---- Server ----

TLSV13SingleExtension& tls13ClientHelloRetryExtns::findInFirst(unsigned type) {
    TLSV13SingleExtension* const found = owner.getHellos().firstClientHello.extensions.list.find(type);
    if (found == nullptr)
        refuse(Alert::illegalParameter, Code::badMessage);
    return *found;
}

void tls13ClientHelloRetryExtns::demandSame(TLSV13SingleExtension& extension) {
    const unsigned type = extension.extension_type.get();
    TLSV13SingleExtension& first = findInFirst(type);
    const bool isRepeated = type == ExtensionType::statusRequest
                                ? isSameStatusRequest(first, extension)
                                : ZVTASNCBuffer(first.extension_data.getValue()) == ZVTASNCBuffer(extension.extension_data.getValue());
    if (!isRepeated)
        refuse(Alert::illegalParameter, Code::badMessage);
}

void tls13ClientHelloRetryExtns::decodeSupportedVersions(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::decodeSupportedVersions");
    demandServer(onlyServersDecode);
    const tls13ExtnRow rows[] = {{ExtensionType::supportedVersions, d_supportedVersions, "More than one supported versions extn in extn block"}};
    for (unsigned i = 0; i < list.count(); ++i) {
        if (list.at(i).extension_type.get() == ExtensionType::supportedVersions && !d_supportedVersions.present)
            demandSame(list.at(i));
        dispatch(list.at(i), rows);
    }
}

void tls13ClientHelloRetryExtns::demandSameTypes(TLSV13ExtensionList& list) {
    const SecureSocSettings& settings = connection.connection->settings;
    TLSV13ExtensionList& first = owner.getHellos().firstClientHello.extensions.list;
    const ExtensionTypeSet inFirst = getTypes(first), inSecond = getTypes(list);
    for (unsigned i = 0; i < first.count(); ++i) {
        const unsigned type = first.at(i).extension_type.get();
        const bool isDroppable = isOneOf(type, droppableTypes) || (type == ExtensionType::pqcKeyShare && settings.pqcDemoNegotiated);
        if (!isDroppable && !inSecond.contains(type))
            refuse(Alert::illegalParameter, Code::badMessage);
    }
    for (unsigned i = 0; i < list.count(); ++i) {
        const unsigned type = list.at(i).extension_type.get();
        const bool isAddable = type == ExtensionType::padding || (type == ExtensionType::cookie && settings.pqcDemoEnable);
        if (!isAddable && !inFirst.contains(type))
            refuse(Alert::illegalParameter, Code::badMessage);
    }
}

void tls13ClientHelloRetryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::decode");
    demandServer(onlyServersDecode);
    const tls13ExtnRow first[] = {
        {ExtensionType::serverName, d_serverName, "More than one server name extn in extn block"},
        {ExtensionType::statusRequest, d_statusRequest, "More than one status request extn in extn block"},
        {ExtensionType::supportedGroups, d_supportedGroups, "More than one supported groups extn in extn block"},
        {ExtensionType::signatureAlgorithms, d_signatureSchemes, "More than one sig schemes extn in extn block"},
        {ExtensionType::alpn, d_alpn, "More than one alpn extn in extn block"},
        {ExtensionType::padding, d_padding, "More than one padding extn in extn block"},
        {ExtensionType::pskKeyExchangeModes, d_pskModes, "More than one pskKeyExchangeMode extn in extn block"},
        {ExtensionType::postHandshakeAuth, d_postHandshakeAuth, "More than one post handshake auth extn in extn block"},
        {ExtensionType::signatureAlgorithmsCert, d_signatureSchemesCert, "More than one sig schemes cert extn in extn block"},
    };
    const tls13ExtnRow ticket[] = {{ExtensionType::preSharedKey, d_preSharedKey, "More than one pre_shared_key extn in extn block"}};
    constexpr unsigned later[] = {ExtensionType::preSharedKey, ExtensionType::supportedVersions, ExtensionType::keyShare};

    demandSameTypes(list);
    d_preSharedKey.forgetFirstHello();
    owner.d_serverNameMatched = false;
    for (unsigned i = 0; i < list.count(); ++i) {
        TLSV13SingleExtension& extension = list.at(i);
        const unsigned type = extension.extension_type.get();
        if (type == ExtensionType::earlyData)
            refuse(Alert::illegalParameter, Code::badMessage);
        if (isOneOf(type, repeatedTypes))
            demandSame(extension);
        if (!dispatch(extension, first) && !isOneOf(type, later))
            traceType(extension);
    }
    notePeerSchemes(owner, d_signatureSchemes, d_signatureSchemesCert);
    chooseKey();
    dispatchAll(list, ticket);
    if (d_preSharedKey.present && !d_pskModes.present)
        refuse(Alert::missingExtension, Code::badMessage);
    decodeKeyShare(list, d_retryKeyShare);
}
