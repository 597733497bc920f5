#pragma once

#include "state/forward.h"

// Call this at the end of a handshake of any version, after provePeer. Frees everything that is no longer needed. The transcript is kept, because the
// application can ask for it.
void releaseHandshakeMemory(SSLHandle& shp);
