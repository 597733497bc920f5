// supported_groups and key_share: the choice of the group, and both halves of the key exchange.
//
// A client sends one share, for its first group. If the server cannot use it, it requests another one with a HelloRetryRequest.

#include <algorithm>
#include <set>

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "extension/groups.h"
#include "state/environment/algorithms.h"
#include "tls13/extensions/processors.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/keys/pqc.h"

namespace {

using Group = TLSV13Extension_Supported_Groups_Named_Group;

// Keeps the order of the list, on which callers rely: front() is taken as the preferred group.
std::vector<std::uint32_t> getValues(const ZVTTLSV13SupportedGroupsList& list) {
    std::vector<std::uint32_t> values;
    list.getNamedGroupListValues(values);
    return values;
}

bool contains(const std::vector<std::uint32_t>& groups, std::uint32_t group) {
    return std::ranges::find(groups, group) != groups.end();
}

}  // namespace

// ---- supported_groups ----

void tls13ClientHelloSupportedGroups::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_Supported_Groups offer;
    environment().algorithms->supportedGroups.getNamedGroupListValues<Group>(offer.groups);
    // An empty list here is an error in the local configuration, so it is thrown without an alert;
    // an empty list from the peer is refused with one.
    if (offer.groups.empty())
        throwError<ZVTSSLException>(Code::wrongState, "Empty supported groups list from api.");
    write(extension, offer);
}

void tls13ClientHelloSupportedGroups::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_Supported_Groups>(extension);
    if (offer.groups.empty())
        refuse(Alert::illegalParameter, Code::badMessage);
    std::set<std::uint32_t> seen;
    std::vector<Group>& groups = owner.getHellos().peerGroups;
    // The second hello is decoded here as well, so the groups of the first must go.
    groups.clear();
    // Drops repetitions but keeps the order of first appearance: 29, 23, 29 becomes 29, 23.
    // checkShares needs this order. d_peerSupportedGroups, set next, gets the list as it was
    // received.
    std::ranges::copy_if(offer.groups, std::back_inserter(groups), [&](const Group& group) { return seen.insert(group.get()).second; });
    owner.d_peerSupportedGroups.setNamedGroupListValues<Group>(offer.groups);
    present = true;
}

void tls13EncryptedExtensionsSupportedGroups::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_Supported_Groups preferred;
    environment().algorithms->supportedGroupsAllowed.getNamedGroupListValues<Group>(preferred.groups);
    if (preferred.groups.empty())
        throwError<ZVTSSLException>(Code::wrongState, "Supported Groups Allowed list is empty");
    // The list is sent only if the server would have preferred another group. With 29, 23 allowed,
    // a handshake on 23 sends it and one on 29 does not.
    if (preferred.groups.front().get() != owner.getHellos().serverKeyShare.group.get())
        write(extension, preferred);
}

// The server's list is kept only for the application, and does not affect this handshake.
void tls13EncryptedExtensionsSupportedGroups::decode(TLSV13SingleExtension& extension) {
    const auto preferred = read<TLSV13Extension_Supported_Groups>(extension);
    owner.d_peerSupportedGroups.setNamedGroupListValues<Group>(preferred.groups);
    present = true;
}

// ---- key_share of the ClientHellos: client ----

// In the post-quantum mode, the shares of the second hellos are encrypted with a key from the KEM's secret.
void tls13ClientHelloKeyShare::offerShare(TLSV13SingleExtension& extension, std::uint32_t group, bool isSealed) {
    owner.d_keyExchange.generateKeyPair(group);
    ZVTBuffer value = owner.d_keyExchange.getParameters();
    if (isSealed) {
        tls13CryptoPQCKeySchedule& schedule = owner.getHellos().pqcCryptoProcessor.keySchedule;
        // The secrets must be made before sealing, because seal takes its key from this schedule.
        // The server does the same before it opens the share.
        schedule.makeHandshakeSecrets();
        value = schedule.seal(value);
    }
    // The share is remembered as sent. The decoders of HelloRetryRequest and ServerHello compare
    // the server's group with it.
    owner.getHellos().clientKeyShare.group.set(group);
    owner.getHellos().clientKeyShare.key_exchange.setValue(std::move(value));
    TLSV13Extension_KeyShare_ClientHello offer;
    offer.client_shares.push_back(owner.getHellos().clientKeyShare);
    write(extension, offer);
}

