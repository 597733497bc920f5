#pragma once

#include <array>
#include <map>
#include <memory>
#include <mutex>

#include "state/forward.h"

// Knows the live environments and connections. Converts an application's handle into a counted reference, or into none if the handle is unknown or
// closed, without touching memory that may be gone. Its locks are held only during the lookup.
class HandleRegistry {
public:
    static HandleRegistry& instance();

    std::shared_ptr<EnvironmentHandle> environment(const void* handle) const { return d_environments.find(handle); }
    std::shared_ptr<SecureSocHandle> connection(const void* handle) const { return d_connections.find(handle); }
    void add(const std::shared_ptr<EnvironmentHandle>& environment) { d_environments.add(environment); }
    void add(const std::shared_ptr<SecureSocHandle>& connection) { d_connections.add(connection); }
    void remove(const EnvironmentHandle* environment) { d_environments.remove(environment); }
    void remove(const SecureSocHandle* connection) { d_connections.remove(connection); }
    // Removes all connections of the environment that are still open, and tells the threads inside to leave. Needs no memory.
    void removeConnectionsOf(const EnvironmentHandle* environment);

private:
    // Every call of the interface looks here first. So the handles are spread over many small tables, and threads that work on different connections
    // seldom meet.
    template <class Object>
    class Table {
    public:
        std::shared_ptr<Object> find(const void* handle) const;
        void add(const std::shared_ptr<Object>& object);
        void remove(const void* handle);
        using Objects = std::map<const void*, std::shared_ptr<Object>>;
        template <class Condition>
        Objects removeIf(Condition condition);

    private:
        struct alignas(64) Part {
            mutable std::mutex mutex;
            Objects objects;
        };
        std::array<Part, 64> d_parts;

        static std::size_t indexOf(const void* handle);
    };

    Table<EnvironmentHandle> d_environments;
    Table<SecureSocHandle> d_connections;
};
