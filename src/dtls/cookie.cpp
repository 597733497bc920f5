/*
 * Makes the cookies that a client must repeat, and checks those that come back. A cookie is the
 * SHA-256 digest of a secret and the hello's encoded fields, so issued cookies need not be stored.
 * No timer renews the secret: making or checking a cookie does so once it has expired.
 */
#include "dtls/cookie.h"

#include "cms/crypto/utility.h"

namespace {

constexpr unsigned cookieSecretLength = 32;
constexpr std::chrono::seconds cookieSecretLifetime{300};

}  // namespace

const ZVTBuffer& CookieMaker::getCookieSecret() {
    const DTLSClock::Time now = DTLSClock::now();
    if (d_secret.empty() || d_expiry < now) {
        ZVTBuffer fresh = ZVTKRYUtility::generateRandomData(cookieSecretLength, &d_factory);
        fresh.setSensitiveData();
        // The first time, this moves an empty secret, which verifyCookie must not accept.
        d_previousSecret = std::exchange(d_secret, std::move(fresh));
        d_expiry = now + cookieSecretLifetime;
    }
    return d_secret;
}

ZVTBuffer CookieMaker::computeCookie(const ZVTBuffer& secret, DTLSV10ClientHello& hello) const {
    zvtsslData fields;
    hello.encodeForCookie(fields);
    ZVTBuffer input = secret;
    input.append(fields.getBuffer());
    return ZVTKRYUtility::digestData_SHA256(input, &d_factory);
}

ZVTBuffer CookieMaker::makeCookie(DTLSV10ClientHello& hello) {
    return computeCookie(getCookieSecret(), hello);
}

bool CookieMaker::verifyCookie(DTLSV10ClientHello& hello) {
    const ZVTASNCBuffer shown = hello.cookie.value;
    if (shown.empty())
        return false;
    // This call may renew the secret. A cookie made at 0 s and shown at 301 s fails here, but
    // matches the previous secret below.
    if (equalInConstantTime(shown, makeCookie(hello)))
        return true;
    return !d_previousSecret.empty() && equalInConstantTime(shown, computeCookie(d_previousSecret, hello));
}
