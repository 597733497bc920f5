#pragma once

#include "cms/asn1/certificate.h"
#include "cms/crypto/factory.h"

// Operations that take a single call. The factory is the last argument and may be omitted.
namespace ZVTKRYUtility {
using Factory = const ZVTKRYAlgorithmFactory*;
using View = ZVTASNCBuffer;

Factory getDefaultAlgorithmFactory();
inline const ZVTKRYAlgorithmFactory& orDefault(Factory f) {
    return f != nullptr ? *f : *getDefaultAlgorithmFactory();
}
bool selftestKRY(const ZVTKRYAlgorithmFactory& factory);                  // known answers; may throw
ZVTBuffer generateRandomData(unsigned count, Factory f = nullptr);        // exactly count bytes; throws randomFailed otherwise
ZVTBuffer generatePublicRandomData(unsigned count, Factory f = nullptr);  // faster, and not marked as sensitive: never use it for keys
ZVTBuffer getPasswordAsBuffer(View text);                                 // a copy that is marked as sensitive
ZVTBuffer encodeData_BASE64(View data, Factory f = nullptr);              // one line, '=' padding, no NUL; empty if there is no data
ZVTBuffer decodeData_BASE64(View text, Factory f = nullptr);              // ignores white space; throws cryptoFailed if the rest is not Base64

// Digests and HMACs. A digest is empty if no provider offers the hash.
ZVTBuffer digestData_MD5(View data, Factory f = nullptr);
ZVTBuffer digestData_SHA1(View data, Factory f = nullptr);
ZVTBuffer digestData_SHA256(View data, Factory f = nullptr);
ZVTBuffer digestData_SHA384(View data, Factory f = nullptr);
ZVTBuffer hmacData_SHA1(View key, View data, Factory f = nullptr);
ZVTBuffer hmacData_SHA256(View key, View data, Factory f = nullptr);
ZVTBuffer hmacData_SHA384(View key, View data, Factory f = nullptr);
ZVTBuffer HKDF_Extract_HMACSHA256(View salt, View ikm, Factory f = nullptr);
ZVTBuffer HKDF_Extract_HMACSHA384(View salt, View ikm, Factory f = nullptr);
ZVTBuffer HKDF_Expand_HMACSHA256(View prk, View info, unsigned length, Factory f = nullptr);
ZVTBuffer HKDF_Expand_HMACSHA384(View prk, View info, unsigned length, Factory f = nullptr);

// Whole messages with a symmetric key: CBC with PKCS#7 padding, GCM with a 16-byte tag after the ciphertext. Throws badPadding if the data cannot be
// opened.
ZVTBuffer encryptData_AESCBC(const ZVTKRYKey& key, View iv, View data, Factory f = nullptr);
ZVTBuffer decryptData_AESCBC(const ZVTKRYKey& key, View iv, View data, Factory f = nullptr);
ZVTBuffer encryptData_AESGCM(const ZVTKRYKey& key, View iv, View aad, View data, Factory f = nullptr);
ZVTBuffer decryptData_AESGCM(const ZVTKRYKey& key, View iv, View aad, View data, Factory f = nullptr);

// RSA with the padding of PKCS#1 v1.5, whose type depends on the key. Encryption with a public key uses type 2. With a private key, it uses type 1
// without a DigestInfo: this is how TLS 1.0 and 1.1 sign MD5 || SHA-1. Decryption removes type 2 with a private key, type 1 with a public one.
ZVTBuffer encryptData_RSAPKCS(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer decryptData_RSAPKCS(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer decryptData_RSA(const ZVTKRYKey& key, View data, Factory f = nullptr);  // raw: the whole block, with leading zeros
bool offersDecryptData_RSA(const ZVTKRYKey& key);                                 // false for keys on some tokens

ZVTBuffer signData_MD5WithRSA(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer signData_ECDSAWithSHA256(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer signData_ECDSAWithSHA384(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer signData_ECDSAWithSHA512(const ZVTKRYKey& key, View data, Factory f = nullptr);
ZVTBuffer signData_RSASSAPSS(const ZVTKRYKey& key, const ZVTASNRSASSAPssParms& parms, View data, Factory f = nullptr);
ZVTBuffer signData_SHA256WithDilithium(const ZVTKRYKey& key, View data, Factory f = nullptr);  // ML-DSA over the SHA-256 of the data
[[nodiscard]] bool verifyData_MD5WithRSA(const ZVTKRYKey& key, View data, View signature, Factory f = nullptr);
[[nodiscard]] bool verifyData_ECDSAWithSHA256(const ZVTKRYKey& key, View data, View signature, Factory f = nullptr);
[[nodiscard]] bool verifyData_ECDSAWithSHA384(const ZVTKRYKey& key, View data, View signature, Factory f = nullptr);
[[nodiscard]] bool verifyData_ECDSAWithSHA512(const ZVTKRYKey& key, View data, View signature, Factory f = nullptr);
[[nodiscard]] bool verifyData_RSASSAPSS(const ZVTKRYKey& key, const ZVTASNRSASSAPssParms& parms, View data, View signature, Factory f = nullptr);
[[nodiscard]] bool verifyData_SHA256WithDilithium(const ZVTKRYKey& key, View data, View signature, Factory f = nullptr);

ZVTKRYKeyPair generateKeyPair_RSA(int bits, Factory f = nullptr);  // 512 to 16384 bits; exponent 65537
ZVTKRYKeyPair generateKeyPair_DH(int bits, Factory f = nullptr);   // group and key; slow for sizes without an RFC 7919 group
ZVTKRYKeyPair generateKeyPair_ECDHE(const ZVTASNECParameters& curve, Factory f = nullptr);
// The secret keeps its full length for curves, and loses its leading zeros for DH. A bad value of the peer always throws badPeerKey.
ZVTKRYKey generatePublicKeySharedSecret(const ZVTKRYKey& ownPrivate, const ZVTKRYKey& peer, Factory f = nullptr);
ZVTKRYKey generatePublicKeySharedSecret(const ZVTKRYKey& ownPrivate, View peerValue, Factory f = nullptr);  // in the group of our own key

ZVTASNSubjectPublicKeyInfo convertPublicKey(const ZVTKRYKey& key);
ZVTASNPrivateKeyInfo convertPrivateKey(const ZVTKRYKey& key);
int getZVTASNIntegerBits(const ZVTASNInteger& number);                            // the exact number, without leading zeros
[[nodiscard]] bool canSign(const ZVTKRYKey& privateKey, Factory f = nullptr);     // by a test signature; always true for keys on a token
[[nodiscard]] bool checkKeyPair(const ZVTKRYKeyPair& pair, Factory f = nullptr);  // throws if it cannot tell
[[nodiscard]] bool isSelfSigned(const ZVTASNx509Certificate& certificate, Factory f = nullptr);  // names and signature
[[nodiscard]] bool isSignedBy(const ZVTASNx509Certificate& subject, const ZVTASNx509Certificate& issuer, Factory f = nullptr);
}  // namespace ZVTKRYUtility
