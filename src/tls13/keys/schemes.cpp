/*
 * Decides which TLS 1.3 signature schemes fit a key, and whether the certificates of a chain are
 * signed with allowed schemes. Both questions are answered from one constant table that maps a
 * scheme's code to the object identifiers, key lengths and PSS parameters it stands for. The
 * functions for keys look at the columns for CertificateVerify, while
 * tls13CheckCertificateSignatureScheme compares the columns for signatures with each certificate.
 * ML-DSA keys bypass the table and have a fixed list of codes.
 */
#include "tls13/keys/schemes.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "state/environment/algorithms.h"

namespace {

using namespace ZVTASNOID;

struct Scheme {
    std::uint16_t code;
    // The key of a CertificateVerify. Empty if the scheme is only for signatures on certificates.
    std::string_view key;
    // Zero means no requirement. The minimum matters for RSA-PSS with SHA-512: its encoding takes
    // 64 bytes of hash, 64 of salt and 2 more, 130 in all, but a 1024-bit key has room for 128.
    int exactBits, minimumBits;
    // The signature on a certificate; the second form is accepted too if SHA-3 is allowed. RSA-PSS signatures also require a hash and a salt length.
    std::string_view signature, signatureSHA3;
    // Compared with the names that decodePSSParams returns, so the spelling matters. It is empty
    // in rows that are not RSA-PSS, and isSignedWith then skips the PSS checks.
    std::string_view hash;
    int saltLength;
};
constexpr Scheme schemes[] = {
    {SignatureScheme::rsaPkcs1Sha1, {}, 0, 0, VALUE_SHA1WithRSASignature, {}, {}, 0},
    {SignatureScheme::ecdsaSha1, {}, 0, 0, VALUE_EC_ecdsa_with_SHA1, {}, {}, 0},
    {SignatureScheme::rsaPkcs1Sha256, {}, 0, 0, VALUE_SHA256WithRSASignature, VALUE_SHA3_256WithRSASignature, {}, 0},
    {SignatureScheme::ecdsaP256Sha256, VALUE_EC_ecPublicKey, 256, 0, VALUE_EC_ecdsa_with_SHA256, {}, {}, 0},
    {SignatureScheme::rsaPkcs1Sha384, {}, 0, 0, VALUE_SHA384WithRSASignature, VALUE_SHA3_384WithRSASignature, {}, 0},
    {SignatureScheme::ecdsaP384Sha384, VALUE_EC_ecPublicKey, 384, 0, VALUE_EC_ecdsa_with_SHA384, {}, {}, 0},
    {SignatureScheme::rsaPkcs1Sha512, {}, 0, 0, VALUE_SHA512WithRSASignature, VALUE_SHA3_512WithRSASignature, {}, 0},
    {SignatureScheme::ecdsaP521Sha512, VALUE_EC_ecPublicKey, 512, 0, VALUE_EC_ecdsa_with_SHA512, {}, {}, 0},  // P-521 counts as 512 bits
    {SignatureScheme::rsaPssRsaeSha256, VALUE_RSA, 0, 0, VALUE_RSASSAPSSSignature, {}, "SHA256", 32},
    {SignatureScheme::rsaPssRsaeSha384, VALUE_RSA, 0, 0, VALUE_RSASSAPSSSignature, {}, "SHA384", 48},
    {SignatureScheme::rsaPssRsaeSha512, VALUE_RSA, 0, 2048, VALUE_RSASSAPSSSignature, {}, "SHA512", 64},
    {SignatureScheme::rsaPssPssSha256, VALUE_RSASSAPSSSignature, 0, 0, VALUE_RSASSAPSSSignature, {}, "SHA256", 32},
    {SignatureScheme::rsaPssPssSha384, VALUE_RSASSAPSSSignature, 0, 0, VALUE_RSASSAPSSSignature, {}, "SHA384", 48},
    {SignatureScheme::rsaPssPssSha512, VALUE_RSASSAPSSSignature, 0, 2048, VALUE_RSASSAPSSSignature, {}, "SHA512", 64},
};

// Returns null for an unknown code. The callers treat that differently: isSchemeForKey refuses it,
// while isSchemeForPeerKey lets it pass.
const Scheme* findScheme(std::uint32_t code) {
    const Scheme* const found = std::ranges::find(schemes, code, &Scheme::code);
    return found != std::end(schemes) ? found : nullptr;
}

struct PSSParameters {
    ZVTString hash, maskHash;
    int saltLength = 0;
};

// The result has an empty hash if the algorithm is not RSA-PSS or its parameters cannot be
// decoded. An empty hash equals that of no RSA-PSS row, so such a signature matches none of them.
PSSParameters getPSSParameters(const ZVTASNAlgorithmID& algorithm) {
    PSSParameters found;
    if (!(algorithm.algorithm == VALUE_RSASSAPSSSignature))
        return found;
    try {
        ZVTASNUtility::decodePSSParams(algorithm.parameters, found.hash, found.maskHash, found.saltLength);
    } catch (const ZVTException&) {
        traceMessage("Unknown PSS signature patameters");
        // The decoder may have filled some fields before it failed, and these must not count as a
        // match.
        found = {};
    }
    return found;
}

// A key that is only for RSA-PSS may require a hash and a minimum salt length.
bool isAllowedByKey(const Scheme& scheme, const ZVTASNAlgorithmID& key) {
    if (!(key.algorithm == VALUE_RSASSAPSSSignature) || ZVTASNCBuffer(key.parameters).empty())
        return true;
    const PSSParameters pss = getPSSParameters(key);
    // The key's salt length is a lower limit for the scheme's. A key that requires SHA256 and 32
    // bytes allows rsaPssPssSha256, because 32 <= 32, but one that requires 48 bytes does not.
    return pss.hash == scheme.hash && pss.maskHash == scheme.hash && pss.saltLength <= scheme.saltLength;
}

// An issuer that is missing from the chain may have any kind of key.
bool mayIssuerHaveKey(std::string_view kind, const ZVTASNx509Certificate& certificate, const SSLCertificateList& chain) {
    // Several certificates can have the issuer's name, and one with the right kind of key is
    // enough. The answer is false only if the name was found and none of its keys fit.
    bool isKnown = false;
    for (unsigned i = 0; i < chain.count(); ++i) {
        const ZVTASNx509Certificate& issuer = chain.getCertificate(i);
        if (!(issuer.subject() == certificate.issuer()))
            continue;
        if (issuer.subjectPublicKeyInfo().algorithm.algorithm == kind)
            return true;
        isKnown = true;
    }
    return !isKnown;
}

bool isSignedWith(const Scheme& scheme, const ZVTASNx509Certificate& certificate, const SSLCertificateList& chain, const PSSParameters& pss,
                  bool allowSHA3) {
    const ZVTASNObjectID& signature = certificate.signatureAlgorithm().algorithm;
    if (allowSHA3 && !scheme.signatureSHA3.empty() && signature == scheme.signatureSHA3)
        return true;
    if (!(signature == scheme.signature))
        return false;
    // For RSA-PSS the signature's identifier is the same in six rows, so the hash, the salt and
    // the issuer's key have to tell them apart. Here the scheme's salt length is the lower limit:
    // a signature with SHA256 and a salt of 64 bytes passes where 32 are required.
    return scheme.hash.empty() || (pss.hash == scheme.hash && pss.maskHash == scheme.hash && pss.saltLength >= scheme.saltLength &&
                                   mayIssuerHaveKey(scheme.key, certificate, chain));
}

}  // namespace

