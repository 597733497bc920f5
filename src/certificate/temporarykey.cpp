// The short RSA key of the export suites.

#include <mutex>

#include "certificate/keys.h"
#include "cms/asn1/utility.h"
#include "cms/base/clock.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/stream/fields.h"

ZVTRSATempKeyPair::ZVTRSATempKeyPair(const ZVTKRYAlgorithmFactory* factory, unsigned bits) {
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTRSATempKeyPair::ctor");
    const ZVTKRYKeyPair pair = ZVTKRYUtility::generateKeyPair_RSA(static_cast<int>(bits), factory);
    privateKey = pair.getPrivateKey();

    ZVTASNRSAPublicKey key;
    ZVTASNUtility::setDEREncoding(key, ZVTKRYUtility::convertPublicKey(pair.getPublicKey()).subjectPublicKey);
    zvtsslData encoded;
    // The modulus must come before the exponent, each behind a two-byte length. An exponent of
    // 65537 becomes 00 03 01 00 01.
    for (const ZVTASNInteger* number : {&key.modulus, &key.publicExponent}) {
        zvtsslDissector_Length2ByteVector field;
        field.setValue(number->getUnsigned());
        field.encode(encoded);
    }
    parameters = encoded.getBuffer();
}

std::shared_ptr<ZVTRSATempKeyPair> getTemporaryRsaKeyPair(ZVTContext& context) {
    if (context.providerFactory == nullptr)
        return nullptr;
    constexpr std::int64_t lifetime = 300;
    // The lock is held while a key is generated, so concurrent callers wait and share one pair.
    const std::scoped_lock lock(context.tempKeyMutex);
    const std::int64_t now = ZVTClock::getSteadyTime();
    // A pair made at time 1000 expires at 1300: it is still handed out at 1300 and replaced from
    // 1301 on.
    if (!context.rsaTempKeyPair || context.rsaTempKeyExpiry < now) {
        // Callers that hold the old pair keep it alive through their shared pointer. If generation
        // throws, the expiry stays unchanged and the next call tries again.
        context.rsaTempKeyPair = std::make_shared<ZVTRSATempKeyPair>(context.providerFactory);
        context.rsaTempKeyExpiry = now + lifetime;
    }
    return context.rsaTempKeyPair;
}
