#pragma once

#include "cms/base/buffer.h"

// What this engine needs from the one for SSL 2.0. All versions share the hello in SSLv2 format, so every handshake starts here. The other engine
// stands by until the peer's first message calls for it.
class SSLV2Engine {
public:
    virtual ~SSLV2Engine() = default;

    // Client: the ID of a session that the hello may offer; empty for none.
    virtual ZVTBuffer offerSession() = 0;

    // Runs the whole handshake, starting with the hello just received from the peer. Throws on failure.
    virtual void takeOver() = 0;
};
