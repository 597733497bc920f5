#pragma once

#include <cstdint>

#include "certificate/list.h"
#include "cms/base/agent.h"
#include "state/forward.h"

// Yes/no questions about a chain: `if (SSLCertificateMinRSAKeySizeTester(chain, 2048)()) ...`. A chain is given in its byte form or as a list.
// The answer is not 0 when the chain passes. A certificate that cannot be read throws.
class SSLCertificateAgent : public ZVTAgent {
public:
    explicit SSLCertificateAgent(SSLCertificateList chain) : certificateList(std::move(chain)) {}

protected:
    SSLCertificateList certificateList;
};

// May the peer's own certificate be used so? One of the bits is enough, and a certificate without the extension may be used for anything.
class SSLCertificateKeyUsageTester : public SSLCertificateAgent {
public:
    enum : std::uint32_t { digitalSignature = 1, keyEncipherment = 4 };  // bit n is bit n of the KeyUsage
    SSLCertificateKeyUsageTester(SSLCertificateList chain, std::uint32_t wanted) : SSLCertificateAgent(std::move(chain)), keyUsage(wanted) {}
    int operator()() override;

private:
    std::uint32_t keyUsage;
};

// May the chain be used where TLS 1.3 is enabled? It refuses signatures with MD5, SHA-224 and DSA; of the issuers only with wholeChain set, and
// never a root's own, which proves nothing.
class SSLCertificateTLS13CompliantTester : public SSLCertificateAgent {
public:
    SSLCertificateTLS13CompliantTester(SSLCertificateList chain, bool enabled, bool all)
        : SSLCertificateAgent(std::move(chain)), tls13Enabled(enabled), wholeChain(all) {}
    int operator()() override;

private:
    bool tls13Enabled, wholeChain;
};

// Are all RSA keys of the chain long enough? 0 is no limit.
class SSLCertificateMinRSAKeySizeTester : public SSLCertificateAgent {
public:
    SSLCertificateMinRSAKeySizeTester(SSLCertificateList chain, std::uint32_t minimumBits)
        : SSLCertificateAgent(std::move(chain)), minKeySize(minimumBits) {}
    int operator()() override;

private:
    std::uint32_t minKeySize;
};

// Do all EC keys of the chain name their curve instead of describing it?
class SSLCertificateValidECPublicKeyTester : public SSLCertificateAgent {
public:
    using SSLCertificateAgent::SSLCertificateAgent;
    int operator()() override;
};

// Has the own certificate changed since the session was made? Then it must not be resumed. The session takes the new digest over.
class SSLLocalCertificateChangedTester : public ZVTAgent {
public:
    explicit SSLLocalCertificateChangedTester(SSLHandle& engine) : d_engine(engine) {}
    int operator()() override;  // not 0: it has changed

private:
    SSLHandle& d_engine;
};

// SHA-256 over the content octets, as sessions keep it; empty without a certificate.
ZVTBuffer getLocalCertificateDigest(const SSLHandle& engine);

// Does the extended key usage list the purpose that once let export browsers use strong ciphers? Throws when the extension is damaged.
bool approveSSLStepUp(const ZVTASNTBSCertificate& certificate);

// Does the certificate demand a stapled OCSP answer (RFC 7633)? Throws Code::Engine::badCertificate when the extension cannot be read.
bool hasTLSFeatureStatusRequest(const ZVTASNx509Certificate& certificate);
