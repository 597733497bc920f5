/*
 * Makes and checks the signatures of handshake messages in three forms: TLS 1.2 pairs of hash and
 * signature algorithm, RSA over an MD5 and a SHA-1 hash, and RSA-PSS schemes. Own keys come from
 * the handle's localKeyRecord, keys of the peer from its peerPublicKey, and algorithms from the
 * factory that belongs to the handle. Signing throws if it fails. Checking instead traces a
 * ZVTException from the cryptographic step and reports a failed check, so the caller decides how
 * to refuse the peer.
 */
#include "handshake/signatures.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "handshake/versions.h"
#include "record/keys.h"
#include "state/connection.h"
#include "state/environment.h"

namespace {

// 36 is 16 bytes of MD5 followed by 20 bytes of SHA-1.
constexpr unsigned md5Length = 16, legacyLength = 36;

// RSA-PSS schemes by their second byte. A key signs in the same way, whether its certificate specifies RSA or RSA-PSS.
struct PssScheme {
    std::uint32_t code;
    std::string_view hash;
    int saltLength;
};
// The salt is as long as the hash. Codes 0x04 and 0x09 differ only in the key type that the
// certificate names, so both give SHA-256 with a salt of 32 bytes.
constexpr PssScheme pssSchemes[] = {
    {0x04, ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32}, {0x05, ZVTASNOID::VALUE_SHA384DigestAlgorithm, 48},
    {0x06, ZVTASNOID::VALUE_SHA512DigestAlgorithm, 64}, {0x09, ZVTASNOID::VALUE_SHA256DigestAlgorithm, 32},
    {0x0A, ZVTASNOID::VALUE_SHA384DigestAlgorithm, 48}, {0x0B, ZVTASNOID::VALUE_SHA512DigestAlgorithm, 64},
};

// Indexed by the hash code of TLS 1.2, from 0 for none to 6 for SHA-512. A larger code would read
// past the end.
constexpr unsigned digestLengths[] = {0, 16, 20, 28, 32, 48, 64};

// Keeps codes outside the TLS 1.2 ranges away from the factory, such as those of RSA-PSS schemes,
// whose first byte is 8. MD5 passes only together with RSA.
bool isPairOfTLSV12(SignaturePair pair) {
    const auto [hash, signature] = pair;
    return hash >= HashCode::MD5 && hash <= HashCode::SHA512 && signature >= SignatureCode::RSA && signature <= SignatureCode::ECDSA &&
           (hash != HashCode::MD5 || signature == SignatureCode::RSA);
}

// A faulty RSA signature can reveal the private key, so each one is verified before it is sent.
template <class Sign, class Check>
ZVTBuffer signAndCheck(Sign&& sign, Check&& check) {
    // A result that fails the check is dropped and made once more; a second failure throws, so no
    // unverified result gets out. An exception from sign or check ends the loop at once.
    for (int attempt = 0; attempt < 2; ++attempt) {
        ZVTBuffer signature = sign();
        if (check(signature))
            return signature;
    }
    throwError<ZVTSSLException>(Code::cryptoFailed, "signature generation failed");
}

// Feeds the parts in order into one algorithm object, so the result is the hash of their
// concatenation. A null algorithm means that the factory does not offer it.
ZVTBuffer digest(std::unique_ptr<ZVTKRYDigestAlgorithm> algorithm, std::initializer_list<ZVTASNCBuffer> parts) {
    if (!algorithm)
        throwError<ZVTSSLException>(Code::cryptoFailed, "digest not offered");
    for (const ZVTASNCBuffer part : parts)
        algorithm->update(part);
    return algorithm->finish();
}

// The reference points into the handle's record, so it must not outlive that record.
const ZVTKeyRecord& getOwnKey(const SSLHandle& shp) {
    if (shp.localKeyRecord == nullptr)
        throwError<ZVTSSLException>(Code::internal, "no own key");
    return *shp.localKeyRecord;
}

}  // namespace

