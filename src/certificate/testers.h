#pragma once

#include <cstdint>

#include "certificate/list.h"
#include "cms/base/agent.h"
#include "state/forward.h"

// Yes/no tests of a chain: `if (SSLCertificateMinRSAKeySizeTester(chain, 2048)()) ...`. The chain can be given in its byte form or as a list. The
// result is not 0 if the chain passes. A certificate that cannot be decoded throws.
class SSLCertificateAgent : public ZVTAgent {
public:
    explicit SSLCertificateAgent(SSLCertificateList chain) : certificateList(std::move(chain)) {}

protected:
    SSLCertificateList certificateList;
};

// Whether the first certificate of the chain allows one of the wanted key usages. A certificate without the extension allows all of them.
class SSLCertificateKeyUsageTester : public SSLCertificateAgent {
public:
    enum : std::uint32_t { digitalSignature = 1, keyEncipherment = 4 };  // 1 << n for bit n of the KeyUsage
    SSLCertificateKeyUsageTester(SSLCertificateList chain, std::uint32_t wanted) : SSLCertificateAgent(std::move(chain)), keyUsage(wanted) {}
    int operator()() override;

private:
    std::uint32_t keyUsage;
};

// Whether the chain may be used if TLS 1.3 is enabled. Refuses certificates that are signed with MD5, SHA-224 or DSA (except DSA with
// SHA3-384). Tests only the first certificate, or all of them with wholeChain set. An issuing root may be signed with anything, because its own
// signature proves nothing.
class SSLCertificateTLS13CompliantTester : public SSLCertificateAgent {
public:
    SSLCertificateTLS13CompliantTester(SSLCertificateList chain, bool enabled, bool all)
        : SSLCertificateAgent(std::move(chain)), tls13Enabled(enabled), wholeChain(all) {}
    int operator()() override;

private:
    bool tls13Enabled, wholeChain;
};

// Whether all RSA keys of the chain are long enough. 0 means no limit.
class SSLCertificateMinRSAKeySizeTester : public SSLCertificateAgent {
public:
    SSLCertificateMinRSAKeySizeTester(SSLCertificateList chain, std::uint32_t minimumBits)
        : SSLCertificateAgent(std::move(chain)), minKeySize(minimumBits) {}
    int operator()() override;

private:
    std::uint32_t minKeySize;
};

// Whether all EC keys of the chain name their curve instead of describing it.
class SSLCertificateValidECPublicKeyTester : public SSLCertificateAgent {
public:
    using SSLCertificateAgent::SSLCertificateAgent;
    int operator()() override;
};

// Whether the own certificate has changed since the session was created. If so, the session must not be resumed. Stores the new digest in the
// session.
class SSLLocalCertificateChangedTester : public ZVTAgent {
public:
    explicit SSLLocalCertificateChangedTester(SSLHandle& engine) : d_engine(engine) {}
    int operator()() override;  // not 0: it has changed

private:
    SSLHandle& d_engine;
};

// SHA-256 of the own certificate's content octets, as stored in sessions; empty without a certificate.
ZVTBuffer getLocalCertificateDigest(const SSLHandle& engine);

// Whether the extended key usage lists the purpose that once allowed export browsers to use strong ciphers. Throws if the extension is damaged.
bool approveSSLStepUp(const ZVTASNTBSCertificate& certificate);

// Whether the certificate demands a stapled OCSP answer (RFC 7633). Throws Code::Engine::badCertificate if the extension cannot be decoded.
bool hasTLSFeatureStatusRequest(const ZVTASNx509Certificate& certificate);
