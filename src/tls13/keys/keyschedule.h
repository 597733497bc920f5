#pragma once

#include "tls13/keys/hkdf.h"
#include "tls13/keys/transcript.h"

// The secrets of a TLS 1.3 connection, from the early secret to the traffic keys. Each stage fills its fields, and empties those that only it needed:
// with the transcript, they would give back every key made from them.
//
// Stages run in this order: makeEarlySecrets (only with a ticket; otherwise the next one does it), makeHandshakeSecrets, makeMasterSecrets,
// makeMasterSecretsPhase2. All failures are Code::wrongState and leave the fields of the stage as they were.
class tls13CryptoKeySchedule {
public:
    enum class Stage { none, early, handshake, application, complete };  // the one that has run last

    // All three outlive the schedule.
    tls13CryptoKeySchedule(const tls13CipherSuite& suite, const tls13Transcript& transcript, const ZVTKRYAlgorithmFactory* factory);

    // Early stage. The binder key exists with a pre-shared key alone.
    ZVTBuffer earlyDerivedSecret, resumptionBinderKey;
    // Handshake stage
    ZVTBuffer handshakeDerivedSecret, clientHandshakeTrafficSecret, serverHandshakeTrafficSecret;
    // Master stage
    ZVTBuffer masterSecret, clientApplicationTrafficSecret, serverApplicationTrafficSecret, resumptionMasterSecret;
    // Keys in force
    ZVTBuffer readKey, readIV, writeKey, writeIV;

    ZVTBuffer sharedSecret;  // of the (EC)DHE exchange

    Stage getStage() const { return d_stage; }
    void makeEarlySecrets(ZVTASNCBuffer preSharedKey = {});
    void makeHandshakeSecrets();
    void makeMasterSecrets();
    void makeMasterSecretsPhase2();  // the resumption secret, once the client's Finished is in the transcript; throws when run twice
    void forgetHandshakeSecrets();   // once both Finished are through; key updates, tickets and later authentication need the others
    void updateTrafficSecret(bool server);
    void updateTrafficKeys(bool write, bool server);  // from the newest secret of that side
    ZVTBuffer makeTicketPSK(ZVTASNCBuffer nonce, ZVTASNCBuffer resumptionSecret) const;

private:
    const tls13CipherSuite& d_suite;
    const tls13Transcript& d_transcript;
    const ZVTKRYAlgorithmFactory* d_factory;
    Stage d_stage = Stage::none;

    tls13CryptoHKDF from(ZVTASNCBuffer secret) const { return {d_suite.hashKind, ZVTBuffer(secret), d_factory}; }
    tls13CryptoHKDF extract(ZVTASNCBuffer salt, ZVTASNCBuffer input) const;
};
