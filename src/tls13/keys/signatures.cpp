// The signatures of CertificateVerify messages.

#include <algorithm>
#include <iterator>

#include "cms/asn1/oid.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/numbers.h"
#include "state/connection.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocolprocessor.h"

namespace {

namespace Utility = ZVTKRYUtility;

// ECDSA rows contain the two operations, RSA-PSS rows the hash and the salt length.
struct SigningScheme {
    std::uint16_t code;
    // Null in the RSA-PSS rows, and that is how sign and verifySignature recognize them. A row
    // must have both operations or neither.
    ZVTBuffer (*sign)(const ZVTKRYKey&, ZVTASNCBuffer, Utility::Factory);
    bool (*verify)(const ZVTKRYKey&, ZVTASNCBuffer, ZVTASNCBuffer, Utility::Factory);
    // This is an object identifier, unlike the short names in the table of schemes.cpp.
    std::string_view pssHash;
    int saltLength;
};
// Has just the schemes that a CertificateVerify can use. The codes for PKCS #1 and SHA-1 have no
// row, so signing and verifying with them ends in Code::cryptoFailed.
constexpr SigningScheme signingSchemes[] = {
    {SignatureScheme::ecdsaP256Sha256, Utility::signData_ECDSAWithSHA256, Utility::verifyData_ECDSAWithSHA256, {}, 0},
    {SignatureScheme::ecdsaP384Sha384, Utility::signData_ECDSAWithSHA384, Utility::verifyData_ECDSAWithSHA384, {}, 0},
    {SignatureScheme::ecdsaP521Sha512, Utility::signData_ECDSAWithSHA512, Utility::verifyData_ECDSAWithSHA512, {}, 0},
    {SignatureScheme::rsaPssRsaeSha256, nullptr, nullptr, ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32},
    {SignatureScheme::rsaPssRsaeSha384, nullptr, nullptr, ZVTASNOID::VALUE_SHA384DigestAlgorithm, 48},
    {SignatureScheme::rsaPssRsaeSha512, nullptr, nullptr, ZVTASNOID::VALUE_SHA512DigestAlgorithm, 64},
    {SignatureScheme::rsaPssPssSha256, nullptr, nullptr, ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32},
    {SignatureScheme::rsaPssPssSha384, nullptr, nullptr, ZVTASNOID::VALUE_SHA384DigestAlgorithm, 48},
    {SignatureScheme::rsaPssPssSha512, nullptr, nullptr, ZVTASNOID::VALUE_SHA512DigestAlgorithm, 64},
};

const SigningScheme* findSigningScheme(std::uint32_t code) {
    const SigningScheme* found = std::ranges::find(signingSchemes, code, &SigningScheme::code);
    return found != std::end(signingSchemes) ? found : nullptr;
}

// ECDSA signatures are returned as they are made, and RSA-PSS signatures go through the check
// below.
ZVTBuffer sign(const SigningScheme& scheme, ZVTKeyRecord& own, ZVTASNCBuffer data, Utility::Factory factory) {
    const ZVTKRYKey key = own.GetPrivateKey();
    if (scheme.sign != nullptr)
        return scheme.sign(key, data, factory);
    // A faulty RSA signature can reveal the key, so each one is verified before it is sent.
    const ZVTASNRSASSAPssParms parameters(scheme.pssHash, scheme.saltLength);
    const ZVTKRYKey publicKey = own.GetPublicKey();
    // The salt is random, so the second attempt makes a new signature. If the public key of the
    // record does not belong to its private key, both attempts fail and the call throws.
    for (int attempt = 0; attempt < 2; ++attempt) {
        ZVTBuffer signature = Utility::signData_RSASSAPSS(key, parameters, data, factory);
        if (Utility::verifyData_RSASSAPSS(publicKey, parameters, data, signature, factory))
            return signature;
    }
    throwError<ZVTSSLException>(Code::cryptoFailed, "signature generation failed");
}

}  // namespace

// Signs with the key of the local key record. The code has to be in the table even for an ML-DSA
// key, although the signature does not depend on it in that case.
ZVTBuffer tls13CryptoProcessor::signData(ZVTASNCBuffer data, std::uint32_t code) {
    traceMessage([&](std::ostream& out) { out << "tls13CryptoProcessor::signData signatureScheme: " << code; });
    const SigningScheme* const scheme = findSigningScheme(code);
    if (scheme == nullptr)
        throwError<ZVTSSLException>(Code::cryptoFailed, "signature generation failed");
    ZVTKeyRecord& own = *d_engine->localKeyRecord;
    SecureSocSettings& settings = d_engine->connection->settings;
    // An ML-DSA key takes its own path only if the post-quantum mode was negotiated. In all other
    // cases the scheme decides about the operation.
    if (!settings.pqcDemoNegotiated || own.privateKey.getAlgorithm() != ZVTKRYKey::Dilithium)
        return sign(*scheme, own, data, algorithmFactory);
    ZVTBuffer signature = Utility::signData_SHA256WithDilithium(own.GetPrivateKey(), data, algorithmFactory);
    // Set after the signing, so that an exception leaves the flag as it was.
    settings.pqcDemoPqcCertNegotiated = true;
    return signature;
}

// There are two kinds of failure. A missing key or an unknown scheme throws, because these checks
// are outside the try block, while a signature that does not match gives false, which the caller
// must test.
bool tls13CryptoProcessor::verifySignature(std::uint32_t code, ZVTASNCBuffer signature, ZVTASNCBuffer data) {
    if (!d_engine->peerPublicKey)
        throwError<ZVTSSLException>(Code::internal, "verifyData signature public key not set");
    traceMessage([&](std::ostream& out) { out << "tls13CryptoProcessor::verifySignature signatureScheme: " << code; });
    const ZVTKRYKey& key = *d_engine->peerPublicKey;
    SecureSocSettings& settings = d_engine->connection->settings;
    const SigningScheme* const scheme = findSigningScheme(code);
    if (scheme == nullptr)
        throwError<ZVTSSLException>(Code::cryptoFailed, "verify signature generation failed");
    try {
        if (settings.pqcDemoNegotiated && key.getAlgorithm() == ZVTKRYKey::Dilithium) {
            const bool isGood = Utility::verifyData_SHA256WithDilithium(key, data, signature, algorithmFactory);
            // Adds to the flag instead of assigning it: signData may already have set it for this
            // side's certificate, and a failed check of the peer's must not clear it.
            settings.pqcDemoPqcCertNegotiated |= isGood;
            return isGood;
        }
        if (scheme->verify != nullptr)
            return scheme->verify(key, data, signature, algorithmFactory);
        // The hash and salt length come from the negotiated scheme and not from the peer's key, so
        // a signature made with other parameters does not pass.
        return Utility::verifyData_RSASSAPSS(key, ZVTASNRSASSAPssParms(scheme->pssHash, scheme->saltLength), data, signature, algorithmFactory);
    } catch (const ZVTException& failure) {  // the peer's key is of another kind than its signature, so the signature is invalid
        // The reason is lost to the caller, who gets the same false as for a wrong signature, so
        // it goes to the trace.
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return false;
    }
}
