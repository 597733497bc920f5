// The extensions of the first ClientHello, and what both ClientHellos share.

#include <algorithm>

#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/states.h"
#include "tls13/extensions/blocks.h"
#include "tls13/keys/schemes.h"
#include "tls13/messages/certificates.h"

namespace {

constexpr std::uint32_t helloLengthUnset = 200;  // of the handle's paddingLength
constexpr std::uint32_t olderVersions = ProtocolMask::TLSV10 | ProtocolMask::TLSV11 | ProtocolMask::TLSV12;

unsigned getEncodedLength(TLSV13ExtensionList& list) {
    zvtsslData encoded;
    list.encode(encoded);
    return encoded.getLength();
}

}  // namespace

// ---- Client ----

void tls13ClientHelloExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloExtns::encode");
    demandClient(onlyClientsEncode);
    list.clear();
    append(list, d_supportedVersions);
    append(list, d_keyShare);
    append(list, d_supportedGroups);
    append(list, d_signatureSchemes);
    append(list, d_signatureSchemesCert);
    appendOlder(list);
    append(list, d_serverName);
    if (connection.connection->settings.postHandshakeAuthEnable)
        append(list, d_postHandshakeAuth);
    append(list, d_statusRequest);
    append(list, d_alpn);
    if (connection.connection->settings.pqcDemoEnable)
        append(list, d_pqcKeyShare);
    appendEnding(list);
}

void tls13ClientHelloExtns::appendOlder(TLSV13ExtensionList& list) {
    if (connection.enabledProtocols & olderVersions)
        pre13ClientHelloExtns(&owner, &connection).encode(list);
}

void tls13ClientHelloExtns::appendPadding(TLSV13ExtensionList& list, unsigned following) {
    if (!connection.connection->environment->paddingExtensionEnable)
        return;
    connection.paddingLength += getEncodedLength(list) + following;
    append(list, d_padding);
    connection.paddingLength = helloLengthUnset;
}

// pre_shared_key comes last: its binders cover all that stands in front of them, the padding too.
void tls13ClientHelloExtns::appendEnding(TLSV13ExtensionList& list) {
    if (connection.session->newSession) {
        appendPadding(list, 0);
        return;
    }
    if (!connection.connection->environment->newSessionTicketEnable)
        return;
    append(list, d_pskModes);
    if (!d_pskModes.present)
        return;
    TLSV13ExtensionList ticket;
    append(ticket, d_preSharedKey);
    if (ticket.empty())
        return;
    appendPadding(list, getEncodedLength(ticket));
    list.addChild(std::move(ticket.at(0)));
}

// ---- Server ----

void tls13ClientHelloExtns::decodeSupportedVersions(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloExtns::decodeSupportedVersions");
    demandServer(onlyServersDecode);
    const tls13ExtnRow rows[] = {{ExtensionType::supportedVersions, d_supportedVersions, "More than one supported versions extn in extn block"}};
    for (unsigned i = 0; i < list.count(); ++i) {
        if (dispatch(list.at(i), rows) && d_supportedVersions.selected < TLSV13Version(3, 4))
            throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    }
    if (!d_supportedVersions.present)
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    connection.version = {3, 4};
}

