#pragma once

#include "codec/dtls/messages.h"
#include "dtls/timer.h"

class ZVTKRYAlgorithmFactory;

// The address of a hello may be forged. So before a server does real work for a client, or sends it anything large, the client has to repeat its
// hello with a cookie that was sent to this address. The secret belongs to one connection, so a cookie is useless on any other.
class CookieMaker {
public:
    explicit CookieMaker(const ZVTKRYAlgorithmFactory& factory) : d_factory(factory) {}

    ZVTBuffer makeCookie(DTLSV10ClientHello& hello);
    bool verifyCookie(DTLSV10ClientHello& hello);  // accepts cookies made with the current secret or the previous one

private:
    const ZVTKRYAlgorithmFactory& d_factory;
    ZVTBuffer d_secret, d_previousSecret;
    DTLSClock::Time d_expiry;

    const ZVTBuffer& getCookieSecret();  // replaces it first if it is too old
    ZVTBuffer computeCookie(const ZVTBuffer& secret, DTLSV10ClientHello& hello) const;
};
