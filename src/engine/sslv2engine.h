#pragma once

#include "cms/base/buffer.h"

// What this engine needs of the one for SSL 2.0. All versions share the hello in SSLv2 format, so a handshake always begins here, and the other
// engine stands by until the peer's first message calls for it.
class SSLV2Engine {
public:
    virtual ~SSLV2Engine() = default;

    // Client: the ID of a session that the hello may offer; empty for none.
    virtual ZVTBuffer offerSession() = 0;

    // Runs the whole handshake, from the peer's hello at hand on. Throws its failure.
    virtual void takeOver() = 0;
};
