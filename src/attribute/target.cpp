/*
 * Resolves an application's handle to an environment, or to a connection together with the
 * environment it belongs to, and answers which kind was found and whether it can still be
 * configured.
 */
#include "attribute/target.h"

#include "state/registry.h"
#include "state/states.h"

Target::Target(const void* handle, Lock lock) : environment(HandleRegistry::instance().environment(handle)) {
    // An environment returns here without a lock. An unknown handle leaves both pointers null,
    // which makes the object test false.
    if (environment || !(connection = HandleRegistry::instance().connection(handle)))
        return;
    if (lock == Lock::yes)
        d_locker.emplace(connection.get());
    environment = connection->environment;
}

bool Target::isOneOf(Handles handles) const {
    const Handles own = isConnection() ? Handles::connection : Handles::environment;
    return (static_cast<unsigned>(handles) & static_cast<unsigned>(own)) != 0;
}

bool Target::isConfigurable() const {
    return isConnection() ? connection->state == ConnectionState::opened : environment->state == EnvironmentState::opened;
}