// The key is chosen by the client's schemes, a ticket counts for the certificate of that key, and the shared secret goes with the ticket's suite:
// hence the passes.
void tls13ClientHelloExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloExtns::decode");
    demandServer(onlyServersDecode);
    SecureSocSettings& settings = connection.connection->settings;
    const tls13ExtnRow first[] = {
        {ExtensionType::serverName, d_serverName, "More than one server name extn in extn block"},
        {ExtensionType::statusRequest, d_statusRequest, "More than one status request extn in extn block"},
        {ExtensionType::supportedGroups, d_supportedGroups, "More than one supported groups extn in extn block"},
        {ExtensionType::signatureAlgorithms, d_signatureSchemes, "More than one sig scheme extn in extn block"},
        {ExtensionType::alpn, d_alpn, "More than one alpn extn in extn block"},
        {ExtensionType::padding, d_padding, "More than one padding extn in extn block"},
        {ExtensionType::pskKeyExchangeModes, d_pskModes, "More than one pskKeyExchangeMode extn in extn block"},
        {ExtensionType::postHandshakeAuth, d_postHandshakeAuth, "More than one post handshake auth extn in extn block"},
        {ExtensionType::signatureAlgorithmsCert, d_signatureSchemesCert, "More than one sig scheme cert extn in extn block"},
    };
    const tls13ExtnRow postQuantum[] = {{ExtensionType::pqcKeyShare, d_pqcKeyShare, "More than one pqcKeyShare extn in extn block"}};
    const tls13ExtnRow ticket[] = {{ExtensionType::preSharedKey, d_preSharedKey, "More than one pre_shared_key extn in extn block"}};
    constexpr unsigned later[] = {ExtensionType::preSharedKey, ExtensionType::supportedVersions, ExtensionType::keyShare, ExtensionType::pqcKeyShare};

    owner.d_serverNameMatched = false;
    for (unsigned i = 0; i < list.count(); ++i) {
        if (!dispatch(list.at(i), first) && std::ranges::find(later, list.at(i).extension_type.get()) == std::end(later))
            traceType(list.at(i));
    }
    if (settings.pqcDemoNegotiated) {
        dispatchAll(list, postQuantum);
        if (!d_pqcKeyShare.present)
            refuse(Alert::missingExtension, Code::badMessage);
    }
    settings.postHandshakeAuthEnable = d_postHandshakeAuth.present;
    notePeerSchemes(owner, d_signatureSchemes, d_signatureSchemesCert);
    chooseKey();
    dispatchAll(list, ticket);
    if (d_preSharedKey.present && !d_pskModes.hasKeyExchange)
        refuse(Alert::missingExtension, Code::badMessage);
    decodeKeyShare(list, d_keyShare);
}

// Does the client accept signatures of the key just loaded? A certificate that is signed with a broken hash is passed over.
bool tls13ClientHelloExtns::isKeyAccepted() const {
    std::uint32_t hash = 0, type = 0, bits = 0;
    bool isSHA3 = false;
    ZVTASNECParameters curve;
    ZVTASNx509Extensions extensions;
    connection.getLocalCertificateSignatureInfo(hash, isSHA3, type, bits, curve, extensions);
    if (hash == HashCode::MD5 || (hash == HashCode::SHA224 && !isSHA3))
        return false;
    return std::ranges::any_of(owner.d_peerSignatureSchemes,
                               [&](const auto& scheme) { return isSchemeForKey(scheme.get(), *connection.localKeyRecord); });
}

void tls13ClientHelloExtns::chooseKey() {
    const SecureSocSettings& settings = connection.connection->settings;
    if (settings.pqcDemoNegotiated && hasHybridKeys(connection)) {
        if (const int result = selectHybridKey(connection, HybridKey::classical); result != 0)
            refuse(Alert::handshakeFailure, result);
        return;
    }
    const auto isFit = [&](const ZVTConstString& label) {
        if (cms_setSSLKey(ZVTString(std::string_view(label)), KeyRole::server, connection) == 0 && connection.localKeyRecord != nullptr)
            return isKeyAccepted();
        traceMessage("bad label?", ZVTTraceMask::failure);
        return false;
    };
    if (!settings.keyLabelList.empty() && std::ranges::none_of(settings.keyLabelList, isFit))
        refuse(Alert::handshakeFailure, Code::unsupported);
    if (settings.serverNameKeyMap.isEmpty() || d_serverName.present)
        return;
    if (const int result = cms_setSSLKey(settings.keyLabel, KeyRole::server, connection); result != 0)
        refuse(Alert::handshakeFailure, result);
}

void tls13ClientHelloExtns::decodeKeyShare(TLSV13ExtensionList& list, tls13ClientHelloKeyShare& processor) {
    const tls13ExtnRow rows[] = {{ExtensionType::keyShare, processor, "More than one key share extn in extn block"}};
    processor.peerGroups = d_supportedGroups.groups;
    dispatchAll(list, rows);
    if (processor.present && d_supportedGroups.present)
        return;
    traceMessage("Must be a key_share and a supported_groups extn, if there was no preshared_key extn");
    refuse(Alert::missingExtension, Code::badMessage);
}