void tls13ClientHelloKeyShare::encode(TLSV13SingleExtension& extension) {
    if (settings().sendEmptyKeyShare) {
        // The remembered share is cleared along with the empty offer. Otherwise a group requested
        // by the server could be mistaken for a repetition of an older share.
        owner.getHellos().clientKeyShare = {};
        write(extension, TLSV13Extension_KeyShare_ClientHello());
        return;
    }
    const std::vector<std::uint32_t> groups = getValues(environment().algorithms->supportedGroups);
    if (groups.empty())
        throwError<ZVTSSLException>(Code::wrongState, "Empty supported groups list from api for key_share extn.");
    offerShare(extension, groups.front(), false);
}

void tls13ClientHelloRetryKeyShare::encode(TLSV13SingleExtension& extension) {
    // tls13HelloRetryRequestKeyShare::decode has stored the requested group here. If nothing is
    // written, tls13ClientHelloRetryExtns::encode copies the share of the first hello.
    const std::uint32_t group = owner.getHellos().serverKeyShare.group.get();
    if (group != 0)  // otherwise the server has only asked for its cookie, and the share is kept
        offerShare(extension, group, settings().pqcDemoNegotiated);
}

// ---- key_share of the ClientHellos: server ----

// There must be only one share per group, only for groups that the client lists, and in the order of that list.
void tls13ClientHelloKeyShare::checkShares(const Shares& shares) const {
    std::set<std::uint32_t> seen;
    const std::vector<Group>& peerGroups = owner.getHellos().peerGroups;
    // The position only moves forward, which enforces the order. With 29, 23, 24 listed, shares
    // for 29, 24 pass; for 24, 29 the search for 29 starts at 24, reaches the end and is refused.
    // A repeated group would be found again at the same position, so the set is needed to catch
    // it. peerGroups must be filled before: if it is empty, no share passes, while an empty list
    // of shares does.
    auto position = peerGroups.begin();
    for (const TLSV13Extension_KeyShare_Entry& share : shares) {
        const std::uint32_t group = share.group.get();
        position = std::find_if(position, peerGroups.end(), [group](const Group& listed) { return listed.get() == group; });
        if (!seen.insert(group).second || position == peerGroups.end())
            refuse(Alert::illegalParameter, Code::badMessage);
    }
}

void tls13ClientHelloKeyShare::acceptShare(const TLSV13Extension_KeyShare_Entry& share, bool isSealed) {
    owner.d_keyExchange.generateKeyPair(share.group.get());
    // The secret goes into the crypto processor of this moment. An accepted ticket replaces that
    // processor, so the ticket must have been read before.
    owner.d_keyExchange.makeSharedSecret(share.key_exchange.getValue(), *owner.d_cryptoProcessor);
    ZVTBuffer answer = owner.d_keyExchange.getParameters();
    // Only the answer is sealed here. A sealed share from the client has been opened by the
    // caller, so the secret is made from the plain value.
    if (isSealed)
        answer = owner.getHellos().pqcCryptoProcessor.keySchedule.seal(answer);
    owner.getHellos().clientKeyShare = share;
    owner.getHellos().serverKeyShare.group = share.group;
    // Storing the answer is also what makes isRetryNeeded return false.
    owner.getHellos().serverKeyShare.key_exchange.setValue(std::move(answer));
}

void tls13ClientHelloKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto offer = read<TLSV13Extension_KeyShare_ClientHello>(extension);
    checkShares(offer.client_shares);
    const std::vector<std::uint32_t> allowed = getValues(environment().algorithms->supportedGroupsAllowed);
    // The client's order decides, and the server's list only filters: of shares for 29 and 23,
    // with 23, 29 allowed, the one for 29 is taken.
    const auto found = std::ranges::find_if(offer.client_shares, [&](const auto& share) { return contains(allowed, share.group.get()); });
    const bool mustBeSealed = settings().pqcDemoNegotiated;  // this first hello cannot have a sealed share, so a second one is needed
    if (found != offer.client_shares.end() && !mustBeSealed) {
        acceptShare(*found, false);
    } else {
        const bool hasCommonGroup =
            std::ranges::any_of(owner.getHellos().peerGroups, [&](const Group& group) { return contains(allowed, group.get()); });
        // Without a usable share but with a common group, this returns normally, and the empty
        // server share leads to a retry. If the client sent no shares at all, the search for a
        // common group is left to tls13HelloRetryRequestKeyShare::encode, which refuses if there
        // is none.
        if (!offer.client_shares.empty() && !hasCommonGroup)
            refuse(Alert::handshakeFailure, Code::unsupported);
    }
    present = true;
}

