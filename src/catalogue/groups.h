#pragma once

#include <cstdint>
#include <vector>

#include "catalogue/names.h"
#include "cms/base/mutex.h"

// The key exchange groups that an environment offers or accepts, in order of preference. The default is X25519, P-256, P-384, P-521 and X448;
// finite-field groups must be configured.
//
// All connections of an environment share its lists. Each list has its own lock.
class ZVTTLSV13SupportedGroupsList : public NameTexts {
public:
    ZVTTLSV13SupportedGroupsList();
    ZVTTLSV13SupportedGroupsList(const ZVTTLSV13SupportedGroupsList&) = delete;
    ZVTTLSV13SupportedGroupsList& operator=(const ZVTTLSV13SupportedGroupsList&) = delete;

    static bool isValid(const NameList& list);
    void setNamedGroupString(const NameList& list);  // throws ZVT_INVALID_PARAMETER for an invalid list, and changes nothing
    void setFips();
    void clear();

    // For groups whose keys the provider cannot generate: removes them for all connections. X25519 and X448 are removed together.
    void remove(std::uint32_t group);

    // `Value` is the codec's field of one group, or a plain number.
    template <class Value>
    void getNamedGroupListValues(std::vector<Value>& values) const {
        assignCodes(values, getGroups());
    }
    void getECNamedGroupListValues(std::vector<std::uint32_t>& groups) const;  // throws ZVT_INTERNAL_ERROR if there is no curve

    ZVTString getAPIBuffer() const;  // the names, joined by commas

    static ZVTConstString getNamedGroup(std::uint32_t group);  // its name, or "NONE"

protected:
    std::vector<std::uint32_t> getGroups() const;
    void setGroups(std::vector<std::uint32_t> groups);

private:
    std::vector<std::uint32_t> d_groups;
    mutable ZVTMutex d_mutex;
};

// The groups that a peer has announced, in its order, without those that have no name here. Initially empty.
class ZVTTLSV13PeerSupportedGroupsList : public ZVTTLSV13SupportedGroupsList {
public:
    ZVTTLSV13PeerSupportedGroupsList() { clear(); }

    // `Value` is the codec's field of one group.
    template <class Value>
    void setNamedGroupListValues(const std::vector<Value>& values) {
        std::vector<std::uint32_t> groups;
        groups.reserve(values.size());
        for (const Value& value : values)
            groups.push_back(value.get());
        setPeerGroups(std::move(groups));
    }

private:
    void setPeerGroups(std::vector<std::uint32_t> groups);
};
