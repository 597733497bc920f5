// The extensions of the first ClientHello, and the parts common to both ClientHellos.

#include <algorithm>

#include "certificate/keys.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/environment/hellos.h"
#include "state/states.h"
#include "tls13/extensions/blocks.h"
#include "tls13/keys/schemes.h"
#include "tls13/messages/certificates.h"
#include "tls13/records/recordprocessor.h"

namespace {

constexpr std::uint32_t helloLengthUnset = 200;  // the handle's paddingLength while no hello is being built

// Measures by really encoding into a scratch buffer, so the result counts the same bytes that the
// list will take in the message.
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
    for (const tls13ExtnRow& row : getExtnTable()) {
        // Rows marked mayVanish are passed over here. The modes, the padding and the ticket come
        // from appendEnding, because their order at the end matters.
        if (row.inSecondHello != InSecondHello::mayVanish)
            append(list, row.type);
    }
    appendEnding(list);
}

void tls13ClientHelloExtns::appendPadding(TLSV13ExtensionList& list, unsigned following) {
    if (!engine.connection->environment->hellos->paddingExtensionEnable)
        return;
    // paddingLength carries the total to the padding processor. If it holds 60 on entry, the list
    // takes 150 bytes and the ticket after it 90, the processor sees 300. Afterwards it goes back
    // to the idle value, so that the next hello does not start from this sum.
    engine.paddingLength += getEncodedLength(list) + following;
    append(list, ExtensionType::padding);
    engine.paddingLength = helloLengthUnset;
}

// pre_shared_key must be last: its binders cover everything before them, including the padding.
void tls13ClientHelloExtns::appendEnding(TLSV13ExtensionList& list) {
    // The ticket is built in a list of its own, since the padding must know its length but stand
    // before it. It is tried only if the key exchange modes were written, because TLS 1.3 does not
    // allow pre_shared_key without them, and only for a session that is not new.
    TLSV13ExtensionList ticket;
    if (append(list, ExtensionType::pskKeyExchangeModes) && !engine.session->newSession)
        append(ticket, ExtensionType::preSharedKey);
    appendPadding(list, getEncodedLength(ticket));
    // The ticket list stays empty if the processor had nothing to write, and then the padding ends
    // the hello.
    if (ticket.count() != 0)
        list.addChild(std::move(ticket.at(0)));
}

// ---- Server ----

bool tls13ClientHelloExtns::isRetryNeeded() const {
    // Only acceptShare fills this value. It is still empty after decode if the client sent no
    // share, if no share was for an allowed group, or if the post-quantum mode demands a sealed
    // share, which a first hello cannot have.
    return owner.getHellos().serverKeyShare.key_exchange.getValue().empty();
}

void tls13ClientHelloExtns::decodeSupportedVersions(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloExtns::decodeSupportedVersions");
    demandServer(onlyServersDecode);
    readAll(list, ExtensionType::supportedVersions);
    // A hello without the extension gives readAll nothing to read, so it ends in the fallback too.
    if (!isAccepted(ExtensionType::supportedVersions))
        throwError<ZVTSSLException>(Code::fallbackSignal, "fallback");
    engine.version = {3, 4};
}

// The order matters, so the list is read in several passes: the client's schemes determine the key, a ticket is valid only for the certificate of
// that key, and an accepted ticket replaces the crypto processor, which then gets the shared secret.
void tls13ClientHelloExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloExtns::decode");
    demandServer(onlyServersDecode);
    decodeOffers(list);
    // Early data can follow the hello at once, without waiting for an answer, so the record
    // processor is told before the rest of the hello is processed.
    if (list.find(ExtensionType::earlyData) != nullptr)
        owner.getRecordProcessor()->expectEarlyData();
    SecureSocSettings& settings = engine.connection->settings;
    if (settings.pqcDemoNegotiated) {
        readAll(list, ExtensionType::pqcKeyShare);
        if (!isAccepted(ExtensionType::pqcKeyShare))
            refuse(Alert::missingExtension, Code::badMessage);
    }
    // The setting is overwritten with the client's offer: without the extension, it is switched
    // off for this connection even if it was on.
    settings.postHandshakeAuthEnable = isAccepted(ExtensionType::postHandshakeAuth);
    decodeKeys(list, owner.getHellos().isTicketWithKeyExchange);
}

