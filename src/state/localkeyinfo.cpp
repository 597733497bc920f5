// What hellos and signatures need to know of the own certificate.

#include "state/localkeyinfo.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "codec/numbers.h"
#include "state/handle.h"
#include "state/keyrecord.h"

namespace {

// Two rows may share a type: the two RSA identifiers lead to one code, and so do the two DSA
// identifiers.
struct KeyAlgorithm {
    std::string_view oid;
    std::uint32_t type;  // a SignatureCode
};
constexpr KeyAlgorithm keyAlgorithms[] = {
    {ZVTASNOID::VALUE_RSA, SignatureCode::RSA},
    {ZVTASNOID::VALUE_RSASSAPSSSignature, SignatureCode::RSA},
    {ZVTASNOID::VALUE_DSA, SignatureCode::DSA},
    {ZVTASNOID::VALUE_DSA_NEW, SignatureCode::DSA},
    {ZVTASNOID::VALUE_EC_ecPublicKey, SignatureCode::ECDSA},
};

// The hash code alone is ambiguous, because SHA-384 and SHA3-384 both carry HashCode::SHA384; only
// `sha3` tells them apart.
struct SignatureAlgorithm {
    std::string_view oid;
    std::uint32_t hash;
    bool sha3 = false;
};
constexpr SignatureAlgorithm signatureAlgorithms[] = {
    {ZVTASNOID::VALUE_MD5WithRSASignature, HashCode::MD5},
    {ZVTASNOID::VALUE_SHA1WithRSASignature, HashCode::SHA1},
    {ZVTASNOID::VALUE_SHA1WithDSASignature, HashCode::SHA1},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA1, HashCode::SHA1},
    {ZVTASNOID::VALUE_SHA224WithRSASignature, HashCode::SHA224},
    {ZVTASNOID::VALUE_SHA224WithDSASignature, HashCode::SHA224},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA224, HashCode::SHA224},
    {ZVTASNOID::VALUE_SHA256WithRSASignature, HashCode::SHA256},
    {ZVTASNOID::VALUE_SHA256WithDSASignature, HashCode::SHA256},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA256, HashCode::SHA256},
    {ZVTASNOID::VALUE_SHA384WithRSASignature, HashCode::SHA384},
    {ZVTASNOID::VALUE_SHA384WithDSASignature, HashCode::SHA384},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA384, HashCode::SHA384},
    {ZVTASNOID::VALUE_SHA512WithRSASignature, HashCode::SHA512},
    {ZVTASNOID::VALUE_SHA512WithDSASignature, HashCode::SHA512},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA512, HashCode::SHA512},
    {"2.16.840.1.101.3.4.3.13", HashCode::SHA224, true},  // RSA with SHA3-224
    {ZVTASNOID::VALUE_SHA3_224WithDSASignature, HashCode::SHA224, true},
    {"2.16.840.1.101.3.4.3.9", HashCode::SHA224, true},  // ECDSA with SHA3-224
    {ZVTASNOID::VALUE_SHA3_384WithRSASignature, HashCode::SHA384, true},
    {ZVTASNOID::VALUE_SHA3_384WithDSASignature, HashCode::SHA384, true},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA3_384, HashCode::SHA384, true},
    {ZVTASNOID::VALUE_SHA3_512WithRSASignature, HashCode::SHA512, true},
    {ZVTASNOID::VALUE_SHA3_512WithDSASignature, HashCode::SHA512, true},
    {ZVTASNOID::VALUE_EC_ecdsa_with_SHA3_512, HashCode::SHA512, true},
};

// Tries the rows in order and returns a pointer into the constant table, which stays valid for the
// whole run, or null if no row has this OID.
template <class Row, std::size_t size>
const Row* find(const Row (&table)[size], const ZVTASNObjectID& oid) {
    const Row* const row = std::find_if(std::begin(table), std::end(table), [&](const Row& candidate) { return oid == candidate.oid; });
    return row != std::end(table) ? row : nullptr;
}

// A key record with an empty chain counts as having no certificate, so its certificate member is
// not used. The result points into the record and must not outlive it.
const ZVTASNx509Certificate* getLocalCertificate(const SSLHandle& handle) {
    const ZVTKeyRecord* const record = handle.localKeyRecord;
    return record != nullptr && !record->certChain.empty() ? &record->certificate : nullptr;
}

}  // namespace

// Looks only at the OID, not at the parameters, so an EC key yields ECDSA whatever its curve.
std::uint32_t getSignatureCode(const ZVTASNAlgorithmID& keyAlgorithm) {
    const KeyAlgorithm* const row = find(keyAlgorithms, keyAlgorithm.algorithm);
    return row != nullptr ? row->type : std::uint32_t{SignatureCode::none};
}

// Resets `type` and `bits` on every call, but writes `extensions` and `curve` only when the
// certificate supplies them. Otherwise both keep what the caller passed in.
void SSLHandle::getLocalCertificateKeyInfo(std::uint32_t& type, std::uint32_t& bits, ZVTASNECParameters& curve, ZVTASNx509Extensions& extensions) {
    type = SignatureCode::none;
    bits = 0;
    const ZVTASNx509Certificate* const certificate = getLocalCertificate(*this);
    if (certificate == nullptr)
        return;
    if (certificate->tbsCertificate().extensions.is_present())
        extensions = certificate->extensions();
    const ZVTASNSubjectPublicKeyInfo& key = certificate->subjectPublicKeyInfo();
    // A certificate was found, so localKeyRecord cannot be null here.
    bits = static_cast<std::uint32_t>(localKeyRecord->keySizeInBits);
    type = getSignatureCode(key.algorithm);
    // For an EC key, the algorithm parameters describe the curve. For other types, `curve` stays
    // untouched.
    if (type == SignatureCode::ECDSA)
        ZVTASNUtility::setDEREncoding(curve, key.algorithm.parameters);
}

// `hash` and `sha3` tell how the certificate was signed, while `type` and `bits` describe the key
// inside it, so they can belong to different algorithms. An EC key certified with
// SHA256WithRSASignature gives SHA256 and false, but the type ECDSA.
void SSLHandle::getLocalCertificateSignatureInfo(std::uint32_t& hash, bool& sha3, std::uint32_t& type, std::uint32_t& bits, ZVTASNECParameters& curve,
                                                 ZVTASNx509Extensions& extensions) {
    hash = 0;
    sha3 = false;
    if (const ZVTASNx509Certificate* const certificate = getLocalCertificate(*this)) {
        // A signature OID without a row leaves `hash` 0 and `sha3` false, and the key is still
        // reported below.
        if (const SignatureAlgorithm* const algorithm = find(signatureAlgorithms, certificate->signatureAlgorithm().algorithm)) {
            hash = algorithm->hash;
            sha3 = algorithm->sha3;
        }
    }
    getLocalCertificateKeyInfo(type, bits, curve, extensions);
}