// False for an unknown code and for schemes that are only for certificates, since those have no
// key in the table.
bool isSchemeForKey(std::uint32_t code, const ZVTKeyRecord& key) {
    const Scheme* const scheme = findScheme(code);
    const ZVTASNSubjectPublicKeyInfo& own = key.certificate.subjectPublicKeyInfo();
    if (scheme == nullptr || scheme->key.empty() || !(own.algorithm.algorithm == scheme->key) || !isAllowedByKey(*scheme, own.algorithm))
        return false;
    if (scheme->exactBits == 0 && scheme->minimumBits == 0)
        return true;
    // For example, a 256-bit EC key fits ecdsaP256Sha256 but not ecdsaP384Sha384, and a 1024-bit
    // RSA key fails the minimum of rsaPssRsaeSha512.
    return (scheme->exactBits == 0 || key.keySizeInBits == scheme->exactBits) && key.keySizeInBits >= scheme->minimumBits;
}

bool isOnCurveOfScheme(std::uint32_t code, const ZVTKeyRecord& key) {
    constexpr std::pair<std::uint32_t, std::string_view> curves[] = {{SignatureScheme::ecdsaP256Sha256, VALUE_EC_NamedCurve_secp256r1},
                                                                     {SignatureScheme::ecdsaP384Sha384, VALUE_EC_NamedCurve_secp384r1},
                                                                     {SignatureScheme::ecdsaP521Sha512, VALUE_EC_NamedCurve_secp521r1}};
    const auto* const row = std::ranges::find(curves, code, &std::pair<std::uint32_t, std::string_view>::first);
    // A scheme without a row names no curve, so there is nothing to compare.
    if (row == std::end(curves))
        return true;
    ZVTASNECParameters curve;
    // The parameters are read as those of an EC key without a check of its kind, and a decoding
    // error reaches the caller. So the key has to be known as an EC key before this is called with
    // an ECDSA scheme.
    ZVTASNUtility::setDEREncoding(curve, key.certificate.subjectPublicKeyInfo().algorithm.parameters);
    return curve.namedCurve == row->second;
}

