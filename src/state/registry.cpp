/*
 * Turns raw handles into shared pointers by using the address itself as the key, first to choose
 * one of 64 separately locked maps and then to search it. An object can be found from `add` until
 * it is removed or its tag is broken. The map holds one reference and `find` hands out another, so
 * an object removed during a call lives on until that call lets go of it.
 */
#include "state/registry.h"

#include "state/connection.h"
#include "state/environment.h"
#include "state/tag.h"

// Never destroyed: applications also close handles from their own exit handlers.
HandleRegistry& HandleRegistry::instance() {
    static HandleRegistry& registry = *new HandleRegistry;
    return registry;
}

template <class Object>
std::size_t HandleRegistry::Table<Object>::indexOf(const void* handle) {
    // Objects of one size lie at regular distances; the multiplication spreads them evenly.
    const auto address = static_cast<std::uint64_t>(reinterpret_cast<std::uintptr_t>(handle));
    // The product wraps modulo 2^64, and the shift keeps its top 6 bits. That gives 0 to 63,
    // exactly the indices of d_parts.
    return (address * 0x9E3779B97F4A7C15u) >> 58;
}

template <class Object>
std::shared_ptr<Object> HandleRegistry::Table<Object>::find(const void* handle) const {
    if (handle == nullptr)
        return nullptr;
    const Part& part = d_parts[indexOf(handle)];
    const std::lock_guard guard(part.mutex);
    const auto found = part.objects.find(handle);
    if (found == part.objects.end() || !isTagWhole(found->second->tag))
        return nullptr;
    return found->second;
}

template <class Object>
void HandleRegistry::Table<Object>::add(const std::shared_ptr<Object>& object) {
    Part& part = d_parts[indexOf(object.get())];
    const std::lock_guard guard(part.mutex);
    part.objects.insert_or_assign(object.get(), object);
}

template <class Object>
void HandleRegistry::Table<Object>::remove(const void* handle) {
    std::shared_ptr<Object> removed;  // destroyed after the lock is free
    Part& part = d_parts[indexOf(handle)];
    const std::lock_guard guard(part.mutex);
    if (const auto found = part.objects.find(handle); found != part.objects.end()) {
        removed = std::move(found->second);
        part.objects.erase(found);
    }
}

template <class Object>
template <class Condition>
typename HandleRegistry::Table<Object>::Objects HandleRegistry::Table<Object>::removeIf(Condition condition) {
    // Collects the entries so that the objects are released by the caller, after the part locks
    // are free.
    Objects removed;
    for (Part& part : d_parts) {
        const std::lock_guard guard(part.mutex);
        for (auto next = part.objects.begin(); next != part.objects.end();) {
            // Step on before extracting, because `next` must not refer to the node that leaves the
            // map. Extracting moves the node itself and so allocates nothing.
            const auto entry = next++;
            if (condition(*entry->second))
                removed.insert(part.objects.extract(entry));
        }
    }
    return removed;
}

void HandleRegistry::removeConnectionsOf(const EnvironmentHandle* environment) {
    const auto removed = d_connections.removeIf([&](const SecureSocHandle& connection) { return connection.environment.get() == environment; });
    for (const auto& [handle, connection] : removed)
        connection->askToLeave();
}

// The member templates are defined only here, so both tables that the inline methods of the header
// use must be instantiated here.
template class HandleRegistry::Table<EnvironmentHandle>;
template class HandleRegistry::Table<SecureSocHandle>;
