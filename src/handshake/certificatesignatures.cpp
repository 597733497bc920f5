/*
 * Decides whether the signature algorithm of a certificate is acceptable to its receiver; the
 * signature itself is not verified here. A table turns the algorithm identifier into a (hash,
 * signature) pair, while RSA-PSS takes its hash from the algorithm's parameters. One test then
 * looks for this pair in the receiver's list, another does without a list and turns down MD5, and
 * the Suite B test looks at the signature and the curve of the key. The settings in the
 * environment can rule out SHA-3 and PSS signatures. No state is kept between calls.
 */
#include "handshake/certificatesignatures.h"

#include <algorithm>
#include <string_view>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "state/environment/algorithms.h"

namespace {

using namespace HashCode;
// SignatureCode has a `none` of its own, so its codes are brought in one by one. Opening it like
// HashCode would make the bare `none` below ambiguous.
constexpr std::uint32_t RSA = SignatureCode::RSA, DSA = SignatureCode::DSA, ECDSA = SignatureCode::ECDSA;

// findSignature hands out pointers to these rows. They point into a constant table, so they stay
// valid and need no release.
struct CertificateSignature {
    std::string_view identifier;
    std::uint32_t hash, signature;  // the hash is `none` if no pair stands for this signature
    bool sha3 = false;              // needs allowSha3Certificates
};
// Several identifiers may lead to the same pair, as with the two for SHA1 with RSA. A row with the
// hash `none` is not the same as a missing row: isSignedUnder refuses both, but
// isSignedUnderCommonPair accepts the row if SHA-3 is allowed.
constexpr CertificateSignature signatures[] = {
    {ZVTASNOID::VALUE_MD5WithRSASignature, HashCode::MD5, RSA},
    {ZVTASNOID::VALUE_SHA1WithRSASignature, SHA1, RSA},
    {ZVTASNOID::VALUE_OIW_SHA1WithRSASignature, SHA1, RSA},
    {ZVTASNOID::VALUE_SHA224WithRSASignature, SHA224, RSA},
    {ZVTASNOID::VALUE_SHA256WithRSASignature, SHA256, RSA},
    {ZVTASNOID::VALUE_SHA384WithRSASignature, SHA384, RSA},
    {ZVTASNOID::VALUE_SHA512WithRSASignature, SHA512, RSA},
    {ZVTASNOID::VALUE_SHA3_256WithRSASignature, SHA256, RSA, true},
    {ZVTASNOID::VALUE_SHA3_384WithRSASignature, SHA384, RSA, true},
    {ZVTASNOID::VALUE_SHA3_512WithRSASignature, SHA512, RSA, true},
    {ZVTASNOID::VALUE_SHA1WithDSASignature, SHA1, DSA},
    {ZVTASNOID::VALUE_OIW_SHA1WithDSASignature, SHA1, DSA},
    {ZVTASNOID::VALUE_SHA224WithDSASignature, SHA224, DSA},
    {ZVTASNOID::VALUE_SHA256WithDSASignature, SHA256, DSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA1, SHA1, ECDSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA224, SHA224, ECDSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA256, SHA256, ECDSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA384, SHA384, ECDSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA512, SHA512, ECDSA},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA3_256, none, ECDSA, true},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA3_384, none, ECDSA, true},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA3_512, none, ECDSA, true},
};

// The names are compared exactly, including case, with the text that decodePSSParams delivers. MD5
// is not listed, so a PSS signature with it gets `none`.
constexpr std::pair<std::string_view, std::uint32_t> pssHashes[] = {
    {"SHA1", SHA1}, {"SHA224", SHA224}, {"SHA256", SHA256}, {"SHA384", SHA384}, {"SHA512", SHA512}};

bool isPss(const ZVTASNAlgorithmID& algorithm) {
    return algorithm.algorithm == ZVTASNOID::VALUE_RSASSAPSSSignature;
}

