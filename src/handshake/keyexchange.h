#pragma once

#include <cstdint>

#include "cms/crypto/algorithms.h"
#include "cms/crypto/key.h"
#include "state/handle.h"

class SSLV3Protocol;

// Common to the key exchanges of TLS 1.2. RSA key transport, which shares only the last steps, is in rsakeytransport.cpp.

enum class Agreement { none, finiteField, curve };

// The parts of both key exchange messages, in this order: PSK identity (or hint), ephemeral key, signature (server only).
struct KeyExchangeKind {
    std::uint32_t kea;
    bool preSharedKey;
    Agreement agreement;
    std::uint32_t signature;  // SignatureCode, 0 for none
};
const KeyExchangeKind* findKeyExchangeKind(std::uint32_t kea);  // null for RSA key transport and for unknown numbers
inline bool isRsaKeyTransport(const SSLHandle& shp) {
    return shp.pendingCipherSpec.Kea == CipherSpec::RSA || shp.pendingCipherSpec.Kea == CipherSpec::RSA_PSK;
}

// ---- Ephemeral keys, the same for curves and finite fields ----

// The generator is null if the provider lacks the group, which ends the handshake.
ZVTKRYKeyPair generateEphemeralKey(SSLV3Protocol& protocol, std::unique_ptr<ZVTKRYPublicKeyGenAlgorithm> generator);

struct AgreedKey {
    ZVTBuffer publicValue;  // for the peer
    ZVTBuffer secret;       // marked sensitive
};
// Client: generates a key in the group of the server's key, and computes the shared secret. Refuses a bad key with an alert and ZVTError::badPeerKey.
AgreedKey answerServerKey(SSLV3Protocol& protocol, const ZVTKRYKey& serverKey);
// Server: combines its ephemeral key with the client's value. Refuses a bad value with an alert and ZVTError::badPeerKey.
ZVTBuffer agreeWithClient(SSLV3Protocol& protocol, const ZVTKRYKey& ownPrivate, ZVTASNCBuffer clientValue);

// ---- Pre-shared keys ----

// `secret` is the result of the key agreement; without one, it is replaced by as many zeros as the key has bytes. Throws if there is no key.
ZVTBuffer makePreSharedKeyPremaster(const SSLHandle& shp, Agreement agreement, ZVTASNCBuffer secret);
ZVTASNCBuffer getIdentity(const SSLHandle& shp);                     // the key's label, which is both hint and identity
void compareIdentity(const SSLHandle& shp, ZVTASNCBuffer received);  // only traces a difference: the Finished messages will reveal it

// ---- Steps that every key exchange ends with ----

// Throws if there is no new master secret, because nothing may be sent under an old one. The transcript must already contain the ClientKeyExchange.
void deriveMasterSecret(SSLV3Protocol& protocol, ZVTASNCBuffer premaster);

// Server: goes on with SendChangeCipherSpec, unless the client still has to prove that it owns its certificate.
int continueAfterClientKey(SSLV3Protocol& protocol);
int enterChangeCipherSpec(SSLV3Protocol& protocol);