bool isSchemeForDilithium(std::uint32_t code) {
    using namespace SignatureScheme;
    return code == rsaPssRsaeSha256 || code == rsaPssRsaeSha384 || code == rsaPssPssSha256 || code == ecdsaP256Sha256;
}

// True does not mean that the kind of key fits: an RSA key passes with an RSA-PSS scheme, and so
// does any key with an unknown code. verifySignature deals with those cases.
bool isSchemeForPeerKey(std::uint32_t code, const ZVTKRYKey& key) {
    if (key.getAlgorithm() == ZVTKRYKey::Dilithium)
        return isSchemeForDilithium(code);
    const Scheme* const scheme = findScheme(code);
    return scheme == nullptr || scheme->exactBits == 0 || key.getKeySizeInBits() == scheme->exactBits;
}

int tls13CheckCertificateSignatureScheme::operator()() {
    const EnvironmentHandle& environment = *engine.connection->environment;
    const bool isPostQuantum = engine.connection->settings.pqcDemoNegotiated;
    // An empty chain gives 0 here, and the result is then true.
    const unsigned tested = environment.algorithms->strictSigAlg ? certificateList.count() : std::min(certificateList.count(), 1U);
    for (unsigned i = 0; i < tested; ++i) {
        const ZVTASNx509Certificate& certificate = certificateList.getCertificate(i);
        traceMessage(
            [&](std::ostream& out) { out << "\n Checking Signature Scheme on: " << ZVTASNUtility::getRFC2253String(certificate.subject()) << '\n'; });
        const PSSParameters pss = getPSSParameters(certificate.signatureAlgorithm());
        // One matching scheme from the list is enough. In the post-quantum mode, rsaPkcs1Sha256 in
        // the list accepts a certificate whatever its signature algorithm is, including those that
        // have no row in the table.
        const bool isAllowed = std::ranges::any_of(allowedSchemes, [&](std::uint32_t code) {
            const Scheme* const scheme = findScheme(code);
            return (isPostQuantum && code == SignatureScheme::rsaPkcs1Sha256) ||
                   (scheme != nullptr && isSignedWith(*scheme, certificate, certificateList, pss, environment.algorithms->allowSha3Certificates));
        });
        if (!isAllowed && !ZVTKRYUtility::isSelfSigned(certificate))  // a root's signature on itself proves nothing (RFC 8446, 4.4.2.2)
            return false;
    }
    return true;
}
