// The cookie of a HelloRetryRequest. This library's server sends one only in the post-quantum mode: the mark in it confirms the mode.

#include "tls13/extensions/processors.h"
#include "tls13/keys/cryptoprocessor.h"

void tls13Cookie::encode(TLSV13SingleExtension& extension) {
    // Without a call of write the extension stays unwritten, so an ordinary HelloRetryRequest has
    // no cookie.
    if (!settings().pqcDemoNegotiated)
        return;
    TLSV13Random random;
    owner.d_cryptoProcessor->genHelloRandom(random);
    TLSV13Extension_Cookie cookie;
    cookie.cookie.setValue(random.getValue());
    write(extension, cookie);
}

void tls13CookieEcho::encode(TLSV13SingleExtension& extension) {
    // The flag is cleared as it is read, so a received cookie is echoed once and a further call
    // writes nothing.
    if (!std::exchange(owner.getHellos().cookiePending, false))
        return;
    TLSV13Extension_Cookie cookie;
    cookie.cookie.setValue(owner.getHellos().cookie);
    write(extension, cookie);
}

void tls13Cookie::decode(TLSV13SingleExtension& extension) {
    const auto cookie = read<TLSV13Extension_Cookie>(extension);
    // TLS 1.3 requires at least one byte in a cookie.
    if (cookie.cookie.getValue().empty())
        refuse(Alert::decodeError, Code::badMessage);
    owner.getHellos().cookie = cookie.cookie.getValue();
    owner.getHellos().cookiePending = true;
    // The length is compared first, so the mark is looked for only in a value as long as a hello
    // random. Once the mode is set, the second hello seals its key share and may omit the
    // post-quantum one.
    if (settings().pqcDemoEnable && owner.getHellos().cookie.getLength() == helloRandomLength &&
        owner.d_cryptoProcessor->randomMASH.isRandomMarked(owner.getHellos().cookie))
        settings().pqcDemoNegotiated = true;
    present = true;
}
