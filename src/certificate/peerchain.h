#pragma once

#include "certificate/list.h"
#include "cms/crypto/key.h"
#include "cms/trust/allowance.h"
#include "state/forward.h"

// Judging a peer's certificates. 0 accepts; every other value refuses, positive ones too.

// What differs between the engines when a Certificate message has come.
enum class PeerChainRules {
    SSLV2,        // its handshake cannot be taken up again, so no event interrupts the check
    beforeTLS13,  // a promised OCSP answer puts the check off, to the CertificateStatus or to the Finished
    TLS13,
    afterHandshake,  // of TLS 1.3; nothing could take up the exchange where an event leaves it
};

// Forgets what staples and validations have said about the chain before, and the log's oldest lines when it has become long. Due at each full
// handshake, and for each chain that arrives.
void beginPeerChain(SecureSocHandle& connection);

// Tells the application why a chain was refused, where the validator has not: a 575 number, the log and the certificate, if one is to blame.
void noteChainRefusal(SecureSocHandle& connection, int status, const ZVTASNx509Certificate& certificate = {});

// The list with each of its certificates read. Throws for what is no list of certificates, and notes the refusal where chains are judged.
SSLCertificateList readPeerChain(const SSLHandle& engine, ZVTASNCBuffer bytes);

// The certificates behind the peer's own.
ZVTASNCertificateContainer getHelpers(const SSLCertificateList& chain);
// The path from the peer's certificate to a trust anchor, as the validation takes it. Empty when there is none; the validation tells why.
ZVTASNCertificateContainer findPeerPath(const SSLHandle& engine, const SSLCertificateList& chain);
// The chain, and behind it what its path takes from the own store, below the anchor: leaving a weak certificate out must not help a peer.
SSLCertificateList completePeerChain(const SSLHandle& engine, const SSLCertificateList& chain);
// What limits the hosts that the peer may stand for. Empty, too, where the library does not judge the chain.
ZVTBuffer findHostConstraints(const SSLHandle& engine, const SSLCertificateList& chain);

// Tests that all versions make, and that note their refusal.
[[nodiscard]] bool hasNamedCurves(SecureSocHandle& connection, const SSLCertificateList& chain);
[[nodiscard]] bool hasLongRSAKeys(SecureSocHandle& connection, const SSLCertificateList& chain);

// Null when each certificate has signed the one before it, and the last one leads straight to a trust point.
const ZVTASNx509Certificate* findBrokenLink(const SecureSocHandle& connection, const SSLCertificateList& chain);

// Notes whether all peers pass unread; due where the connection settles its role, which the setters cannot know. Code::conflictingValidation: they
// would, although the application wants to judge them after the library. Nobody would ask it.
[[nodiscard]] int settlePassThrough(SSLHandle& engine);

// Decides how the chain is judged (by the application, by the validator, by an earlier result, on another thread) and answers the verdict. It
// may throw the events want-validate and want-handshake: the message stays unread then, and the next call goes on from here.
[[nodiscard]] int validatePeerChain(SSLHandle& engine, const SSLCertificateList& chain, PeerChainRules rules);

// The check that validatePeerChain has put off, truncated where the environment says so. A CertificateStatus that was good ends in it too.
[[nodiscard]] int validateKeptPeerChain(SSLHandle& engine);

// The check itself, on this thread: the validator, then the application's callback where it is to have the last word. An empty chain is
// accepted: whoever receives a Certificate message refuses an empty one from a server first.
[[nodiscard]] int cms_validateCertChain(SSLHandle& engine, const ZVTASNCBuffer& chain);
[[nodiscard]] int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain);  // the same for a chain that has been read already
// The same on a thread that does not hold the connection's lock.
[[nodiscard]] int judgePeerChain(SSLHandle& engine, const SSLCertificateList& chain, ZVTAllowance& allowance);

[[nodiscard]] int cms_getCertPublicKey(const ZVTASNCBuffer& certificate, ZVTKRYKey& key);

// Shows the application a chain, with the library's own verdict or ZVT_VALIDATION_BY_APPLICATION. 0, or Code::noCertificate when it refuses.
[[nodiscard]] int askApplicationAboutChain(const SSLHandle& engine, ZVTASNCBuffer chain, int status, const ZVTBuffer& hostConstraints = {});