void tls13ClientHelloRetryKeyShare::decode(TLSV13SingleExtension& extension) {
    auto offer = read<TLSV13Extension_KeyShare_ClientHello>(extension);
    // An empty list was a way to ask for a group in the first hello. After the answer, a share is
    // required.
    if (offer.client_shares.empty())
        refuse(Alert::illegalParameter, Code::badMessage);
    const bool isSealed = settings().pqcDemoNegotiated;
    if (isSealed) {
        tls13CryptoPQCKeySchedule& schedule = owner.getHellos().pqcCryptoProcessor.keySchedule;
        schedule.makeHandshakeSecrets();
        // The shares are replaced by their opened values before anything else uses them. The group
        // numbers are not sealed, only the key values.
        for (TLSV13Extension_KeyShare_Entry& share : offer.client_shares)
            share.key_exchange.setValue(schedule.open(share.key_exchange.getValue()));
    }
    checkShares(offer.client_shares);
    // This is the group that the HelloRetryRequest asked for. A share for another group is not
    // enough, even if that group is allowed.
    const std::uint32_t wanted = owner.getHellos().serverKeyShare.group.get();
    const auto found = std::ranges::find_if(offer.client_shares, [wanted](const auto& share) { return share.group.get() == wanted; });
    if (found == offer.client_shares.end())
        refuse(Alert::handshakeFailure, Code::unsupported);
    acceptShare(*found, isSealed);
    present = true;
}

// ---- key_share of the HelloRetryRequest: the group required in the second ClientHello ----

void tls13HelloRetryRequestKeyShare::encode(TLSV13SingleExtension& extension) {
    // Without a key_share from the client there is no group to request, so the extension is left
    // out.
    if (owner.getHellos().clientHello.extensions.list.find(ExtensionType::keyShare) == nullptr)
        return;
    if (getValues(environment().algorithms->supportedGroupsAllowed).empty())
        throwError<ZVTSSLException>(Code::wrongState, "Supported Groups Allowed list is empty");
    const std::vector<std::uint32_t> allowed = getValues(environment().algorithms->supportedGroupsAllowed);
    // The groups are read again from the received hello. If it has no supported_groups, the list
    // stays empty and the search below ends in a refusal.
    TLSV13Extension_Supported_Groups offered;
    if (TLSV13SingleExtension* const received = owner.getHellos().clientHello.extensions.list.find(ExtensionType::supportedGroups))
        offered = read<TLSV13Extension_Supported_Groups>(*received);
    // The client's preference decides again: with 29, 24, 23 offered and 23, 24 allowed, 24 is
    // requested.
    const auto found = std::ranges::find_if(offered.groups, [&](const Group& group) { return contains(allowed, group.get()); });
    if (found == offered.groups.end())
        refuse(Alert::handshakeFailure, Code::unsupported);
    TLSV13Extension_KeyShare_HelloRetryRequest request;
    request.selected_group = *found;
    // Remembered for the second hello, whose decoder accepts only a share for this group.
    owner.getHellos().serverKeyShare.group = *found;
    write(extension, request);
}

void tls13HelloRetryRequestKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto request = read<TLSV13Extension_KeyShare_HelloRetryRequest>(extension);
    const std::vector<std::uint32_t> own = getValues(environment().algorithms->supportedGroups);
    if (own.empty())
        throwError<ZVTSSLException>(Code::wrongState, "Supported_groups list form the api is empty.");
    const std::uint32_t group = request.selected_group.get();
    // Asking for the group whose share was just sent would change nothing, so it is refused. In
    // the post-quantum mode it is legitimate, because the same group is needed again with a sealed
    // share. After an empty offer there is no key value, so no group counts as a repetition.
    const bool isRepetition =
        owner.getHellos().clientKeyShare.group.get() == group && !owner.getHellos().clientKeyShare.key_exchange.getValue().empty();
    if ((isRepetition && !settings().pqcDemoNegotiated) || !contains(own, group))
        refuse(Alert::illegalParameter, Code::badMessage);
    // offerShare makes the new key pair for this group when the second hello is encoded.
    owner.getHellos().serverKeyShare.group = request.selected_group;
    present = true;
}

// ---- key_share of the ServerHello ----

void tls13ServerHelloKeyShare::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_KeyShare_ServerHello answer;
    // acceptShare has prepared this entry, sealed if the mode requires it, so it must have run
    // before.
    answer.server_share = owner.getHellos().serverKeyShare;
    write(extension, answer);
}

void tls13ServerHelloKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto answer = read<TLSV13Extension_KeyShare_ServerHello>(extension);
    // The client holds a private key only for the group of its last share, so an answer for
    // another group could not be used.
    if (answer.server_share.group.get() != owner.getHellos().clientKeyShare.group.get())
        refuse(Alert::handshakeFailure, Code::badMessage);
    // The share is only stored here; this method does not make the shared secret and, in the
    // post-quantum mode, does not open the value.
    owner.getHellos().serverKeyShare = answer.server_share;
    present = true;
}
