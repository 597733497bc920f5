#pragma once

#include <optional>

#include "certificate/list.h"
#include "state/forward.h"

// Checks the OCSP answers that a peer has stapled to its chain, and stores the results for the validation that follows.
//
// Who may answer for a certificate depends on the path to a trust anchor, not on the next certificate of the chain: a peer can construct a key under
// which an existing signature verifies, and that key would then answer for the peer.
class StapleCheck {
public:
    // requestExtensions: those of this side's request, in DER; may be empty.
    StapleCheck(SSLHandle& engine, SSLCertificateList chain, const ZVTBuffer& requestExtensions);

    // Checks the answer for one entry of the chain. Ignores it if the entry is not part of the path. For a bad answer, throws
    // Code::Engine::badMessage, with the required alert as the exception's extra number; the caller has to send it.
    void check(unsigned index, ZVTASNCBuffer answer, const char* revokedText = "ocspResponse.validateNotRevoked == revoked");

private:
    SSLHandle& d_engine;
    SecureSocHandle& d_connection;
    SSLCertificateList d_chain;
    ZVTBuffer d_requestExtensions;
    std::optional<ZVTASNCertificateContainer> d_path;  // built once, for the first answer

    template <class Object>
    Object read(ZVTASNCBuffer der, const ZVTASNx509Certificate& about);
};

// Whether a staple has vouched for this certificate of the latest chain.
bool hasGoodStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate);

// Whether to refuse a peer's certificate that has no good staple, because it demands one (RFC 7633) and this side has asked for it. The refusal is
// recorded; its alert is handshake_failure, and its code Code::Engine::badPeer.
[[nodiscard]] bool insistsOnStaple(const SSLHandle& engine, const ZVTASNx509Certificate& certificate);
