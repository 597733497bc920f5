#pragma once

#include <vector>

#include "cms/base/buffer.h"
#include "state/forward.h"

// OCSP answers about the own chain, the own certificate first: `most` of them, or those before the first that is not good or not to be had.
// requestExtensions: those of the peer's request, in DER; may be empty. This waits for the responders.
std::vector<ZVTBuffer> fetchOwnStaples(const SSLHandle& engine, ZVTASNCBuffer requestExtensions, std::size_t most);
