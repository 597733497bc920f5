#pragma once

#include "state/forward.h"

// For the end of a handshake of any version, behind provePeer: lets go of what nobody reads any more. The transcript stays, since the application
// can ask for it.
void releaseHandshakeMemory(SSLHandle& shp);
