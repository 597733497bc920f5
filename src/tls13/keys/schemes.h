#pragma once

#include <vector>

#include "certificate/testers.h"
#include "state/handle.h"
#include "state/keyrecord.h"

// The signature schemes of TLS 1.3, and the keys and signatures that match them.

// Whether a CertificateVerify with this scheme can come from this key. Used for the choice of a key as well as for the signature.
bool isSchemeForKey(std::uint32_t scheme, const ZVTKeyRecord& key);
bool isSchemeForPeerKey(std::uint32_t scheme, const ZVTKRYKey& key);  // checks the length of an ECDSA key, which the scheme determines
// Whether the key is on the curve that the scheme names, if it names one. Keys on other curves of the same length also use this scheme, because they
// have none of their own. Only this library accepts that.
bool isOnCurveOfScheme(std::uint32_t scheme, const ZVTKeyRecord& key);
bool isSchemeForDilithium(std::uint32_t code);  // ML-DSA has no scheme of its own, and uses these

// Whether the certificates of a chain are signed with schemes from a list. Checks the issuers' certificates only if the environment is strict.
class tls13CheckCertificateSignatureScheme : public SSLCertificateAgent {
public:
    tls13CheckCertificateSignatureScheme(SSLCertificateList chain, std::vector<std::uint32_t> schemes, const SSLHandle& engine)
        : SSLCertificateAgent(std::move(chain)), allowedSchemes(std::move(schemes)), engine(engine) {}
    int operator()() override;

private:
    std::vector<std::uint32_t> allowedSchemes;
    const SSLHandle& engine;
};
