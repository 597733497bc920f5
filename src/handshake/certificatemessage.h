#pragma once

#include "certificate/list.h"
#include "handshake/versions.h"

// Judges the one certificate that SSL 2.0 sends by all that holds for a chain in the later versions, at once and without events. Keeps nothing of
// it. Answers 0 or a code, and may throw.
[[nodiscard]] int checkLoneCertificate(SSLV3Protocol& protocol, const SSLCertificateList& certificate);