bool isPssKey(const SSLHandle& shp) {
    return shp.localKeyRecord != nullptr &&
           shp.localKeyRecord->certificate.subjectPublicKeyInfo().algorithm.algorithm == ZVTASNOID::VALUE_RSASSAPSSSignature;
}

// The key size matters for ECDSA only. A 256-bit key may go with SHA-256 but not with SHA-384, and
// a 521-bit key may go with SHA-512.
bool fitsKey(SignaturePair pair, int keySizeInBits) {
    const auto [hash, signature] = pair;
    if (signature == SignatureCode::DSA)
        return hash != HashCode::MD5;
    if (signature != SignatureCode::ECDSA)
        return true;
    return hash <= HashCode::SHA256 || (hash == HashCode::SHA384 && keySizeInBits >= 384) || (hash == HashCode::SHA512 && keySizeInBits >= 512);
}

void traceHashLength(const char* operation, std::uint32_t hash) {
    traceMessage([&](std::ostream& out) { out << "TLSV12Protocol::" << operation << " hash_len: " << digestLengths[hash]; });
}

HandshakeSigner::HandshakeSigner(const SSLHandle& shp, SignaturePair& pair) {
    if (!isPairOfTLSV12(pair))
        return;
    const ZVTKeyRecord& own = getOwnKey(shp);
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    const auto signature = static_cast<int>(pair.second);
    // Raises the hash step by step until the factory has an algorithm: without MD5 and SHA-1, a
    // pair with hash 1 goes through 2 and 3, and to 4 if 3 is missing too. A pair that starts at
    // SHA-256 or above gets one try, so a missing SHA-384 is not replaced.
    for (;;) {
        d_signer = factory.make_SignatureAlgorithm(static_cast<int>(pair.first), signature, own.GetPrivateKey());
        if (d_signer || pair.first >= HashCode::SHA256)
            break;
        ++pair.first;
    }
    // Uses the hash that the loop ended with. For DSA and ECDSA d_verifier stays null, and sign
    // then accepts the first result.
    if (d_signer && pair.second == SignatureCode::RSA)
        d_verifier = factory.make_VerificationAlgorithm(static_cast<int>(pair.first), signature, own.GetPublicKey());
}

// Call only if isUsable() is true, since d_signer is dereferenced without a test.
ZVTBuffer HandshakeSigner::sign(ZVTASNCBuffer data) {
    return signAndCheck([&] { return d_signer->sign(data); },
                        [&](ZVTASNCBuffer signature) { return !d_verifier || d_verifier->verify(data, signature); });
}

ZVTBuffer hashForLegacySignature(const SSLHandle& shp, std::initializer_list<ZVTASNCBuffer> parts) {
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    // MD5 must come first, because checkLegacySignature compares the first 16 bytes as MD5.
    ZVTBuffer hashes = digest(factory.make_MD5_DigestAlgorithm(), parts);
    hashes.append(digest(factory.make_SHA1_DigestAlgorithm(), parts));
    return hashes;
}

ZVTBuffer signLegacyHashes(const SSLHandle& shp, ZVTASNCBuffer hashes) {
    const ZVTKeyRecord& own = getOwnKey(shp);
    const ZVTKRYAlgorithmFactory& factory = getAlgorithmFactory(shp);
    return signAndCheck([&] { return own.RSAPKCS1_EncryptWithPrivate(hashes); },
                        [&](ZVTASNCBuffer signature) {
                            // Recovers the signed value with the public key of the same record and
                            // compares it whole with the input.
                            return hashes == ZVTASNCBuffer(ZVTKRYUtility::decryptData_RSAPKCS(own.GetPublicKey(), signature, &factory));
                        });
}

