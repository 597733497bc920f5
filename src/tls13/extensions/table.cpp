/*
 * Builds, at compile time, the table that maps each extension type and message to the functions
 * that encode and decode the extension. row passes its processor classes to enter, which stores a
 * run function in the slot of each message that a class declares, and then fills the second hellos
 * from the first ones. At run time a caller gets a row from getExtnTable or findExtnRow and calls
 * the pointer for its message, if that is not null. A processor exists for one call only, so
 * whatever must last longer belongs in owner or engine.
 */
#include "tls13/extensions/table.h"

#include <algorithm>

#include "tls13/extensions/processors.h"
#include "tls13/extensions/shared.h"

namespace {

using namespace ExtensionType;
using enum InSecondHello;
using namespace TLSExtnMethod;

// Each combination of processor and direction becomes a plain function that fits
// tls13ExtnRow::Step. Its result is the processor's present flag, which encode or decode must set
// for the extension to count.
template <class Processor, bool isSent>
bool run(tls13ProtocolProcessor& owner, SSLHandle& engine, TLSV13SingleExtension& extension) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, isSent ? Processor::traceNames.encode : Processor::traceNames.decode);
    Processor processor(&owner, &engine);
    // The branch not taken is discarded at compile time, so a processor may have just one of the
    // two methods.
    if constexpr (isSent)
        processor.encode(extension);
    else
        processor.decode(extension);
    return processor.present;
}

template <class Processor>
constexpr void enter(tls13ExtnRow& row) {
    for (const ExtnPlace place : Processor::places) {
        // A missing method leaves the pointer as it was: null, or the entry of an earlier
        // processor in the same row. If two processors have the same method for one place, the
        // later one wins.
        if constexpr (requires { &Processor::encode; })
            row.at(place).encode = run<Processor, true>;
        if constexpr (requires { &Processor::decode; })
            row.at(place).decode = run<Processor, false>;
    }
}

// Only a processor that can encode counts as a sender here.
template <class Processor>
constexpr bool isSentIn(ExtnPlace place) {
    if constexpr (requires { &Processor::encode; })
        return std::ranges::find(Processor::places, place) != std::end(Processor::places);
    return false;
}

// Each processor declares its messages. The second hellos use the processors of the first ones, unless they have their own.
template <class... Processors>
constexpr tls13ExtnRow row(unsigned type, InSecondHello inSecondHello, const char* limit) {
    tls13ExtnRow made{type, inSecondHello, limit};
    (enter<Processors>(made), ...);
    for (const auto& [second, first] :
         {std::pair{ExtnPlace::secondClientHello, ExtnPlace::clientHello}, {ExtnPlace::secondServerHello, ExtnPlace::serverHello}}) {
        // Copies both steps at once. For older<RI>, whose processor declares clientHello only, the
        // second ClientHello gets the same encode as the first. A processor that only decodes in a
        // second hello does not prevent the copy, and its entry would be replaced.
        if (!(isSentIn<Processors>(second) || ...))
            made.at(second) = made.at(first);
    }
    return made;
}

// These rows carry an offer but no limit text, and the flag marks them as meant for older servers.
template <class Method>
constexpr tls13ExtnRow older() {
    tls13ExtnRow made = row<tls13OlderOffer<Method>>(Method::type, stays, "");
    made.isForOlderServers = true;
    return made;
}

// The order of the rows is the wire order, so moving one changes the messages. A type may have
// only one row, because findExtnRow returns the first match.
constexpr tls13ExtnRow table[] = {
    row<tls13ClientHelloSupportedVersions, tls13ServerHelloSupportedVersions>(supportedVersions, same, "one supported versions"),
    row<tls13ClientHelloPreSharedKey, tls13ServerHelloPreSharedKey>(preSharedKey, mayVanish, "one pre_shared_key"),  // last in a ClientHello
    row<tls13ClientHelloKeyShare, tls13ClientHelloRetryKeyShare, tls13HelloRetryRequestKeyShare, tls13ServerHelloKeyShare>(keyShare, changes,
                                                                                                                           "one key share"),
    row<tls13ClientHelloSupportedGroups, tls13EncryptedExtensionsSupportedGroups>(supportedGroups, same, "one supported groups"),
    row<tls13ClientHelloSignatureSchemes>(signatureAlgorithms, same, "one sig scheme"),
    row<tls13ClientHelloSignatureSchemesCert>(signatureAlgorithmsCert, same, "one sig scheme cert"),
    row<tls13CertificateRequestCertificateAuthorities>(certificateAuthorities, stays, ""),
    older<RI>(),
    older<EC_PF>(),
    older<ETM>(),
    older<EMS>(),
    older<NPN>(),
    older<LTS>(),
    older<TCA>(),
    older<ST>(),
    older<MCSR>(),
    row<tls13ClientHelloServerNameIndicator, tls13EncryptedExtensionsServerNameIndicator>(serverName, same, "one server name"),
    row<tls13Cookie, tls13CookieEcho>(cookie, changes, "one cookie"),
    row<tls13ClientHelloPostHandshakeAuth>(postHandshakeAuth, same, "one post handshake auth"),
    row<tls13ClientHelloStatusRequest, tls13CertificateRequestStatusRequest>(statusRequest, same, "one status request"),
    row<tls13SharedOffer<ALPN>, tls13EncryptedExtensionsALPN>(alpn, same, "one alpn"),
    row<tls13ClientHelloPQCKeyShare, tls13HelloRetryPQCKeyShare>(pqcKeyShare, stays, "one pqcKeyShare"),
    row<tls13ClientHelloPSKKeyExchangeMode>(pskKeyExchangeModes, mayVanish, "one pskKeyExchangeMode"),
    row<tls13Padding>(padding, mayVanish, "one padding"),
    // Neither sent nor answered by this library
    {earlyData, mayVanish},
    {signedCertificateTimestamp},
    {oidFilters},
};

}  // namespace

// The span refers to a constant with static storage, so it stays valid for the whole run of the
// program.
std::span<const tls13ExtnRow> getExtnTable() {
    return table;
}

// Searches the rows one by one, comparing their type member. The last three rows are found too,
// though all their steps are null, so a non-null result does not mean that a message has a
// function to call.
const tls13ExtnRow* findExtnRow(unsigned type) {
    const auto* const found = std::ranges::find(table, type, &tls13ExtnRow::type);
    return found != std::end(table) ? found : nullptr;
}
