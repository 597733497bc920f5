#pragma once

#include "attribute/target.h"

// Short names that keep a row of a table of attributes on one line.

using Env = EnvironmentHandle;
using Soc = SecureSocSettings;
using Keys = KeySettings;
using Algorithms = AlgorithmSettings;
using Hellos = HelloSettings;
using Chains = ChainSettings;
using Revocation = RevocationSettings;
using Sessions = SessionSettings;
using Records = RecordSettings;
using Ldap = LDAPServerEntry;  // the last one of the list, always
inline constexpr Handles E = Handles::environment, C = Handles::connection, EC = Handles::both, none = Handles::none;

#define NAMED(id) \
    { id, #id }
