// The extensions of the second ClientHello, which follows a HelloRetryRequest. It repeats the first one, except for key share, cookie, ticket and
// padding.

#include <algorithm>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "codec/tls/extensiontypeset.h"
#include "tls13/extensions/blocks.h"

namespace {

// A set forgets order and repetitions, so comparisons with it show only whether a type occurs.
ExtensionTypeSet getTypes(TLSV13ExtensionList& list) {
    ExtensionTypeSet types;
    for (unsigned i = 0; i < list.count(); ++i)
        types.insert(list.at(i).extension_type.get());
    return types;
}

// The request extensions are not compared, because their nonce may be a new one.
bool isSameStatusRequest(TLSV13SingleExtension& a, TLSV13SingleExtension& b) {
    // Empty data has no structure to parse. It matches only other empty data, and returning here
    // keeps it away from assign.
    if (a.extension_data.length == 0 || b.extension_data.length == 0)
        return a.extension_data.length == b.extension_data.length;
    SSLV3Extension_CSR first, second;
    first.assign(a);
    second.assign(b);
    return first.request.status_type.get() == second.request.status_type.get() &&
           ZVTASNCBuffer(first.request.responder_id_list.getValue()) == ZVTASNCBuffer(second.request.responder_id_list.getValue());
}

}  // namespace

// The post-quantum share may be omitted if the HelloRetryRequest has answered it. Otherwise the server may not know this extension, and expects it
// again, like all others.
bool tls13ClientHelloRetryExtns::mayVanish(unsigned type) const {
    // On the client, the mode counts as negotiated once tls13Cookie::decode has found the mark, so
    // this answer can differ from the one before the HelloRetryRequest.
    if (type == ExtensionType::pqcKeyShare)
        return engine.connection->settings.pqcDemoNegotiated;
    const tls13ExtnRow* const row = findExtnRow(type);
    // A type without a row may not vanish, so a client that sent an unknown extension first must
    // send it again.
    return row != nullptr && row->inSecondHello == InSecondHello::mayVanish;
}

// ---- Client ----

void tls13ClientHelloRetryExtns::repeat(TLSV13ExtensionList& list, unsigned type) {
    if (const TLSV13SingleExtension* const first = owner.getHellos().firstClientHello.extensions.list.find(type))
        list.addChild(TLSV13SingleExtension(*first));
}

void tls13ClientHelloRetryExtns::encode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::encode");
    demandClient(onlyClientsEncode);
    list.clear();
    for (const bool isOlder : {false, true}) {  // extensions for older servers come after all others
        for (const tls13ExtnRow& row : getExtnTable()) {
            if (row.isForOlderServers != isOlder || mayVanish(row.type))
                continue;
            // Only rows marked as changing are encoded anew. If their processor writes nothing,
            // the old extension is copied: when the server asked only for its cookie, the key
            // share of the first hello goes out again unchanged.
            if (row.inSecondHello != InSecondHello::changes || !append(list, row.type))
                repeat(list, row.type);
        }
    }
    // Padding and ticket are made anew instead of copied, since the length of the hello and the
    // data covered by the binders have changed.
    appendEnding(list);
}

// ---- Server ----

void tls13ClientHelloRetryExtns::demandSame(TLSV13ExtensionList& list, unsigned type) {
    // If the second hello lacks the type, nothing is compared and the check passes;
    // demandSameTypes is what catches a missing extension. If the type occurs more than once, each
    // occurrence must match.
    TLSV13SingleExtension* const first = owner.getHellos().firstClientHello.extensions.list.find(type);
    const auto isSame = [&](TLSV13SingleExtension& second) {
        if (type == ExtensionType::statusRequest)
            return isSameStatusRequest(*first, second);
        return ZVTASNCBuffer(first->extension_data.getValue()) == ZVTASNCBuffer(second.extension_data.getValue());
    };
    for (unsigned i = 0; i < list.count(); ++i) {
        if (list.at(i).extension_type.get() == type && (first == nullptr || !isSame(list.at(i))))
            refuse(Alert::illegalParameter, Code::badMessage);
    }
}

void tls13ClientHelloRetryExtns::decodeSupportedVersions(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::decodeSupportedVersions");
    demandServer(onlyServersDecode);
    // The comparison comes first. The version was settled by the first hello, so a changed list is
    // an error here and not a reason for the fallback.
    demandSame(list, ExtensionType::supportedVersions);
    readAll(list, ExtensionType::supportedVersions);
}

void tls13ClientHelloRetryExtns::demandSameTypes(TLSV13ExtensionList& list) {
    TLSV13ExtensionList& first = owner.getHellos().firstClientHello.extensions.list;
    const ExtensionTypeSet inFirst = getTypes(first), inSecond = getTypes(list);
    // The first loop finds what is missing, the second what is new. If the first hello had no
    // pre_shared_key and the second one has, the second loop refuses it, although the ticket may
    // change between the hellos.
    for (unsigned i = 0; i < first.count(); ++i) {
        const unsigned type = first.at(i).extension_type.get();
        if (!mayVanish(type) && !inSecond.contains(type))
            refuse(Alert::illegalParameter, Code::badMessage);
    }
    for (unsigned i = 0; i < list.count(); ++i) {
        const unsigned type = list.at(i).extension_type.get();
        // A cookie can appear only as the echo of one from this server, which sends it in the
        // post-quantum mode alone. Without that mode enabled, a cookie is refused.
        const bool mayAppear = type == ExtensionType::padding || (type == ExtensionType::cookie && engine.connection->settings.pqcDemoEnable);
        if (!mayAppear && !inFirst.contains(type))
            refuse(Alert::illegalParameter, Code::badMessage);
    }
}

void tls13ClientHelloRetryExtns::decode(TLSV13ExtensionList& list) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13ClientHelloRetryExtns::decode");
    demandServer(onlyServersDecode);
    demandSameTypes(list);
    // TLS 1.3 forbids early data after a HelloRetryRequest, so a client that repeats the offer
    // breaks the protocol.
    if (list.find(ExtensionType::earlyData) != nullptr)
        refuse(Alert::illegalParameter, Code::badMessage);
    // The types are known to agree by now; this compares the contents of those rows that must not
    // change.
    for (const tls13ExtnRow& row : getExtnTable()) {
        if (row.inSecondHello == InSecondHello::same)
            demandSame(list, row.type);
    }
    tls13ClientHelloPreSharedKey(&owner, &engine).forgetFirstHello();
    decodeOffers(list);
    // decodeOffers passes over this type, and nothing here reads it: the share of the first hello
    // remains the one in use. It is only traced.
    if (const TLSV13SingleExtension* const share = list.find(ExtensionType::pqcKeyShare))
        traceType(*share);
    // The argument is right only after decodeOffers, which reads the modes of this second hello.
    decodeKeys(list, isAccepted(ExtensionType::pskKeyExchangeModes));
}
