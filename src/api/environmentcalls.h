#pragma once

#include <memory>

#include "state/environment.h"

// Creates an environment and stores its handle. Applies the ZVT_ variables of the process if asked to. Returns a public code.
int ZvtEnvironmentOpen(void** handle, bool applyVariables);

// Closes an environment now, whatever its close option says. Its open connections become closed handles; what running calls still use is released
// when they return. Returns 0, or ZVT_CLOSE_FAILED if the security context did not end in order.
int closeEnvironmentNow(const std::shared_ptr<EnvironmentHandle>& environment);

// The version in a text like zvtssl_SCCSInfo; "0.0.0.0" if there is none.
ZVTString findFileVersion(std::string_view info);

// Applies the ZVT_ variables through the public setters. Ignores values that a setter refuses.
void zvt_envvar(EnvironmentHandle& environment);

// Starts the trace that ZVT_TRACE_FILE asks for, unless one has been started already.
void startTraceFromVariable() noexcept;
