// The identity of the peer, the names that both sides use, and the texts that identify a session.

#include "attribute/buffers.h"
#include "attribute/hostname.h"
#include "attribute/tables.h"
#include "certificate/list.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/utility.h"
#include "state/frame.h"
#include "state/handle.h"

namespace {

// Handles the buffer attributes for server names, expected and pinned peer identities, the peer id
// and session ids. Setters write to the target's settings or connection, and getters read the peer
// record that the engine reports and put the result into the answer. The table at the end binds
// the attribute ids to these functions, and findIdentityBuffer looks them up. Matching a server
// needs earlier calls: addIdentity collects expected names, while setPinnedIdentity followed by
// pinChain records a pin. matchServerId then tries the pins first, next the alternative names, and
// the common name if there are none of those.
bool isCleared(const BufferValue& value) {
    return value.empty() || value.isNone();
}

// The length of a host name includes its NUL, so that a wrong length is noticed.
template <bool critical>
int setServerNameRequest(Target& target, const BufferValue& value) {
    Soc& settings = target.settings();
    // Must come before the length check, because back() is undefined on an empty value. Clearing
    // also resets the critical flag, so it cannot carry over to a later name.
    if (isCleared(value)) {
        settings.serverNameRequest.clear();
        settings.serverNameRequestCritical = false;
        return ZVT_OK;
    }
    if (value.bytes.back() != '\0')
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    // The check above guarantees that find() succeeds. The stored name ends before the first NUL:
    // the five bytes "host" and NUL are kept as the four bytes "host".
    settings.serverNameRequest = ZVTBuffer(ZVTASNCBuffer(value.bytes.substr(0, value.bytes.find('\0'))));
    settings.serverNameRequestCritical = critical;
    return ZVT_OK;
}

// One entry: host name, NUL, key label, NUL.
template <bool critical>
int addServerName(Target& target, const BufferValue& value) {
    Soc& settings = target.settings();
    ZVTServerNameKeyMap& map = settings.serverNameKeyMap;
    if (isCleared(value)) {
        map.clear();
        settings.serverNameListCritical = false;
        return ZVT_OK;
    }
    const std::size_t end = value.bytes.find('\0');
    // Requires a final NUL and at least one byte after the first NUL. "a.com", NUL, "key", NUL has
    // 10 bytes and end = 5, which leaves "key" and its NUL for the label. "a.com" with just its
    // NUL has 6 bytes, so end + 1 equals the size and the entry is refused. A second NUL directly
    // after the first passes, with an empty label.
    if (value.bytes.back() != '\0' || end + 1 == value.bytes.size())
        return ZVT_ATTRIBUTE_INVALID_LENGTH;
    const ZVTString host(value.bytes.substr(0, end));
    const std::string_view rest = value.bytes.substr(end + 1);
    const ZVTString label(rest.substr(0, rest.find('\0')));
    traceMessage([&](std::ostream& out) { out << "name: " << host << "  keylabel: " << label; });
    // Runs before the add below, so the traced size and contents do not include the new entry yet.
    traceMessage([&](std::ostream& out) {
        out << "table size: " << map.size() << '\n';
        map.display(out);
    });
    map.add(host, label);
    // One flag serves the whole list, so the last call decides: adding a name through the
    // non-critical attribute also makes the earlier entries non-critical.
    settings.serverNameListCritical = critical;
    return ZVT_OK;
}

// Drops at most one trailing NUL and leaves earlier ones in place. The result is a view into the
// argument's bytes and must not outlive them.
std::string_view withoutNul(std::string_view text) {
    return text.ends_with('\0') ? text.substr(0, text.size() - 1) : text;
}
std::string_view viewOf(ZVTASNCBuffer bytes) {
    return {reinterpret_cast<const char*>(bytes.getValue()), bytes.getLength()};
}

// Only servers report which name was requested. It is the client's wish and proves nothing, so it is available even after a failed handshake.
int getRequestedServerName(const SSLHandle& engine, BufferAnswer& answer) {
    if (!engine.isServer)
        return ZVT_ATTRIBUTE_INVALID_ID;
    // Until the peer is proven, the name comes from the engine itself; afterwards it comes from
    // the peer record. Both may carry a final NUL, which is not part of the answer.
    const std::string_view name = withoutNul(engine.provenPeer ? getReportedPeer(engine).requestedServerName : engine.serverName);
    if (name.empty())
        return ZVT_ERROR_NO_RESULT;
    answer.keep(ZVTString(name));
    return ZVT_OK;
}

// Unlike getRequestedServerName, this works for clients too and treats a missing name as success:
// the answer is then left as it was.
int getServerName(const SSLHandle& engine, BufferAnswer& answer) {
    const std::string_view name = withoutNul(viewOf(getReportedPeer(engine).serverName));
    if (!name.empty())
        answer.keep(ZVTString(name));
    return ZVT_OK;
}

// Accepts up to 16 bytes, including none at all; 17 bytes are refused before anything changes. The
// drawn flag is reset because the id now comes from the application.
int setPeerId(Target& target, const BufferValue& value) {
    constexpr std::size_t longest = 16;
    if (value.bytes.size() > longest)
        return ZVT_PEERID_LENGTH_ERROR;
    target.connection->peerId = ZVTBuffer(value);
    target.connection->isPeerIdDrawn = false;
    return ZVT_OK;
}
int getPeerId(Target& target, BufferAnswer& answer) {
    const ZVTBuffer& peerId = target.connection->peerId;
    traceMessage([&](std::ostream& out) { out << "PEER_ID: \n" << ZVTUtility::hexdump(peerId); });
    answer.keep(ZVTString(ZVTASNCBuffer(peerId)));
    return ZVT_OK;
}

int getSessionId(const SSLHandle& engine, BufferAnswer& answer) {
    answer.keep(ZVTString(withoutNul(getReportedPeer(engine).sessionId)));
    return ZVT_OK;
}
// Leaves the answer untouched if the session has no such id, whereas getSessionId hands over its
// text even when that is empty.
int getSessionPeerId(const SSLHandle& engine, BufferAnswer& answer) {
    if (const ZVTString& text = getReportedPeer(engine).sessionPeerId; !text.empty())
        answer.keep(ZVTString(withoutNul(text)));
    return ZVT_OK;
}

int getPeerChain(const SSLHandle& engine, BufferAnswer& answer) {
    answer.keep(getReportedPeer(engine).chain);
    return ZVT_OK;
}

// Each call adds one identity to the list, and duplicates are kept. The order matters when one
// alternative name matches several identities, because the earliest added is then reported.
int addIdentity(Target& target, const BufferValue& value) {
    if (isCleared(value))
        target.settings().hostUriRefIds.clear();
    else
        target.settings().hostUriRefIds.change().push_back(value.text());
    return ZVT_OK;
}

// A pin takes two calls: first the identity, then the chain that is to represent it.
int setPinnedIdentity(Target& target, const BufferValue& value) {
    if (isCleared(value))
        target.settings().hostPinMap.clear();
    else
        target.settings().hostPinUri = value.text();
    return ZVT_OK;
}
int pinChain(Target& target, const BufferValue& value) {
    Soc& settings = target.settings();
    // A none value drops all pins and needs no pending identity. Any other value does need one,
    // even an empty value, which adds no pin but still discards the pending identity below.
    // try_emplace keeps an existing entry: if a chain is pinned to "a" and later to "b", it stays
    // with "a".
    if (value.isNone())
        settings.hostPinMap.clear();
    else if (settings.hostPinUri.empty())
        return ZVT_INVALID_STATE;
    else if (!value.empty())
        settings.hostPinMap.change().try_emplace(ZVTBuffer(value), settings.hostPinUri);
    // The identity is used up by one chain. Pinning a second chain to the same identity needs
    // another setPinnedIdentity call first.
    settings.hostPinUri.clear();
    return ZVT_OK;
}

// Finds the first expected identity that an alternative name of the certificate matches.
int matchAlternativeNames(const ZVTASNx509Extension& extension, const std::vector<ZVTString>& identities, ZVTString& matched) {
    ZVTASNSequenceOf<ZVTASNGeneralName> names;
    ZVTASNCBuffer value = extension.extnValue;
    if (const int error = names.read(value); error != 0) {
        traceNewError(old2newerr(error));
        return ZVT_ERROR_ASN;
    }
    // The certificate's order takes precedence over the application's. With names b, a in the
    // certificate and identities a, b expected, the result is b. Finding nothing also returns
    // ZVT_OK, so callers must look at `matched` to tell the difference.
    for (const ZVTASNGeneralName& name : names) {
        for (const ZVTString& identity : identities) {
            if (matchSanId(name, identity, matched) == 0 && !matched.empty())
                return ZVT_OK;
        }
    }
    return ZVT_OK;
}

// Returns the first identity that the subject's common name matches, or an empty string.
ZVTString matchCommonName(const ZVTASNx509Certificate& certificate, const std::vector<ZVTString>& identities) {
    const ZVTString name = getDNString(certificate.subject(), ZVTASNOID::VALUE_CommonName);
    for (const ZVTString& identity : identities) {
        if (matchesCommonName(name, identity))
            return identity;
    }
    return {};
}

// The identity to which the peer's chain is pinned, or null. A resumed session has no chain, so only the first certificate of the pin is compared.
const ZVTString* findPinnedIdentity(const Soc& settings, ZVTASNCBuffer chain, ZVTASNCBuffer certificate) {
    // A pinned chain has a three-byte length in front of its first certificate. For a certificate
    // of 1000 bytes the pin must have at least 1003 bytes, and 1000 bytes from offset 3 are
    // compared. The size test comes first so that a short pin is never read past its end.
    constexpr unsigned lengthSize = 3;
    const auto startsWithCertificate = [&](ZVTASNCBuffer pinned) {
        return pinned.getLength() >= lengthSize + certificate.getLength() && pinned.sub(lengthSize, certificate.getLength()) == certificate;
    };
    for (const auto& [pinned, identity] : *settings.hostPinMap) {
        // With a chain present the whole of it must be equal, so a different intermediate
        // certificate breaks the pin. The returned pointer refers into the settings' map and is
        // valid only while that entry exists.
        if (!identity.empty() && (chain.empty() ? startsWithCertificate(pinned) : chain == ZVTASNCBuffer(pinned)))
            return &identity;
    }
    return nullptr;
}

// Reports which expected identity the peer's certificate represents. A matching pin settles the
// question at once, without looking at names or host constraints. If nothing matches, the call
// still succeeds with an empty answer, so the application has to check the text and not just the
// return code.
int matchServerId(const SSLHandle& engine, BufferAnswer& answer) {
    TraceFunctionGuard guard(ZVTTraceMask::library, "matchServerId");
    const Soc& settings = engine.connection->settings;
    const PeerRecord& peer = getReportedPeer(engine);
    if (peer.getCertificate().empty())
        return ZVT_CERTIFICATE_NOT_AVAILABLE;
    if (const ZVTString* const pinned = findPinnedIdentity(settings, peer.chain, peer.getCertificate())) {
        answer.keep(*pinned);
        return ZVT_OK;
    }

    const ZVTASNx509Certificate certificate(peer.getCertificate());
    // Works on a copy, because identities outside the constraints are removed for this peer alone
    // and the configured list must stay complete. Filtering first covers both the alternative
    // names and the common name.
    std::vector<ZVTString> identities = *settings.hostUriRefIds;
    std::erase_if(identities, [&](const ZVTString& identity) { return !isIdentityPermitted(peer.hostConstraints, identity); });
    ZVTString matched;
    bool hasAlternativeNames = false;
    for (const ZVTASNx509Extension& extension : certificate.extensions()) {
        if (!(extension.extnID == ZVTASNOID::VALUE_SubjectAlternativeName) || !matched.empty())
            continue;
        // Set even if no name in the extension matches. The common name is then not consulted, and
        // the answer is empty.
        hasAlternativeNames = true;
        if (const int code = matchAlternativeNames(extension, identities, matched); code != ZVT_OK)
            return code;
    }
    answer.keep(hasAlternativeNames ? matched : matchCommonName(certificate, identities));
    return ZVT_OK;
}

// A null setter or getter marks a direction that the attribute does not offer. sortedById puts the
// rows in order for findById, so they can be grouped by topic here. The critical and non-critical
// variants share one function and differ in the template argument.
constexpr auto identityTable = sortedById(std::to_array<BufferAttribute>({
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_REQUEST), EC, C, setServerNameRequest<false>, fromEngine<getRequestedServerName>},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_CRITICAL_REQUEST), EC, none, setServerNameRequest<true>, nullptr},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_LIST), EC, none, addServerName<false>, nullptr},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME_CRITICAL_LIST), EC, none, addServerName<true>, nullptr},
    {NAMED(ZVT_SSL_EXTN_SERVERNAME), none, C, nullptr, fromEngine<getServerName>},

    {NAMED(ZVT_HOST_URI_REFID), EC, none, addIdentity, nullptr},
    {NAMED(ZVT_HOST_PIN_URI_REFID), EC, none, setPinnedIdentity, nullptr},
    {NAMED(ZVT_HOST_PIN_CERT_CHAIN), EC, none, pinChain, nullptr},
    {NAMED(ZVT_HOST_MATCHED_ID), none, C, nullptr, fromEngine<matchServerId>},
    {NAMED(ZVT_PEER_CERT_CHAIN), none, C, nullptr, fromEngine<getPeerChain>},

    {NAMED(ZVT_PEER_ID), C, C, setPeerId, getPeerId},
    {NAMED(ZVT_SID_VALUE), none, C, nullptr, fromEngine<getSessionId>},
    {NAMED(ZVT_SSL_EXTN_SESSIONTICKET_ID), none, C, nullptr, fromEngine<getSessionPeerId>},
}));

}  // namespace

const BufferAttribute* findIdentityBuffer(int id) {
    return findById(identityTable, id);
}
