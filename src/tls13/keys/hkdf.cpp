/*
 * Turns input secrets into a pseudorandom key, and that key into labelled secrets, keys and IVs.
 * Extraction returns an object holding the new key; deriveSecret hashes its messages and calls
 * expandLabel, which encodes label, context and length and passes them to expand.
 */
#include "tls13/keys/hkdf.h"

#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/stream/fields.h"

namespace {

void demandHash(std::uint32_t hashKind) {
    if (hashKind != tls13CipherSuite::SHA256 && hashKind != tls13CipherSuite::SHA384)
        throwError<ZVTSSLException>(Code::wrongState, "bad cipher");
}

}  // namespace

tls13CryptoHKDF::tls13CryptoHKDF(std::uint32_t hashKind, ZVTBuffer pseudorandomKey, const ZVTKRYAlgorithmFactory* factory)
    : d_hashKind(hashKind), d_key(std::move(pseudorandomKey)), d_factory(factory) {
    d_key.setSensitiveData();
    demandHash(hashKind);
}

tls13CryptoHKDF tls13CryptoHKDF::extract(std::uint32_t hashKind, ZVTASNCBuffer salt, ZVTASNCBuffer input, const ZVTKRYAlgorithmFactory* factory) {
    // This must come first: the choice below treats everything except SHA384 as SHA256.
    demandHash(hashKind);
    // HMAC pads its key with zero bytes, so an empty salt is equivalent to one of hash length filled with zeros.
    ZVTBuffer key = hashKind == tls13CipherSuite::SHA384 ? ZVTKRYUtility::HKDF_Extract_HMACSHA384(salt, input, factory)
                                                         : ZVTKRYUtility::HKDF_Extract_HMACSHA256(salt, input, factory);
    return {hashKind, std::move(key), factory};
}

ZVTBuffer tls13CryptoHKDF::expand(ZVTASNCBuffer info, unsigned length) const {
    // HKDF numbers its output blocks with a single byte, starting at 1. The limit is therefore
    // 8160 bytes for SHA256 and 12240 for SHA384.
    if (length > 255 * getHashLength())
        throwError<ZVTSSLException>(Code::internal);
    ZVTBuffer out = d_hashKind == tls13CipherSuite::SHA384 ? ZVTKRYUtility::HKDF_Expand_HMACSHA384(d_key, info, length, d_factory)
                                                           : ZVTKRYUtility::HKDF_Expand_HMACSHA256(d_key, info, length, d_factory);
    out.setSensitiveData();
    return out;
}

ZVTBuffer tls13CryptoHKDF::hkdfLabel(std::string_view label, ZVTASNCBuffer context, unsigned length) {
    constexpr std::string_view prefix = "tls13 ";
    constexpr unsigned lengthFields = 4;
    zvtsslData out;
    // The four extra bytes are the output length (2) and the two length prefixes (1 each). The
    // label "key" with no context and length 16 takes 4 + 6 + 3 = 13 bytes: 0, 16, 9, "tls13 key",
    // 0.
    out.expect(lengthFields + static_cast<unsigned>(prefix.size() + label.size()) + context.getLength());
    writeNumber(out, 2, length);
    writeLength(out, 1, static_cast<unsigned>(prefix.size() + label.size()));
    out.write(ZVTASNCBuffer(prefix));
    out.write(ZVTASNCBuffer(label));
    writeLength(out, 1, context.getLength());
    out.write(context);
    return out.takeBuffer();
}

ZVTBuffer tls13CryptoHKDF::expandLabel(std::string_view label, ZVTASNCBuffer context, unsigned length) const {
    return expand(hkdfLabel(label, context, length), length);
}

ZVTBuffer tls13CryptoHKDF::deriveSecret(std::string_view label, ZVTASNCBuffer messages) const {
    // Without messages, the context is the hash of empty input, not an empty context as in
    // expandLabel.
    return expandLabel(label, tls13Digest(d_hashKind, messages, d_factory));
}
