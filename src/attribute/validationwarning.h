#pragma once

#include <vector>

#include "cms/base/text.h"

// The newest error in a log of chain checks or, without one, the newest warning, as a public code. 0: neither; -1: the log is malformed.
int getLastCertificateValidationWarning(const std::vector<ZVTString>& log) noexcept;