void tls13ClientHelloExtns::decodeOffers(TLSV13ExtensionList& list) {
    // These types are left out of the general pass. decodeSupportedVersions has its own call, and
    // the others are read at a fixed point, because they depend on the key, the ticket or the
    // mode.
    constexpr unsigned later[] = {ExtensionType::preSharedKey, ExtensionType::supportedVersions, ExtensionType::keyShare, ExtensionType::pqcKeyShare,
                                  ExtensionType::signatureAlgorithmsCert};
    // The second hello comes through here too, so what the first one left behind must be dropped
    // before reading.
    owner.d_serverNameMatched = false;
    owner.getHellos().answers.clear();
    for (unsigned i = 0; i < list.count(); ++i) {
        // An extension that no row reads is only traced: TLS 1.3 requires servers to ignore the
        // ones they do not know.
        if (std::ranges::find(later, list.at(i).extension_type.get()) == std::end(later) && !read(list.at(i)))
            traceType(list.at(i));
    }
}

void tls13ClientHelloExtns::decodeKeys(TLSV13ExtensionList& list, bool mayUseTicket) {
    settlePeerSchemes(list);
    chooseKey();
    readAll(list, ExtensionType::preSharedKey);
    // The two callers decide differently whether a ticket is usable: the first hello passes
    // isTicketWithKeyExchange, the second one whether the modes extension was accepted.
    if (isAccepted(ExtensionType::preSharedKey) && !mayUseTicket)
        refuse(Alert::missingExtension, Code::badMessage);
    // Both extensions are required even if a ticket was accepted, so a resumption without a key
    // exchange is refused. A key_share with an empty list still counts as accepted; then
    // isRetryNeeded reports that another share must be requested.
    readAll(list, ExtensionType::keyShare);
    if (isAccepted(ExtensionType::keyShare) && isAccepted(ExtensionType::supportedGroups))
        return;
    traceMessage("Must be a key_share and a supported_groups extn, if there was no preshared_key extn");
    refuse(Alert::missingExtension, Code::badMessage);
}

// Whether the client accepts signatures of the key just loaded. If its certificate is signed with MD5 or SHA-224, the key is not used: TLS 1.3 has no
// scheme for these.
bool tls13ClientHelloExtns::isKeyAccepted(bool demandsCurve) const {
    std::uint32_t hash = 0, type = 0, bits = 0;
    bool isSHA3 = false;
    ZVTASNECParameters curve;
    ZVTASNx509Extensions extensions;
    engine.getLocalCertificateSignatureInfo(hash, isSHA3, type, bits, curve, extensions);
    if (hash == HashCode::MD5 || (hash == HashCode::SHA224 && !isSHA3))
        return false;
    // With no schemes from the peer, this is false for any key. If demandsCurve is set, one and
    // the same scheme must fit both the key and its curve.
    return std::ranges::any_of(owner.d_peerSignatureSchemes, [&](const auto& scheme) {
        return isSchemeForKey(scheme.get(), *engine.localKeyRecord) && (!demandsCurve || isOnCurveOfScheme(scheme.get(), *engine.localKeyRecord));
    });
}

void tls13ClientHelloExtns::chooseKey() {
    const SecureSocSettings& settings = engine.connection->settings;
    if (settings.pqcDemoNegotiated && hasHybridKeys(engine)) {
        if (const int result = selectHybridKey(engine, HybridKey::classical); result != 0)
            refuse(Alert::handshakeFailure, result);
        return;
    }
    // Each attempt loads the key into the engine, and any_of stops at the first accepted one, so
    // that key is the one left loaded. A label that cannot be loaded is traced and skipped.
    const auto findKey = [&](bool demandsCurve) {
        return std::ranges::any_of(settings.keyLabelList, [&](const ZVTConstString& label) {
            if (cms_setSSLKey(ZVTString(std::string_view(label)), KeyRole::server, engine) == 0 && engine.localKeyRecord != nullptr)
                return isKeyAccepted(demandsCurve);
            traceMessage("bad label?", ZVTTraceMask::failure);
            return false;
        });
    };
    // Two rounds: first only keys on the curve of an accepted scheme, then without regard to the
    // curve. If the first label fits by type only and the second by curve too, the second is
    // chosen; without the second, the first one is taken in the next round.
    if (!settings.keyLabelList.empty() && !findKey(true) && !findKey(false))
        refuse(Alert::handshakeFailure, Code::unsupported);
    // If there is a key map for server names but no name was accepted, the key of keyLabel is
    // loaded below and replaces the one found above.
    if (settings.serverNameKeyMap.isEmpty() || isAccepted(ExtensionType::serverName))
        return;
    if (const int result = cms_setSSLKey(settings.keyLabel, KeyRole::server, engine); result != 0)
        refuse(Alert::handshakeFailure, result);
}
