#pragma once

#include <memory>
#include <vector>

#include "cms/asn1/certificate.h"

// One way to judge a path, with what it is asked to check and what its last validation found.
struct ZVTValidator {
    enum class Kind { X509, PKIX } kind = Kind::X509;               // PKIX adds the strictness and the policies of RFC 5280
    std::shared_ptr<const ZVTASNCertificateContainer> trustPoints;  // self-signed anchors; null: none
    std::shared_ptr<const ZVTASNCertificateContainer> intermediates;

    // what is asked of a path
    bool peerIsClient = false;
    bool checkExtendedKeyUsage = false, extendedKeyUsageCritical = false;
    bool strictBasicConstraints = false;
    bool allowNonCriticalBasicConstraints = false, ignorePKIXPolicy = false;  // PKIX only
    ZVTBuffer initialPolicy;                                                  // certificatePolicies value, empty: any policy
    bool useOCSP = false, useCRLs = false;

    // what the last validation left
    std::vector<bool> KnownOCSPRevocationResponses;  // entry n-1-i: a staple vouched for the peer's certificate i of n
    bool unknownRevocation = false;
    ZVTString unknownRevocationSubject, unknownRevocationSubjectNoAIA, validationFailSubject;
    std::vector<ZVTString> log;  // "[Error=]0[Info=][Subject=]CN=a["
    void reset();                // empties this second half
};

// The validators of a context, or of one connection.
class ZVTVALManager {
public:
    explicit ZVTVALManager(std::vector<ZVTValidator> validators);
    std::unique_ptr<ZVTVALManager> create() const;                       // for one connection: own validators, shared certificates
    std::vector<ZVTValidator>& getValidators() { return d_validators; }  // in the order they are asked
    void reset();                                                        // every validator

    // 0 or a 575 number. helpers are the further certificates that the peer sent, in its order. The first validator that answers 0
    // settles it, a revoked certificate ends the walk, otherwise the first validator's number stands.
    [[nodiscard]] int validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers = nullptr);
    // The path, with the trust anchor first and the certificate itself last. Dates, critical extensions and revocation are not looked at.
    [[nodiscard]] int buildChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain,
                                 const ZVTASNCertificateContainer* helpers = nullptr) const;

private:
    std::vector<ZVTValidator> d_validators;
};
