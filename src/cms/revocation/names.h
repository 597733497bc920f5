#pragma once

#include <memory>

#include "cms/revocation/socket.h"

// Returns the addresses of a server, in the order in which to try them. getaddrinfo has no time-out, so the lookup runs on a separate thread, which
// is left behind if the deadline or a stop comes first. Throws noDirectory.
std::shared_ptr<const addrinfo> zvtLookUp(const ZVTString& host, int port, const ZVTDeadline& deadline, const std::stop_token& stop);
