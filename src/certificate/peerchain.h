#pragma once

#include "certificate/list.h"
#include "cms/crypto/key.h"
#include "cms/trust/allowance.h"
#include "state/forward.h"

// Judges a peer's certificates. 0 means accepted; every other value means refused, even a positive one.

// How the engines differ in their handling of a Certificate message.
enum class PeerChainRules {
    SSLV2,        // the handshake cannot be continued after an event, so none interrupts the check
    beforeTLS13,  // a promised OCSP answer postpones the check to the CertificateStatus or the Finished
    TLS13,
    afterHandshake,  // of TLS 1.3; the exchange could not be continued after an event
};

// Discards the results of staples and validations for the previous chain, and the oldest lines of a long log. Call this for each full handshake, and
// for each chain that arrives.
void beginPeerChain(SecureSocHandle& connection);

// Records for the application why a chain was refused, if the validator has not done so: the status, from ZVTError::Chain, an entry in the log, and
// the certificate that caused it, if any.
void noteChainRefusal(SecureSocHandle& connection, int status, const ZVTASNx509Certificate& certificate = {});

// Decodes the certificates of a chain, up to the number that a handshake accepts. Throws if it is no list of certificates, and records the refusal if
// chains are judged.
SSLCertificateList readPeerChain(const SSLHandle& engine, ZVTASNCBuffer bytes);

// The certificates after the peer's own.
ZVTASNCertificateContainer getHelpers(const SSLCertificateList& chain);
// The path from the peer's certificate to a trust anchor, as the validation finds it. Empty if there is none; the validation reports the reason.
ZVTASNCertificateContainer findPeerPath(const SSLHandle& engine, const SSLCertificateList& chain);
// The chain, followed by the certificates of its path that come from the own store, without the anchor. So a peer gains nothing by omitting a weak
// certificate.
SSLCertificateList completePeerChain(const SSLHandle& engine, const SSLCertificateList& chain);
// The constraints on the hosts that the peer may represent. Empty also if the library does not judge the chain.
ZVTBuffer findHostConstraints(const SSLHandle& engine, const SSLCertificateList& chain);

// Tests that all versions use. They record their refusal.
[[nodiscard]] bool hasNamedCurves(SecureSocHandle& connection, const SSLCertificateList& chain);
[[nodiscard]] bool hasLongRSAKeys(SecureSocHandle& connection, const SSLCertificateList& chain);

// Null if each certificate has signed the one before it, and the last one is self-signed or leads directly to a trust point.
const ZVTASNx509Certificate* findBrokenLink(const SecureSocHandle& connection, const SSLCertificateList& chain);

// Determines whether all peers pass unchecked. Call this when the connection settles its role, which the setters cannot know. Returns
// Code::conflictingValidation if they would pass although the application wants to judge them after the library: it would never be asked.
[[nodiscard]] int settlePassThrough(SSLHandle& engine);

// Decides how the chain is judged (by the application, by the validator, by an earlier result, on another thread) and returns the verdict. May throw
// the events want-validate and want-handshake. Then the message stays in the input, and the next call continues from here.
[[nodiscard]] int validatePeerChain(SSLHandle& engine, const SSLCertificateList& chain, PeerChainRules rules);

// Runs the check that validatePeerChain has postponed, after the CertificateStatus or, without one, at the Finished. If the environment truncates
// chains, only the peer's own certificate is judged.
[[nodiscard]] int validateKeptPeerChain(SSLHandle& engine);

// Checks a chain on this thread: first the validator, then the application's callback if it has the last word. Accepts an empty chain: the caller
// must refuse an empty Certificate message from a server first.
[[nodiscard]] int cms_validateCertChain(SSLHandle& engine, const ZVTASNCBuffer& chain);
[[nodiscard]] int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain);  // for a decoded chain
// For a decoded chain, with the caller's allowance: a LockedAllowance if this thread holds the connection's lock, otherwise a ConnectionAllowance.
[[nodiscard]] int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance);

[[nodiscard]] int cms_getCertPublicKey(const ZVTASNCBuffer& certificate, ZVTKRYKey& key);

// Shows the application a chain, with the library's own verdict or ZVT_VALIDATION_BY_APPLICATION. Returns 0, or Code::noCertificate if it refuses.
[[nodiscard]] int askApplicationAboutChain(const SSLHandle& engine, ZVTASNCBuffer chain, int status, const ZVTBuffer& hostConstraints = {});
