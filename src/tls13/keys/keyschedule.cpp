/*
 * Runs the chain of TLS 1.3 secrets, where each stage extracts from the previous stage's derived
 * secret and one new input: the ticket's key, the (EC)DHE secret, then zero bytes. Traffic secrets
 * also depend on a hash of the transcript, so the transcript must have reached the right message
 * when a stage runs. The stage reached guards the order of calls and also decides which traffic
 * secret the keys are made from.
 */
#include "tls13/keys/keyschedule.h"

#include "cms/base/memory.h"
#include "cms/base/trace.h"
#include "codec/codes.h"
#include "codec/exceptions.h"

namespace {

// The default arguments are evaluated at the call, so the exception names the line of the failed
// demand and not this function.
void demand(bool holds, const char* text, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (!holds)
        throwError<ZVTSSLException>(Code::wrongState, text, 0, file, line);
}

}  // namespace

tls13CryptoKeySchedule::tls13CryptoKeySchedule(const tls13CipherSuite& suite, const tls13Transcript& transcript,
                                               const ZVTKRYAlgorithmFactory* factory)
    : d_suite(suite), d_transcript(transcript), d_factory(factory) {
    sharedSecret.setSensitiveData();
}

tls13CryptoHKDF tls13CryptoKeySchedule::extract(ZVTASNCBuffer salt, ZVTASNCBuffer input) const {
    // Declared outside the branch because the input may become a view of it, and it must live
    // until the extraction below.
    ZVTBuffer zeros;
    if (input.empty()) {  // a missing secret is replaced by zero bytes
        zeros.resize(d_suite.hashLength);
        input = zeros;
    }
    return tls13CryptoHKDF::extract(d_suite.hashKind, salt, input, d_factory);
}

void tls13CryptoKeySchedule::makeEarlySecrets(ZVTASNCBuffer preSharedKey) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::makeEarlySecrets");
    const tls13CryptoHKDF secret = extract({}, preSharedKey);
    // A binder proves knowledge of a ticket's key, so without one there is nothing to derive.
    if (!preSharedKey.empty())
        resumptionBinderKey = secret.deriveSecret("res binder");
    earlyDerivedSecret = secret.deriveSecret("derived");
    d_stage = Stage::early;
}

void tls13CryptoKeySchedule::makeHandshakeSecrets() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::makeHandshakeSecrets");
    // Without a ticket, the early stage still has to run, on zero bytes, since its derived secret
    // is the salt below.
    if (d_stage == Stage::none)
        makeEarlySecrets();
    demand(!sharedSecret.empty(), "no shared secret");
    const tls13CryptoHKDF secret = extract(earlyDerivedSecret, sharedSecret);
    // Both traffic secrets cover the same messages, so these are hashed once here, instead of once
    // for each deriveSecret call.
    const ZVTBuffer messages = tls13Digest(d_suite.hashKind, d_transcript.getHSTraffic(), d_factory);
    clientHandshakeTrafficSecret = secret.expandLabel("c hs traffic", messages);
    serverHandshakeTrafficSecret = secret.expandLabel("s hs traffic", messages);
    handshakeDerivedSecret = secret.deriveSecret("derived");
    // With the shared secret gone, a second call fails at the demand above unless a new one was
    // stored.
    discard(earlyDerivedSecret, resumptionBinderKey, sharedSecret);
    d_stage = Stage::handshake;
}

void tls13CryptoKeySchedule::makeMasterSecrets() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::makeMasterSecrets");
    demand(d_stage == Stage::handshake, "no handshake secrets");
    // No new secret enters at this stage; the empty input becomes zero bytes of hash length.
    const tls13CryptoHKDF secret = extract(handshakeDerivedSecret, {});
    const ZVTBuffer messages = tls13Digest(d_suite.hashKind, d_transcript.getAPTraffic(), d_factory);
    // Kept because the resumption secret needs it later, when the transcript also holds the
    // client's Finished.
    masterSecret = secret.getPseudorandomKey();
    clientApplicationTrafficSecret = secret.expandLabel("c ap traffic", messages);
    serverApplicationTrafficSecret = secret.expandLabel("s ap traffic", messages);
    discard(handshakeDerivedSecret);
    d_stage = Stage::application;
}

void tls13CryptoKeySchedule::makeMasterSecretsPhase2() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::makeMasterSecretsPhase2");
    demand(d_stage == Stage::application, "bad sequence of calls");
    // This has to precede the discard, which removes the secret it is derived from.
    resumptionMasterSecret = from(masterSecret).deriveSecret("res master", d_transcript.getPostHSClientFinished());
    discard(masterSecret);
    d_stage = Stage::complete;
}

void tls13CryptoKeySchedule::forgetHandshakeSecrets() {
    // The stage stays as it is. Once the application stage is reached, updateTrafficKeys no longer
    // reads these two secrets.
    discard(clientHandshakeTrafficSecret, serverHandshakeTrafficSecret);
    discard(readKey, readIV, writeKey, writeIV);  // the ciphers have copies
}

void tls13CryptoKeySchedule::updateTrafficSecret(bool server) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::updateTrafficSecret");
    demand(d_stage >= Stage::application, "no master secrets");
    ZVTBuffer& secret = server ? serverApplicationTrafficSecret : clientApplicationTrafficSecret;
    // The new secret replaces the old one, which cannot be computed back from it. The keys in use
    // do not change until updateTrafficKeys runs.
    secret = from(secret).expandLabel("traffic upd");
}

void tls13CryptoKeySchedule::updateTrafficKeys(bool write, bool server) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::updateTrafficKeys");
    demand(d_stage >= Stage::handshake, "no handshake secrets");
    // The stage alone selects between handshake and application secrets; the caller chooses just
    // the side. The complete stage still uses the application secrets.
    const tls13CryptoHKDF secret = from(d_stage >= Stage::application ? (server ? serverApplicationTrafficSecret : clientApplicationTrafficSecret)
                                                                      : (server ? serverHandshakeTrafficSecret : clientHandshakeTrafficSecret));
    (write ? writeKey : readKey) = secret.expandLabel("key", {}, d_suite.keyLength);
    (write ? writeIV : readIV) = secret.expandLabel("iv", {}, d_suite.ivLength);
}

ZVTBuffer tls13CryptoKeySchedule::makeTicketPSK(ZVTASNCBuffer nonce, ZVTASNCBuffer resumptionSecret) const {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoKeySchedule::makeTicketPSK");
    // The nonce makes the keys of several tickets differ although they share one resumption
    // secret. The secret is passed in, so this does not depend on the stage.
    return from(resumptionSecret).expandLabel("resumption", nonce);
}
