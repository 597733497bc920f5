#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <tuple>

#include "state/connection.h"
#include "state/environment/algorithms.h"
#include "state/environment/chains.h"
#include "state/environment/hellos.h"
#include "state/environment/keys.h"
#include "state/environment/records.h"
#include "state/environment/revocation.h"
#include "state/environment/sessions.h"

// The kinds of handle that have an attribute.
enum class Handles : unsigned { none = 0, environment = 1, connection = 2, both = 3 };

// The object behind an application's handle, kept alive for one call. A connection is locked meanwhile, unless requested otherwise.
class Target {
public:
    enum class Lock { no, yes };
    explicit Target(const void* handle, Lock lock = Lock::yes);

    explicit operator bool() const { return environment != nullptr; }  // false: an unknown or closed handle
    bool isConnection() const { return connection != nullptr; }
    bool isOneOf(Handles handles) const;
    bool isConfigurable() const;  // opened and not yet initialised

    // The settings that both kinds have: an environment's are the template for its later connections.
    SecureSocSettings& settings() const { return connection ? connection->settings : environment->connectionSettings; }

    std::shared_ptr<SecureSocHandle> connection;     // null if the handle is an environment
    std::shared_ptr<EnvironmentHandle> environment;  // for a connection, the one it belongs to
    bool failureTraced = false;                      // an attribute has set others through exported functions, which have traced the failure

private:
    std::optional<ZVTSSLSOCLocker> d_locker;
};

// The first members of every row in the tables of attributes and callbacks. The name is for the trace.
struct Attribute {
    int id;
    const char* name;
};

// Attribute tables are written by subject, and searched by id.
template <class Row, std::size_t count>
constexpr std::array<Row, count> sortedById(std::array<Row, count> table) {
    std::sort(table.begin(), table.end(), [](const Row& a, const Row& b) { return a.id < b.id; });
    return table;
}

template <class Row, std::size_t count>
const Row* findById(const std::array<Row, count>& table, int id) {
    const auto row = std::lower_bound(table.begin(), table.end(), id, [](const Row& candidate, int wanted) { return candidate.id < wanted; });
    return row != table.end() && row->id == id ? &*row : nullptr;
}

inline const Attribute* firstOf(std::initializer_list<const Attribute*> found) {
    for (const Attribute* row : found) {
        if (row != nullptr)
            return row;
    }
    return nullptr;
}

template <class T, class Group>
Group& groupOf(T Group::*);  // used only in decltype

// Where a setting is stored. Tables refer to it by its member, which belongs to one of these groups.
template <auto member>
auto& at(const Target& target) {
    EnvironmentHandle& environment = *target.environment;
    const auto groups = std::tie(environment, target.settings(), *environment.keys, *environment.algorithms, *environment.hellos, *environment.chains,
                                 *environment.revocation, environment.revocation->ldapServers.current(), *environment.sessions, *environment.records);
    return std::get<decltype(groupOf(member))>(groups).*member;
}
template <class T>
using Place = T& (*)(const Target& target);
