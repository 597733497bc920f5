#pragma once

#include <cstdint>

#include "cms/crypto/algorithms.h"
#include "cms/crypto/key.h"
#include "state/handle.h"

class SSLV3Protocol;

// What the key exchanges of TLS 1.2 have in common. RSA key transport, which shares nothing with them, stands in rsakeytransport.cpp.

enum class Agreement { none, finiteField, curve };

// The parts of both key exchange messages, in this order: PSK identity (or hint), ephemeral key, signature (of the server alone).
struct KeyExchangeKind {
    std::uint32_t kea;
    bool preSharedKey;
    Agreement agreement;
    std::uint32_t signature;  // SignatureCode, 0 for none
};
const KeyExchangeKind* findKeyExchangeKind(std::uint32_t kea);  // null for RSA and what does not exist
inline bool isRsaKeyTransport(const SSLHandle& shp) {
    return shp.pendingCipherSpec.Kea == CipherSpec::RSA || shp.pendingCipherSpec.Kea == CipherSpec::RSA_PSK;
}

// ---- Ephemeral keys, alike for curves and finite fields ----

// The generator is null where the provider lacks the group; that ends the handshake.
ZVTKRYKeyPair generateEphemeralKey(SSLV3Protocol& protocol, std::unique_ptr<ZVTKRYPublicKeyGenAlgorithm> generator);

struct AgreedKey {
    ZVTBuffer publicValue;  // for the peer
    ZVTBuffer secret;       // marked sensitive
};
// Client: a fresh key in the group of the server's key, and what both have in common.
AgreedKey answerServerKey(SSLV3Protocol& protocol, const ZVTKRYKey& serverKey);
// Server: its ephemeral key with the client's value. A bad value gets an alert and throws ZVTError::badPeerKey, here and above.
ZVTBuffer agreeWithClient(SSLV3Protocol& protocol, const ZVTKRYKey& ownPrivate, ZVTASNCBuffer clientValue);

// ---- Pre-shared keys ----

// `secret` is that of the agreement; without one, as many zeros as the key has bytes take its place. Throws when there is no key.
ZVTBuffer makePreSharedKeyPremaster(const SSLHandle& shp, Agreement agreement, ZVTASNCBuffer secret);
ZVTASNCBuffer getIdentity(const SSLHandle& shp);                     // the key's label: hint and identity alike
void compareIdentity(const SSLHandle& shp, ZVTASNCBuffer received);  // a difference is traced: the Finished messages will tell

// ---- Steps that every key exchange ends with ----

// Throws when there is no new master secret: nothing may be sent under an old one. The ClientKeyExchange stands in the transcript by now.
void deriveMasterSecret(SSLV3Protocol& protocol, ZVTASNCBuffer premaster);

// Server: the ChangeCipherSpec step, unless the client still has to prove that it owns its certificate.
int continueAfterClientKey(SSLV3Protocol& protocol);
int enterChangeCipherSpec(SSLV3Protocol& protocol);
