#pragma once

#include "cms/base/buffer.h"

// What the engine for SSL 3.0 to TLS 1.2 needs from the one for SSL 2.0. All versions share the hello in SSLv2 format, so the engine for the later
// versions starts every handshake. The one for SSL 2.0 stands by until the peer's first message calls for it.
class SSLV2Engine {
public:
    virtual ~SSLV2Engine() = default;

    // Client: the ID of a session that the hello may offer; empty for none.
    virtual ZVTBuffer offerSession() = 0;

    // Runs the whole handshake, starting with the hello just received from the peer. Throws on failure.
    virtual void takeOver() = 0;
};
