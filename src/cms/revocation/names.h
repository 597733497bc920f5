#pragma once

#include <memory>

#include "cms/revocation/socket.h"

// The addresses of a server, in the order in which they are to be tried. getaddrinfo has no time-out of its own, so a name is looked up on a thread
// that is left behind when the deadline or a stop comes first. Throws noDirectory.
std::shared_ptr<const addrinfo> zvtLookUp(const ZVTString& host, int port, const ZVTDeadline& deadline, const std::stop_token& stop);
