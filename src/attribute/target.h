#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "state/connection.h"
#include "state/environment.h"

// The kinds of handle that an attribute stands on.
enum class Handles : unsigned { none = 0, environment = 1, connection = 2, both = 3 };

// What a handle of the application designates, held for the length of one call. A connection is locked meanwhile, unless told otherwise.
class Target {
public:
    enum class Lock { no, yes };
    explicit Target(const void* handle, Lock lock = Lock::yes);

    explicit operator bool() const { return environment != nullptr; }  // false: an unknown or closed handle
    bool isConnection() const { return connection != nullptr; }
    bool isOneOf(Handles handles) const;
    bool isConfigurable() const;  // opened and not yet initialised

    // The block that both kinds have: an environment's is the template of its later connections.
    SecureSocSettings& settings() const { return connection ? connection->settings : environment->connectionSettings; }

    std::shared_ptr<SecureSocHandle> connection;     // null when the handle is an environment
    std::shared_ptr<EnvironmentHandle> environment;  // a connection's own one
    bool failureTraced = false;                      // by the export that an attribute called to set another one

private:
    std::optional<ZVTSSLSOCLocker> d_locker;
};

// How a row begins in every table of attributes and callbacks: the name is for the trace.
struct Attribute {
    int id;
    const char* name;
};

// Tables of attributes are written by subject and searched by id.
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

// A member that a table names: of the environment, or of the block that both kinds of handle have.
template <class T>
class SettingOf {
public:
    constexpr SettingOf() = default;
    constexpr SettingOf(T EnvironmentHandle::*member) : d_environment(member) {}
    constexpr SettingOf(T SecureSocSettings::*member) : d_settings(member) {}

    constexpr explicit operator bool() const { return d_environment != nullptr || d_settings != nullptr; }
    T& of(const Target& target) const { return d_environment != nullptr ? (*target.environment).*d_environment : target.settings().*d_settings; }

private:
    T EnvironmentHandle::*d_environment = nullptr;
    T SecureSocSettings::*d_settings = nullptr;
};
