/*
 * Creates this side's key pair for a group, hands out its public value, and combines the private
 * key with the peer's value. The result is not returned but put into the key schedule, where
 * makeHandshakeSecrets demands it and then clears it. So generateKeyPair comes first,
 * makeSharedSecret next, and the handshake secrets last.
 */
#include "tls13/keys/ephemeral.h"

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/tls13/extensions.h"
#include "extension/groups.h"
#include "record/keys.h"
#include "tls13/keys/cryptoprocessor.h"

namespace {

// There is a separate code for missing algorithms.
[[noreturn]] void rethrow(const ZVTException& failure, const ZVTString& text = {}) {
    // The provider reports a missing algorithm by either of two codes. Both become
    // Code::unsupported, and every other failure becomes Code::internal.
    const bool isMissing = failure.getError() == ZVTError::notOffered || failure.getError() == ZVTError::notSupported;
    throwError<ZVTSSLException>(isMissing ? Code::unsupported : Code::internal, text);
}

}  // namespace

tls13CryptoEphemeralKeyExchange::tls13CryptoEphemeralKeyExchange(SSLHandle* engine) : d_engine(engine) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoEphemeralKeyExchange::tls13CryptoEphemeralKeyExchange");
}

void tls13CryptoEphemeralKeyExchange::generateKeyPair(std::uint32_t group) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoEphemeralKeyExchange::generateKeyPair");
    const std::string_view curve = getCurveOfGroup(group);
    // Checked before any member changes, so a group without a curve leaves the current group and
    // key pair in place.
    if (curve.empty())
        throwError<ZVTSSLException>(Code::internal);
    d_namedGroup = group;
    try {
        d_keyPair = ZVTKRYUtility::generateKeyPair_ECDHE(ZVTASNECParameters(curve), &getAlgorithmFactory(*d_engine));
    } catch (const ZVTException& failure) {
        // The name of the group goes into the error, so that the log shows which one failed.
        rethrow(failure, TLSV13Extension_Supported_Groups_Named_Group::getTypeString(group));
    }
}

void tls13CryptoEphemeralKeyExchange::makeSharedSecret(ZVTASNCBuffer peerKeyExchange, tls13CryptoProcessor& cryptoProcessor) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoEphemeralKeyExchange::makeSharedSecret");
    if (getCurveOfGroup(d_namedGroup).empty())
        throwError<ZVTSSLException>(Code::unsupported);
    try {
        cryptoProcessor.keySchedule.sharedSecret =
            ZVTKRYUtility::generatePublicKeySharedSecret(d_keyPair.getPrivateKey(), peerKeyExchange, &getAlgorithmFactory(*d_engine)).getKeyBlob();
    } catch (const ZVTException& failure) {
        rethrow(failure);
    }
}

ZVTBuffer tls13CryptoEphemeralKeyExchange::getParameters() const {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoEphemeralKeyExchange::getParameters");
    try {
        return d_keyPair.getPublicKey().getPublicValue();
    } catch (const ZVTException& failure) {
        // Unlike the two methods above, this passes the provider's own error code on.
        throwError<ZVTSSLException>(failure.getError());
    }
}

std::uint32_t tls13CryptoEphemeralKeyExchange::getNamedGroup() const {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoEphemeralKeyExchange::getNamedGroup");
    return d_namedGroup;
}
