#pragma once

#include <optional>

#include "certificate/list.h"
#include "state/forward.h"

// Judges the OCSP answers that a peer has stapled to its chain, and leaves what they say for the validation that follows.
//
// Only the path to a trust anchor tells who may answer for a certificate. The next certificate of the chain does not: a peer can make a key under
// which a signature verifies that is there already, and that key would answer for the peer.
class StapleCheck {
public:
    // requestExtensions: those of the own request, in DER; may be empty.
    StapleCheck(SSLHandle& engine, SSLCertificateList chain, const ZVTBuffer& requestExtensions);

    // The answer for one entry of the chain. It is passed over when the entry is no part of the path. For a bad one this throws
    // Code::Engine::badMessage, with the alert that is due as the exception's extra number; none is sent here.
    void check(unsigned index, ZVTASNCBuffer answer, const char* revokedText = "ocspResponse.validateNotRevoked == revoked");

private:
    SSLHandle& d_engine;
    SecureSocHandle& d_connection;
    SSLCertificateList d_chain;
    ZVTBuffer d_requestExtensions;
    std::optional<ZVTASNCertificateContainer> d_path;  // sought once, for the first answer

    template <class Object>
    Object read(ZVTASNCBuffer der, const ZVTASNx509Certificate& about);
};

// Has a staple vouched for this certificate of the chain that came last?
bool hasGoodStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate);

// For a peer's certificate that came without a good staple: must it be refused, because it insists on one (RFC 7633) and this side has asked for
// it? The refusal is noted; its alert is handshake_failure and its code Code::Engine::badPeer.
[[nodiscard]] bool insistsOnStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate);
