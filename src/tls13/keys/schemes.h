#pragma once

#include <vector>

#include "certificate/testers.h"
#include "state/handle.h"
#include "state/keyrecord.h"

// Signature schemes of TLS 1.3 and what they fit.

// May a CertificateVerify with this scheme come from this key? One answer for the choice of a key and for the signature.
bool isSchemeForKey(std::uint32_t scheme, const ZVTKeyRecord& key);
bool isSchemeForPeerKey(std::uint32_t scheme, const ZVTKRYKey& key);  // an ECDSA scheme names the curve
// Keys on other curves of the same length sign under that scheme too, for want of one of their own. Only this library takes that.
bool isOnCurveOfScheme(std::uint32_t scheme, const ZVTKeyRecord& key);
bool isSchemeForDilithium(std::uint32_t code);  // it has no scheme of its own, and borrows these

// Are the certificates of a chain signed with the schemes of a list? Of the issuers only when the environment is strict.
class tls13CheckCertificateSignatureScheme : public SSLCertificateAgent {
public:
    tls13CheckCertificateSignatureScheme(SSLCertificateList chain, std::vector<std::uint32_t> schemes, const SSLHandle& engine)
        : SSLCertificateAgent(std::move(chain)), allowedSchemes(std::move(schemes)), engine(engine) {}
    int operator()() override;

private:
    std::vector<std::uint32_t> allowedSchemes;
    const SSLHandle& engine;
};
