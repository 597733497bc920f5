#pragma once

#include <memory>
#include <vector>

#include "cms/asn1/certificate.h"
#include "cms/trust/revocation.h"

class ZVTKRYAlgorithmFactory;

// The findings of a validation, for people to read. Subjects are shortened to a length that fits into a line.
struct ZVTFindings {
    bool unknownRevocation = false;
    ZVTString unknownRevocationSubject, unknownRevocationSubjectNoAIA, validationFailSubject;
};

// One way of judging a path: its settings, and the findings of its last validation.
struct ZVTValidator : ZVTFindings {
    enum class Kind { X509, PKIX } kind = Kind::X509;               // PKIX adds the strictness of RFC 5280
    std::shared_ptr<const ZVTASNCertificateContainer> trustPoints;  // self-signed anchors; null: none
    std::shared_ptr<const ZVTASNCertificateContainer> intermediates;

    // settings for the path
    bool peerIsClient = false;
    bool checkExtendedKeyUsage = false, extendedKeyUsageCritical = false;
    bool strictBasicConstraints = false;
    bool allowNonCriticalBasicConstraints = false, allowNonCriticalNameConstraints = false, allowNonCriticalInhibitAnyPolicy = false;  // PKIX only
    bool ignorePKIXPolicy = false;
    ZVTBuffer initialPolicy;                                 // certificatePolicies value, empty: any policy
    int maxChainAttempts = 1;                                // number of paths to try, at least one
    std::shared_ptr<ZVTRevocationSource> responders, lists;  // asked in this order; null: not used
    const ZVTKRYAlgorithmFactory* fipsFactory = nullptr;     // in FIPS mode: the signatures of a path must also pass with this

    // results of staples for the next chain
    ZVTASNCertificateContainer KnownOCSPRevocationResponses;  // a staple vouched for these
    ZVTASNCertificateContainer undeterminedStaples;           // these had a staple without a result

    std::vector<ZVTString> log;  // of the last validation: "[Error=]0[Info=][Subject=]CN=a["
    void reset();                // discards staples and findings
    bool hasStaples() const { return !KnownOCSPRevocationResponses.empty() || !undeterminedStaples.empty(); }
    bool hasFindings() const;
};

// How long the result of a validation may be reused.
struct ZVTVerdictLife {
    std::int64_t until = 0;  // seconds since the epoch: the earliest end of the certificates, OCSP answers and lists involved
    // False if the result does not depend on the chain alone: a source gave no usable answer, a staple replaced one, or validate threw an exception.
    bool isAboutTheChain = false;
};

// Everything that is needed to reuse the result of a validation. It holds no certificate objects, which take many times the memory of their bytes.
struct ZVTKeptValidation {
    std::vector<ZVTFindings> findings;  // one for each validator
    ZVTBuffer path;                     // DER, the end entity first; empty if the chain was refused
};

// The validators of a context, or of one connection. Connections share those of the context until they have to record something in them: most servers
// never check a chain.
class ZVTVALManager {
public:
    explicit ZVTVALManager(std::vector<ZVTValidator> validators);
    std::unique_ptr<ZVTVALManager> create() const;  // for one connection, with the original validators
    // In the order in which they are asked. The first form creates this manager's own copies, so do not call it on a manager that threads share.
    std::vector<ZVTValidator>& getValidators();
    const std::vector<ZVTValidator>& getValidators() const { return d_own.empty() ? *d_given : d_own; }
    void reset();             // every validator
    bool hasStaples() const;  // whether there are results of staples since reset

    // Returns 0 or a 575... code. helpers are the other certificates from the peer, in its order. The first validator that returns 0 decides, and a
    // revoked certificate ends the search. Otherwise the result is the first validator's code.
    [[nodiscard]] int validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers, ZVTAllowance& allowance);
    [[nodiscard]] int validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers = nullptr);
    const ZVTVerdictLife& getVerdictLife() const { return d_life; }  // of the last validate
    // Builds the path, with the trust anchor first and the certificate itself last. Does not check dates, critical extensions and revocation.
    [[nodiscard]] int buildChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain,
                                 const ZVTASNCertificateContainer* helpers = nullptr) const;
    // Builds the path of our own certificate, in the same order. The path is chosen once, so if an issuer was renewed or cross-signed, this is the
    // one that lasts longest.
    [[nodiscard]] int buildOwnChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain) const;
    // The path that validate uses, with the end entity first; empty if there is no valid one. Does not check purpose and revocation. The result is
    // kept, so calling this again, or after validate, costs nothing.
    const ZVTASNCertificateContainer& getPath(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers);

    // Save and restore the result of the last validate, as if this manager had judged the certificates itself.
    ZVTKeptValidation keep() const;
    void adopt(const ZVTKeptValidation& kept, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers);

    // For an idle connection: frees the kept path, and own validators without findings.
    void shrink();

    // Records a refusal that was decided elsewhere as a finding of the first validator. The certificate may be absent.
    void noteRefusal(int status, const ZVTASNx509Certificate& certificate);

private:
    struct KnownPath {
        ZVTASNx509Certificate endEntity;
        ZVTASNCertificateContainer helpers, path;
    };
    std::shared_ptr<const std::vector<ZVTValidator>> d_given;
    std::vector<ZVTValidator> d_own;  // empty, or a copy with staples and findings
    KnownPath d_known;
    ZVTVerdictLife d_life;
};
