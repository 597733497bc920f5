#pragma once

#include "attribute/target.h"

// Short names, so that each row of an attribute table fits on one line.

using Env = EnvironmentHandle;
using Soc = SecureSocSettings;
using Keys = KeySettings;
using Algorithms = AlgorithmSettings;
using Hellos = HelloSettings;
using Chains = ChainSettings;
using Revocation = RevocationSettings;
using Sessions = SessionSettings;
using Records = RecordSettings;
using Ldap = LDAPServerEntry;  // always the last one of the list
inline constexpr Handles E = Handles::environment, C = Handles::connection, EC = Handles::both, none = Handles::none;

#define NAMED(id) \
    { id, #id }
