#pragma once

#include "certificate/list.h"
#include "handshake/versions.h"

// Checks the single certificate of an SSL 2.0 peer by all rules for chains in later versions, at once and without events. Stores nothing. Returns 0
// or a code, and may throw.
[[nodiscard]] int checkLoneCertificate(SSLV3Protocol& protocol, const SSLCertificateList& certificate);
