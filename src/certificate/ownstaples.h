#pragma once

#include <vector>

#include "cms/base/buffer.h"
#include "state/forward.h"

// Fetches OCSP answers about the own chain, starting with the own certificate: up to `most` of them, but stops at the first that is missing or not
// good. requestExtensions: those of the peer's request, in DER; may be empty. Waits for the responders.
std::vector<ZVTBuffer> fetchOwnStaples(const SSLHandle& engine, ZVTASNCBuffer requestExtensions, std::size_t most);
