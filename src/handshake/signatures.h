#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>

#include "cms/asn1/structures.h"
#include "cms/crypto/algorithms.h"
#include "codec/numbers.h"
#include "extension/signaturepairs.h"
#include "state/forward.h"
#include "state/localkeyinfo.h"

// Signatures of handshake messages: the (hash, signature) pairs of TLS 1.2, and the 36 bytes of MD5 and SHA-1 that older versions sign.

// Whether a key of this size may be used with the pair: small curves allow no long hashes, DSA allows no MD5.
bool fitsKey(SignaturePair pair, int keySizeInBits);

// Whether the own key is restricted to RSA-PSS. If so, it can sign only in TLS 1.3.
bool isPssKey(const SSLHandle& shp);

void traceHashLength(const char* operation, std::uint32_t hash);

// The own key, set up for signing with one pair.
class HandshakeSigner {
public:
    // Raises the hash of `pair`, at most to SHA-256, if the provider lacks a weaker one. Not usable if there is no algorithm for the pair.
    HandshakeSigner(const SSLHandle& shp, SignaturePair& pair);
    bool isUsable() const { return d_signer != nullptr; }
    ZVTBuffer sign(ZVTASNCBuffer data);  // throws Code::cryptoFailed if it cannot make a valid signature

private:
    std::unique_ptr<ZVTKRYSignatureAlgorithm> d_signer;
    std::unique_ptr<ZVTKRYVerificationAlgorithm> d_verifier;  // RSA only
};

// ---- Before TLS 1.2: RSA over MD5 and SHA-1, without a DigestInfo ----

ZVTBuffer hashForLegacySignature(const SSLHandle& shp, std::initializer_list<ZVTASNCBuffer> parts);
ZVTBuffer signLegacyHashes(const SSLHandle& shp, ZVTASNCBuffer hashes);  // throws Code::cryptoFailed, as HandshakeSigner::sign does

enum class LegacySignature { good, undecipherable, wrongLength, wrongMD5, wrongSHA1 };
LegacySignature checkLegacySignature(const SSLHandle& shp, ZVTASNCBuffer signature, ZVTASNCBuffer hashes);  // uses the key of the peer's certificate
const char* getReason(LegacySignature outcome);                                                             // for the trace
