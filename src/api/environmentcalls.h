#pragma once

#include <memory>

#include "state/environment.h"

// Makes an environment and stores its handle; the ZVT_ variables of the process are applied when asked for. Answers a public code.
int ZvtEnvironmentOpen(void** handle, bool applyVariables);

// Ends an environment, whatever its close option says. Its open connections are closed handles from here on; what a running call still holds
// goes when that call returns. Answers 0, or ZVT_CLOSE_FAILED when the security context did not end in order.
int closeEnvironmentNow(const std::shared_ptr<EnvironmentHandle>& environment);

// The version in a text like zvtssl_SCCSInfo; "0.0.0.0" when there is none.
ZVTString findFileVersion(std::string_view info);

// Applies the ZVT_ variables through the public setters. What a setter refuses is left out.
void zvt_envvar(EnvironmentHandle& environment);

// Starts the trace that ZVT_TRACE_FILE asks for, unless one has been started already.
void startTraceFromVariable() noexcept;
