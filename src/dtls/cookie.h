#pragma once

#include "codec/dtls/messages.h"
#include "dtls/timer.h"

class ZVTKRYAlgorithmFactory;

// A server does no work for a client, and sends it nothing large, before the client has shown that it receives at the address it sends from: it
// has to repeat its hello with a cookie. The secret belongs to one connection, so a cookie is worth nothing on another.
class CookieMaker {
public:
    explicit CookieMaker(const ZVTKRYAlgorithmFactory& factory) : d_factory(factory) {}

    ZVTBuffer makeCookie(DTLSV10ClientHello& hello);
    bool verifyCookie(DTLSV10ClientHello& hello);  // made with the present secret or the one before

private:
    const ZVTKRYAlgorithmFactory& d_factory;
    ZVTBuffer d_secret, d_previousSecret;
    DTLSClock::Time d_expiry;

    const ZVTBuffer& getCookieSecret();  // replaced first, when its time is over
    ZVTBuffer computeCookie(const ZVTBuffer& secret, DTLSV10ClientHello& hello) const;
};
