/*
 * Names object identifiers by constants that view string literals, so using them in tables needs
 * no construction at start-up and no memory is owned. The dotted text becomes DER octets only when
 * a ZVTASNObjectID is assigned from it or compared with it. Nothing checks the text during
 * compilation: with malformed text, an assignment throws badDottedText, whereas is() just returns
 * false.
 */
#pragma once

#include <string_view>

// Object identifiers as dotted text, for use in tables. ZVTASNObjectID can be compared with them directly.
namespace ZVTASNOID {

// Since name stands next to ##, it is pasted as written even where a header defines a macro of
// that name. The #undef at the end keeps the macro from reaching the files that include this one.
#define ZVT_OID(name, dotted) inline constexpr std::string_view VALUE_##name = dotted

// Public keys
ZVT_OID(RSA, "1.2.840.113549.1.1.1");
// Does not tell the hash: that, the mask and the salt length are in the parameters, see
// ZVTASNRSASSAPssParms.
ZVT_OID(RSASSAPSSSignature, "1.2.840.113549.1.1.10");
// Not a key but the mask algorithm inside those parameters.
ZVT_OID(MGF1, "1.2.840.113549.1.1.8");
ZVT_OID(DSA, "1.2.840.10040.4.1");
// A second identifier for DSA. It does not equal VALUE_DSA, so code that accepts both must compare
// with both.
ZVT_OID(DSA_NEW, "1.3.14.3.2.12");
ZVT_OID(DiffieHellman, "1.2.840.113549.1.3.1");
ZVT_OID(EC_ecPublicKey, "1.2.840.10045.2.1");
// The secp curves go into ZVTASNECParameters::namedCurve, as parameters of EC_ecPublicKey.
ZVT_OID(EC_NamedCurve_secp256r1, "1.2.840.10045.3.1.7");
ZVT_OID(EC_NamedCurve_secp384r1, "1.3.132.0.34");
ZVT_OID(EC_NamedCurve_secp521r1, "1.3.132.0.35");
// In RFC 8410, X25519 and X448 are key algorithms of their own without parameters, unlike the
// curves above.
ZVT_OID(EC_NamedCurve_x25519, "1.3.101.110");
ZVT_OID(EC_NamedCurve_x448, "1.3.101.111");
ZVT_OID(ML_DSA_44, "2.16.840.1.101.3.4.3.17");  // the three of ML-DSA also identify its signatures
ZVT_OID(ML_DSA_65, "2.16.840.1.101.3.4.3.18");
ZVT_OID(ML_DSA_87, "2.16.840.1.101.3.4.3.19");

// Signatures
ZVT_OID(MD5WithRSASignature, "1.2.840.113549.1.1.4");
ZVT_OID(SHA1WithRSASignature, "1.2.840.113549.1.1.5");
ZVT_OID(SHA224WithRSASignature, "1.2.840.113549.1.1.14");
ZVT_OID(SHA256WithRSASignature, "1.2.840.113549.1.1.11");
ZVT_OID(SHA384WithRSASignature, "1.2.840.113549.1.1.12");
ZVT_OID(SHA512WithRSASignature, "1.2.840.113549.1.1.13");
ZVT_OID(SHA3_256WithRSASignature, "2.16.840.1.101.3.4.3.14");
ZVT_OID(SHA3_384WithRSASignature, "2.16.840.1.101.3.4.3.15");
ZVT_OID(SHA3_512WithRSASignature, "2.16.840.1.101.3.4.3.16");
ZVT_OID(OIW_SHA1WithRSASignature, "1.3.14.3.2.29");

ZVT_OID(SHA1WithDSASignature, "1.2.840.10040.4.3");
// Below 2.16.840.1.101.3.4.3 one run of numbers serves several schemes: here DSA has 1 to 8, ECDSA
// 10 to 12, RSA 14 to 16 and ML-DSA 17 to 19. A wrong last number can therefore name another
// scheme.
ZVT_OID(SHA224WithDSASignature, "2.16.840.1.101.3.4.3.1");
ZVT_OID(SHA256WithDSASignature, "2.16.840.1.101.3.4.3.2");
ZVT_OID(SHA384WithDSASignature, "2.16.840.1.101.3.4.3.3");
ZVT_OID(SHA512WithDSASignature, "2.16.840.1.101.3.4.3.4");
ZVT_OID(SHA3_224WithDSASignature, "2.16.840.1.101.3.4.3.5");
ZVT_OID(SHA3_256WithDSASignature, "2.16.840.1.101.3.4.3.6");
ZVT_OID(SHA3_384WithDSASignature, "2.16.840.1.101.3.4.3.7");
ZVT_OID(SHA3_512WithDSASignature, "2.16.840.1.101.3.4.3.8");
ZVT_OID(OIW_SHA1WithDSASignature, "1.3.14.3.2.27");

ZVT_OID(EC_ecdsa_with_SHA1, "1.2.840.10045.4.1");
ZVT_OID(EC_ecdsa_with_SHA224, "1.2.840.10045.4.3.1");
ZVT_OID(EC_ecdsa_with_SHA256, "1.2.840.10045.4.3.2");
ZVT_OID(EC_ecdsa_with_SHA384, "1.2.840.10045.4.3.3");
ZVT_OID(EC_ecdsa_with_SHA512, "1.2.840.10045.4.3.4");
ZVT_OID(EC_ecdsa_with_SHA3_256, "2.16.840.1.101.3.4.3.10");
ZVT_OID(EC_ecdsa_with_SHA3_384, "2.16.840.1.101.3.4.3.11");
ZVT_OID(EC_ecdsa_with_SHA3_512, "2.16.840.1.101.3.4.3.12");

// Digests
ZVT_OID(SHA1DigestAlgorithm, "1.3.14.3.2.26");
ZVT_OID(SHA256DigestAlgorithm, "2.16.840.1.101.3.4.2.1");
ZVT_OID(SHA384DigestAlgorithm, "2.16.840.1.101.3.4.2.2");
ZVT_OID(SHA512DigestAlgorithm, "2.16.840.1.101.3.4.2.3");

// Names and extensions of certificates
ZVT_OID(CommonName, "2.5.4.3");
ZVT_OID(EmailAddress, "1.2.840.113549.1.9.1");
ZVT_OID(KeyUsage, "2.5.29.15");
ZVT_OID(SubjectAlternativeName, "2.5.29.17");
ZVT_OID(BasicConstraints, "2.5.29.19");
ZVT_OID(CRLDistributionPoints, "2.5.29.31");
ZVT_OID(CertificatePolicies, "2.5.29.32");
ZVT_OID(PolicyMappings, "2.5.29.33");
ZVT_OID(AuthorityInfoAccess, "1.3.6.1.5.5.7.1.1");
ZVT_OID(PKIX_AD_OCSP, "1.3.6.1.5.5.7.48.1");
ZVT_OID(TLSFeature, "1.3.6.1.5.5.7.1.24");
ZVT_OID(on_dnsSRV, "1.3.6.1.5.5.7.8.7");
ZVT_OID(ExtendedKeyUsage, "2.5.29.37");
// Encoded as 55 1D 25 00, one octet longer than ExtendedKeyUsage itself, because a zero still
// takes an octet. The two never compare equal.
ZVT_OID(ExtendedKeyUsage_anyExtendedKeyUsage, "2.5.29.37.0");
ZVT_OID(ExtendedKeyUsage_serverAuth, "1.3.6.1.5.5.7.3.1");
ZVT_OID(ExtendedKeyUsage_clientAuth, "1.3.6.1.5.5.7.3.2");
ZVT_OID(ExtendedKeyUsage_codeSigning, "1.3.6.1.5.5.7.3.3");
ZVT_OID(ExtendedKeyUsage_emailProtection, "1.3.6.1.5.5.7.3.4");
ZVT_OID(ExtendedKeyUsage_timeStamping, "1.3.6.1.5.5.7.3.8");
ZVT_OID(ExtendedKeyUsage_ocspSigning, "1.3.6.1.5.5.7.3.9");
ZVT_OID(SSLStepUpApproval, "2.16.840.1.113730.4.1");

// Contents of our key stores besides keys and certificates
ZVT_OID(ZVT_DiffieHellmanParms, "2.25.246072618671044616557060985973334240389.1");
// The long number fills 128 bits, hence 19 octets of seven bits, the most that
// ZVTASNObjectID::decode_value accepts for one number. The three identifiers differ just in their
// last octet, which is() compares first.
ZVT_OID(ZVT_DSAParms, "2.25.246072618671044616557060985973334240389.2");
ZVT_OID(ZVT_EncryptedSymmetricKey, "2.25.246072618671044616557060985973334240389.3");

#undef ZVT_OID

}  // namespace ZVTASNOID