std::uint32_t getPssHash(const ZVTASNAlgorithmID& algorithm) {
    ZVTString hash, maskHash;
    int saltLength = 0;
    // The mask hash and the salt length are decoded but have no influence on the result, because a
    // pair has no place for them.
    ZVTASNUtility::decodePSSParams(algorithm.parameters, hash, maskHash, saltLength);
    const auto* found = std::ranges::find(pssHashes, std::string_view(hash), &std::pair<std::string_view, std::uint32_t>::first);
    return found != std::end(pssHashes) ? found->second : std::uint32_t{none};
}

// Null if the algorithm is unknown or not allowed here.
const CertificateSignature* findSignature(const ZVTASNAlgorithmID& algorithm, const EnvironmentHandle& environment) {
    const auto* found = std::ranges::find_if(signatures, [&](const CertificateSignature& row) { return algorithm.algorithm == row.identifier; });
    // The test against the end must come first, since `found` points to no row there. A SHA-3 row
    // that is not allowed is treated like an unknown identifier.
    return found != std::end(signatures) && (!found->sha3 || environment.algorithms->allowSha3Certificates) ? found : nullptr;
}

}  // namespace

bool isSignedUnder(const ZVTASNx509Certificate& certificate, const SignaturePairs& pairs, const EnvironmentHandle& environment) {
    const ZVTASNAlgorithmID& algorithm = certificate.signatureAlgorithm();
    // The pair keeps `none` if PSS is not allowed or the identifier has no usable row, so these
    // cases are refused at the end without a branch of their own.
    SignaturePair pair(none, SignatureCode::none);
    if (isPss(algorithm)) {
        // The braces around this condition are needed. Without them, the `else` below would belong
        // to it, and a PSS signature that is not allowed would be looked up in the table.
        if (environment.algorithms->allowRsaPssCertificates)
            pair = {getPssHash(algorithm), RSA};
    } else if (const CertificateSignature* row = findSignature(algorithm, environment)) {
        pair = {row->hash, row->signature};
    }
    // Both halves must match: SHA256 with RSA is not covered by a list that has only SHA256 with
    // ECDSA and SHA1 with RSA. `none` is tested first, so it cannot match a pair in the list that
    // also says `none`.
    return pair.first != none && std::ranges::find(pairs, pair) != pairs.end();
}

bool isSignedUnderCommonPair(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment) {
    const ZVTASNAlgorithmID& algorithm = certificate.signatureAlgorithm();
    // The parameters are not decoded here. The setting alone decides, whatever the hash.
    if (isPss(algorithm))
        return environment.algorithms->allowRsaPssCertificates;
    const CertificateSignature* row = findSignature(algorithm, environment);
    return row != nullptr && row->hash != HashCode::MD5;
}

bool fitsSuiteB(const ZVTASNx509Certificate& certificate, const EnvironmentHandle& environment) {
    // One mode is enough to switch the test on. With both off, each certificate passes.
    if (!environment.algorithms->suiteB128Mode && !environment.algorithms->suiteB192Mode)
        return true;
    const ZVTASNObjectID& signature = certificate.signatureAlgorithm().algorithm;
    const ZVTASNAlgorithmID& key = certificate.subjectPublicKeyInfo().algorithm;
    // The signature was made with the issuer's key, so it says nothing about the certificate's own
    // key, which is tested separately. Its parameters name a curve only if it is an EC key.
    if (!(signature == ZVTASNOID::VALUE_EC_ecdsa_with_SHA256 || signature == ZVTASNOID::VALUE_EC_ecdsa_with_SHA384) ||
        !(key.algorithm == ZVTASNOID::VALUE_EC_ecPublicKey))
        return false;
    ZVTASNECParameters curve;
    ZVTASNUtility::setDEREncoding(curve, key.parameters);
    // The curve secp384r1 passes in both modes, secp256r1 only in the 128 mode. If both modes are
    // on, secp256r1 passes as well.
    return curve.namedCurve == ZVTASNOID::VALUE_EC_NamedCurve_secp384r1 ||
           (environment.algorithms->suiteB128Mode && curve.namedCurve == ZVTASNOID::VALUE_EC_NamedCurve_secp256r1);
}