LegacySignature checkLegacySignature(const SSLHandle& shp, ZVTASNCBuffer signature, ZVTASNCBuffer hashes) {
    ZVTBuffer recovered;
    try {
        // A missing key counts as a failed decryption, so the caller has one outcome for both.
        if (!shp.peerPublicKey)
            return LegacySignature::undecipherable;
        recovered = ZVTKRYUtility::decryptData_RSAPKCS(*shp.peerPublicKey, signature, &getAlgorithmFactory(shp));
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return LegacySignature::undecipherable;
    }
    const ZVTASNCBuffer found = recovered;
    // The length is tested before the first 16 bytes are cut out, so a short value never reaches
    // sub.
    if (found.getLength() != legacyLength)
        return LegacySignature::wrongLength;
    if (!(found.sub(0, md5Length) == hashes.sub(0, md5Length)))
        return LegacySignature::wrongMD5;
    // The MD5 half is already known to match, so for 36-byte hashes a difference here lies in the
    // SHA-1 half.
    return found == hashes ? LegacySignature::good : LegacySignature::wrongSHA1;
}

const char* getReason(LegacySignature outcome) {
    // Indexed by the enumerator, so the order must follow LegacySignature; good gives the empty
    // text.
    constexpr const char* reasons[] = {"", "Public key decrypt failed.", "Public key decrypt did not end up with proper length.",
                                       "memcmp failed for MD5.", "memcmp failed for SHA."};
    return reasons[static_cast<int>(outcome)];
}

// ---- The operations of the protocol objects ----

ZVTBuffer TLSV12Protocol::signData(ZVTASNCBuffer data, SignaturePair& algorithm) {
    // May raise algorithm.first. After the call the caller's pair names the hash that was really
    // used, which is the one the peer must be told.
    HandshakeSigner signer(*shp, algorithm);
    if (!signer.isUsable())
        throwError<ZVTSSLException>(Code::internal, "No matching alg signature generation");
    traceHashLength("signData", algorithm.first);
    return signer.sign(data);
}

bool TLSV12Protocol::verifySignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm) {
    // The peer may use only a pair that this side accepts, so any other is refused before the key
    // is touched.
    const SignaturePairs accepted = getAcceptedSignaturePairs(*shp->connection->environment);
    if (std::ranges::find(accepted, SignaturePair(hash, algorithm)) == accepted.end()) {
        traceMessage("No matching alg for certificate verify", ZVTTraceMask::failure);
        return false;
    }
    bool good = false;
    try {
        if (shp->peerPublicKey) {
            const auto verifier =
                getAlgorithmFactory(*shp).make_VerificationAlgorithm(static_cast<int>(hash), static_cast<int>(algorithm), *shp->peerPublicKey);
            // A missing key, a missing algorithm, a wrong signature and an exception all leave
            // good at false.
            good = verifier && verifier->verify(data, signature);
        }
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
    if (good)
        traceHashLength("verifySignedData", hash);
    else
        traceMessage(algorithm == SignatureCode::ECDSA ? " msg hash did not match" : "hash did not match", ZVTTraceMask::failure);
    return good;
}

bool TLSV12Protocol::verifyRSAPSSSignedData(ZVTASNCBuffer data, ZVTASNCBuffer signature, std::uint32_t hash, std::uint32_t algorithm) {
    // The algorithm is the second byte of the scheme: 0x05 selects SHA-384 with a salt of 48
    // bytes. An unknown byte yields the end of the table and is refused before scheme is
    // dereferenced.
    const auto* scheme = std::ranges::find(pssSchemes, algorithm, &PssScheme::code);
    if (hash != HashCode::ofScheme || scheme == std::end(pssSchemes) || !shp->peerPublicKey)
        return false;
    try {
        const ZVTASNRSASSAPssParms parameters(scheme->hash, scheme->saltLength);
        return ZVTKRYUtility::verifyData_RSASSAPSS(*shp->peerPublicKey, parameters, data, signature, &getAlgorithmFactory(*shp));
    } catch (const ZVTException& exception) {
        exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return false;
    }
}
