#pragma once

#include "tls13/keys/hkdf.h"
#include "tls13/keys/transcript.h"

// The secrets of a TLS 1.3 connection, from the early secret to the traffic keys. Each stage fills its fields, and clears those that only it needed:
// together with the transcript, they would reveal every key derived from them.
//
// The stages run in this order: makeEarlySecrets (only with a ticket; otherwise the next one includes it), makeHandshakeSecrets, makeMasterSecrets,
// makeMasterSecretsPhase2. A call out of order, or without the shared secret, throws Code::wrongState, and leaves the fields of its stage unchanged.
class tls13CryptoKeySchedule {
public:
    enum class Stage { none, early, handshake, application, complete };  // the last one that has run

    // All three must outlive the schedule.
    tls13CryptoKeySchedule(const tls13CipherSuite& suite, const tls13Transcript& transcript, const ZVTKRYAlgorithmFactory* factory);

    // Early stage. The binder key exists only with a pre-shared key.
    ZVTBuffer earlyDerivedSecret, resumptionBinderKey;
    // Handshake stage
    ZVTBuffer handshakeDerivedSecret, clientHandshakeTrafficSecret, serverHandshakeTrafficSecret;
    // Master stage
    ZVTBuffer masterSecret, clientApplicationTrafficSecret, serverApplicationTrafficSecret, resumptionMasterSecret;
    // Current keys
    ZVTBuffer readKey, readIV, writeKey, writeIV;

    ZVTBuffer sharedSecret;  // of the (EC)DHE exchange

    Stage getStage() const { return d_stage; }
    void makeEarlySecrets(ZVTASNCBuffer preSharedKey = {});
    void makeHandshakeSecrets();
    void makeMasterSecrets();
    void makeMasterSecretsPhase2();  // derives the resumption secret; call it when the client's Finished is in the transcript; throws if called twice
    void forgetHandshakeSecrets();   // call it after both Finished; key updates, tickets and later authentication need the other secrets
    void updateTrafficSecret(bool server);
    void updateTrafficKeys(bool write, bool server);  // from the latest secret of that side
    ZVTBuffer makeTicketPSK(ZVTASNCBuffer nonce, ZVTASNCBuffer resumptionSecret) const;

private:
    const tls13CipherSuite& d_suite;
    const tls13Transcript& d_transcript;
    const ZVTKRYAlgorithmFactory* d_factory;
    Stage d_stage = Stage::none;

    tls13CryptoHKDF from(ZVTASNCBuffer secret) const { return {d_suite.hashKind, ZVTBuffer(secret), d_factory}; }
    tls13CryptoHKDF extract(ZVTASNCBuffer salt, ZVTASNCBuffer input) const;
};
