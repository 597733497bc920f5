/*
 * Computes record MACs with a digest that installMac prepares once per key and computeRecordMac
 * then reuses for each record. Whether macSecret is empty decides the form: SSLv3 keeps the secret
 * there beside a plain digest, while HMAC has the key inside the digest and leaves macSecret
 * empty.
 */
#include "record/mac.h"

#include <algorithm>

#include "codec/codes.h"
#include "record/codes.h"

namespace {

// The SSLv3 MAC surrounds its input with the secret and two pads.
void computeOldMac(Direction& direction, const RecordInfo& info, ZVTASNCBuffer fragment, std::uint8_t* mac) {
    constexpr unsigned md5PadLength = 48, sha1PadLength = 40;
    const unsigned padLength = direction.cipherSpec.Hash_Alg == CipherSpec::SHA1 ? sha1PadLength : md5PadLength;
    std::uint8_t pad[md5PadLength];
    const RecordMacHeader full = encodeMacHeader(info, fragment.getLength());
    ZVTKRYDigestAlgorithm& digest = *direction.macContext;

    std::fill_n(pad, padLength, std::uint8_t{0x36});
    digest.update(direction.macSecret);
    digest.update({pad, padLength});
    // The header has 13 bytes, with the version at 9 and 10. The SSLv3 form takes bytes 0 to 8 and
    // then the length at 11 and 12.
    digest.update({full.data(), 9});  // without the version
    digest.update({full.data() + 11, 2});
    digest.update(fragment);
    digest.finish(mac);

    std::fill_n(pad, padLength, std::uint8_t{0x5c});
    digest.update(direction.macSecret);
    digest.update({pad, padLength});
    // The inner result is read from `mac` before the outer one overwrites it, so no second buffer
    // is needed.
    digest.update({mac, digest.getLength()});
    digest.finish(mac);
}

struct MacMaker {
    std::uint32_t hash;
    Made<ZVTKRYDigestAlgorithm> (ZVTKRYAlgorithmFactory::*plain)() const;
    Made<ZVTKRYDigestAlgorithm> (ZVTKRYAlgorithmFactory::*keyed)(ZVTASNCBuffer) const;
};
// A hash without a row here makes installMac throw badArgument.
constexpr MacMaker macMakers[] = {
    {CipherSpec::MD5, &ZVTKRYAlgorithmFactory::make_MD5_DigestAlgorithm, &ZVTKRYAlgorithmFactory::make_MD5_KeyedDigestAlgorithm},
    {CipherSpec::SHA1, &ZVTKRYAlgorithmFactory::make_SHA1_DigestAlgorithm, &ZVTKRYAlgorithmFactory::make_SHA1_KeyedDigestAlgorithm},
    {CipherSpec::SHA256, &ZVTKRYAlgorithmFactory::make_SHA256_DigestAlgorithm, &ZVTKRYAlgorithmFactory::make_SHA256_KeyedDigestAlgorithm},
    {CipherSpec::SHA384, &ZVTKRYAlgorithmFactory::make_SHA384_DigestAlgorithm, &ZVTKRYAlgorithmFactory::make_SHA384_KeyedDigestAlgorithm},
};

}  // namespace

void computeRecordMac(Direction& direction, const RecordInfo& info, ZVTASNCBuffer fragment, std::uint8_t* mac) {
    if (!direction.macSecret.empty()) {
        computeOldMac(direction, info, fragment, mac);
        return;
    }
    const RecordMacHeader header = encodeMacHeader(info, fragment.getLength());
    direction.macContext->update({header.data(), header.size()});
    direction.macContext->update(fragment);
    direction.macContext->finish(mac);
}

void installMac(Direction& direction, ZVTASNCBuffer secret, bool ssl3, const ZVTKRYAlgorithmFactory& factory) {
    // The old MAC goes first, so that a cipher spec without one does not keep the digest or secret
    // of the previous key.
    direction.macContext.reset();
    direction.macSecret.clear();
    const CipherSpec& spec = direction.cipherSpec;
    // An AEAD cipher authenticates the record itself.
    if (spec.Cipher_Type == CipherSpec::aead || spec.Hash_Size == 0)
        return;
    const auto maker = std::find_if(std::begin(macMakers), std::end(macMakers), [&](const MacMaker& row) { return row.hash == spec.Hash_Alg; });
    if (maker == std::end(macMakers))
        throwError(ZVTError::badArgument, "Hash_Alg");
    // Only the first Hash_Size bytes become the key, for example 20 for SHA-1.
    const ZVTASNCBuffer key = secret.sub(0, spec.Hash_Size);
    if (ssl3) {
        direction.macContext = (factory.*maker->plain)();
        // The buffer is marked as sensitive before the secret enters it.
        direction.macSecret.setSensitiveData();
        direction.macSecret.append(key);
    } else {
        direction.macContext = (factory.*maker->keyed)(key);
    }
    if (!direction.macContext)
        throwRecord(Code::badV3Cipher, "");
}
