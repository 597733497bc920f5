#pragma once

#include <vector>

#include "cms/base/text.h"

// The latest error in a log of chain checks or, if there is none, the latest warning, as a public code. 0: neither; -1: the log is malformed.
int getLastCertificateValidationWarning(const std::vector<ZVTString>& log) noexcept;
