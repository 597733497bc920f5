/*
 * Keeps a list of key exchange groups as numbers and translates it to and from configuration names
 * through one table. An application's names are checked and then converted, while a peer's numbers
 * are filtered down to those with a name. Apart from `remove`, which edits in place, changes go
 * through `setGroups`, and readers work on the copy from `getGroups`, so the lock is held only
 * briefly.
 */
#include "catalogue/groups.h"

#include "catalogue/tables.h"
#include "cms/base/exception.h"
#include "codec/numbers.h"
#include "zvtssl.h"

static constexpr NamedCode groupNames[] = {
    {"ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP256R1", 23}, {"ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP384R1", 24}, {"ZVT_TLS_SUPPORTED_GROUP_ECDHE_SECP521R1", 25},
    {"ZVT_TLS_SUPPORTED_GROUP_ECDHE_X25519", 29},    {"ZVT_TLS_SUPPORTED_GROUP_ECDHE_X448", 30},      {"ZVT_TLS_SUPPORTED_GROUP_FFDHE2048", 256},
    {"ZVT_TLS_SUPPORTED_GROUP_FFDHE3072", 257},      {"ZVT_TLS_SUPPORTED_GROUP_FFDHE4096", 258},      {"ZVT_TLS_SUPPORTED_GROUP_FFDHE6144", 259},
    {"ZVT_TLS_SUPPORTED_GROUP_FFDHE8192", 260},
};

static constexpr std::uint32_t defaultGroups[] = {NamedGroup::x25519, 23, 24, 25, NamedGroup::x448};  // in FIPS mode too

// Separates the two kinds in the table: its curves have the numbers 23 to 30, its finite-field
// groups start at 256.
static bool isCurve(std::uint32_t group) {
    return group < 256;
}

ZVTTLSV13SupportedGroupsList::ZVTTLSV13SupportedGroupsList() : d_groups(std::begin(defaultGroups), std::end(defaultGroups)) {}

bool ZVTTLSV13SupportedGroupsList::isValid(const NameList& list) {
    return isSelectionOf(namesOf(groupNames), list);
}

void ZVTTLSV13SupportedGroupsList::setNamedGroupString(const NameList& list) {
    if (!isValid(list))
        throwError(ZVT_INVALID_PARAMETER);
    // The check above guarantees that each name has a code, so noCode cannot get into the list.
    setGroups(codesOf(groupNames, list));
}

void ZVTTLSV13SupportedGroupsList::setFips() {
    // Restores the whole default list, including groups that `remove` has taken out before.
    setGroups({std::begin(defaultGroups), std::end(defaultGroups)});
}

void ZVTTLSV13SupportedGroupsList::clear() {
    setGroups({});
}

void ZVTTLSV13SupportedGroupsList::remove(std::uint32_t group) {
    const bool isMontgomery = group == NamedGroup::x25519 || group == NamedGroup::x448;
    // One lock covers search and removal. With `getGroups` followed by `setGroups`, a change made
    // by another thread in between would be lost.
    std::scoped_lock lock(d_mutex);
    std::erase_if(d_groups,
                  [&](std::uint32_t own) { return own == group || (isMontgomery && (own == NamedGroup::x25519 || own == NamedGroup::x448)); });
}

void ZVTTLSV13SupportedGroupsList::getECNamedGroupListValues(std::vector<std::uint32_t>& groups) const {
    // Filters a copy, so the finite-field groups stay in the list itself. `groups` is assigned
    // only after the check for an empty result and is unchanged if this throws.
    std::vector<std::uint32_t> curves = getGroups();
    std::erase_if(curves, [](std::uint32_t group) { return !isCurve(group); });
    if (curves.empty())
        throwError(ZVT_INTERNAL_ERROR);
    groups = std::move(curves);
}

ZVTString ZVTTLSV13SupportedGroupsList::getAPIBuffer() const {
    return write(namesOf(groupNames, getGroups()));
}

ZVTConstString ZVTTLSV13SupportedGroupsList::getNamedGroup(std::uint32_t group) {
    const std::string_view name = nameOf(groupNames, group);
    return ZVTConstString::ofStatic(name.empty() ? "NONE" : name);
}

std::vector<std::uint32_t> ZVTTLSV13SupportedGroupsList::getGroups() const {
    std::scoped_lock lock(d_mutex);
    return d_groups;
}

void ZVTTLSV13SupportedGroupsList::setGroups(std::vector<std::uint32_t> groups) {
    std::scoped_lock lock(d_mutex);
    d_groups = std::move(groups);
}

void ZVTTLSV13PeerSupportedGroupsList::setPeerGroups(std::vector<std::uint32_t> groups) {
    // Unknown numbers are dropped rather than refused, and the order of the rest is kept. If
    // nothing is left, the list is empty.
    std::erase_if(groups, [](std::uint32_t group) { return nameOf(groupNames, group).empty(); });
    setGroups(std::move(groups));
}
