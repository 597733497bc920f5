#pragma once

#include "attribute/target.h"

// Short names that keep a row of a table of attributes on one line.

using Env = EnvironmentHandle;
using Soc = SecureSocSettings;
inline constexpr Handles E = Handles::environment, C = Handles::connection, EC = Handles::both, none = Handles::none;

#define NAMED(id) \
    { id, #id }
