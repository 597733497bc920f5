/*
 * Stretches a secret into as many key bytes as `out` can hold. computePRF picks the construction
 * by version: TLS 1.2 runs one expansion with the hash of the cipher suite, or hands the work to
 * the FIPS routine, and the other levels XOR an MD5 and a SHA-1 expansion. P_Hash does each
 * expansion outside the FIPS routine.
 */
#include "record/prf.h"

#include <algorithm>
#include <vector>

#include "cms/base/memory.h"
#include "cms/crypto/fips.h"
#include "codec/codes.h"
#include "record/codes.h"

namespace {

constexpr unsigned largestDigest = 64;

// Bytes on the stack that are wiped after use.
template <std::size_t N>
struct Scratch {
    std::uint8_t bytes[N];
    ~Scratch() { zvt_memset(bytes, 0, N); }
};

std::unique_ptr<ZVTKRYDigestAlgorithm> demandDigest(std::unique_ptr<ZVTKRYDigestAlgorithm> made) {
    if (!made)
        throwRecord(Code::badV3Cipher, "");
    return made;
}

}  // namespace

void P_Hash(std::span<std::uint8_t> out, ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2, ZVTKRYDigestAlgorithm& keyedDigest) {
    const unsigned length = keyedDigest.getLength();
    Scratch<largestDigest> a, block;
    const auto absorbSeed = [&] {
        for (const ZVTASNCBuffer part : {label, seed1, seed2})
            keyedDigest.update(part);
    };
    // At the top of each pass the digest has absorbed the input of the next chaining value: first
    // the seed, later the previous value.
    absorbSeed();
    while (!out.empty()) {
        keyedDigest.finish(a.bytes);
        keyedDigest.update({a.bytes, length});
        absorbSeed();
        keyedDigest.finish(block.bytes);
        // The last block is cut to fit: 48 bytes from SHA-256 take 32 and then 16.
        const std::size_t count = std::min<std::size_t>(length, out.size());
        std::copy_n(block.bytes, count, out.begin());
        out = out.subspan(count);
        keyedDigest.update({a.bytes, length});
    }
    // The digest still holds a chaining value that no pass will finish. This discards it, so the
    // caller gets the digest back empty.
    keyedDigest.init();
}

void computePRF(ProtocolLevel level, std::uint32_t prfHash, const ZVTKRYAlgorithmFactory& factory, std::span<std::uint8_t> out, ZVTASNCBuffer secret,
                ZVTASNCBuffer label, ZVTASNCBuffer seed1, ZVTASNCBuffer seed2) {
    if (level == ProtocolLevel::TLSV12 && factory.isFips()) {
        fipsComputePRF(prfHash == CipherSpec::prfSHA384 ? "SHA384" : "SHA256", secret, {label, seed1, seed2}, out);
        return;
    }
    if (level == ProtocolLevel::TLSV12) {
        // Stays null for a prfHash other than these two, and demandDigest then throws.
        std::unique_ptr<ZVTKRYDigestAlgorithm> hmac;
        if (prfHash == CipherSpec::prfSHA256)
            hmac = factory.make_SHA256_KeyedDigestAlgorithm(secret);
        else if (prfHash == CipherSpec::prfSHA384)
            hmac = factory.make_SHA384_KeyedDigestAlgorithm(secret);
        P_Hash(out, label, seed1, seed2, *demandDigest(std::move(hmac)));
        return;
    }

    // Two expansions, each under one half of the secret; the middle byte of an odd secret belongs to both.
    const unsigned half = secret.getLength() / 2, length = secret.getLength() - half;
    P_Hash(out, label, seed1, seed2, *demandDigest(factory.make_MD5_KeyedDigestAlgorithm(secret.sub(0, length))));
    ZVTBuffer second;
    second.setSensitiveData();
    second.resize(static_cast<unsigned>(out.size()));
    // For a secret of 47 bytes, half is 23 and length is 24: MD5 gets bytes 0 to 23, and SHA-1
    // gets 23 to 46.
    P_Hash(second.span(), label, seed1, seed2, *demandDigest(factory.make_SHA1_KeyedDigestAlgorithm(secret.sub(half, length))));
    std::transform(out.begin(), out.end(), second.getValue(), out.begin(),
                   [](std::uint8_t a, std::uint8_t b) { return static_cast<std::uint8_t>(a ^ b); });
}
