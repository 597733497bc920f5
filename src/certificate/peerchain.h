#pragma once

#include "certificate/list.h"
#include "cms/crypto/key.h"
#include "state/forward.h"

// Judging a peer's certificates. 0 accepts; every other value refuses, positive ones too.

// What differs between the engines when a Certificate message has come.
enum class PeerChainRules {
    beforeTLS13,  // a promised OCSP answer puts the check off, to the CertificateStatus or to the Finished
    TLS13,
};

// Decides how the chain is judged (by the application, by the validator, by an earlier result, on another thread) and answers the verdict. It
// may throw the events want-validate and want-handshake: the message stays unread then, and the next call goes on from here.
[[nodiscard]] int validatePeerChain(SSLHandle& handle, const SSLCertificateList& chain, PeerChainRules rules);

// Client, when the server promised an OCSP answer and gave none: judges the chain in peerCertificateChain. -10016 when the certificate insists
// on the answer; the alert for it is handshake_failure.
[[nodiscard]] int checkChainWithoutStaple(SSLHandle& handle);
// The check that validatePeerChain has put off, truncated where the environment says so. A CertificateStatus that was good ends in it too.
[[nodiscard]] int validateKeptPeerChain(SSLHandle& handle);

// The check itself, on this thread: the validator, then the application's callback where it is to have the last word. An empty chain is
// accepted: whoever receives a Certificate message refuses an empty one from a server first.
[[nodiscard]] int cms_validateCertChain(SSLHandle& handle, const ZVTASNCBuffer& chain);
[[nodiscard]] int judgePeerChain(SSLHandle& handle, const SSLCertificateList& chain);  // the same for a chain that has been read already

[[nodiscard]] int cms_validateCert(SSLHandle& handle, const ZVTASNCBuffer& certificate);  // one certificate without company, as SSLv2 has it
[[nodiscard]] int cms_getCertPublicKey(const ZVTASNCBuffer& certificate, ZVTKRYKey& key);

// Shows the application a chain, with the library's own verdict or ZVT_VALIDATION_BY_APPLICATION. 0, or -2 when it refuses.
[[nodiscard]] int askApplicationAboutChain(const SSLHandle& handle, ZVTASNCBuffer chain, int status);
