#pragma once

#include <memory>
#include <vector>

#include "cms/asn1/certificate.h"
#include "cms/trust/revocation.h"

class ZVTKRYAlgorithmFactory;

// What a validation has found, for people to read: subjects are cut to a length that a line may have.
struct ZVTFindings {
    bool unknownRevocation = false;
    ZVTString unknownRevocationSubject, unknownRevocationSubjectNoAIA, validationFailSubject;
};

// One way to judge a path, with what it is asked to check and what its last validation found.
struct ZVTValidator : ZVTFindings {
    enum class Kind { X509, PKIX } kind = Kind::X509;               // PKIX adds the strictness of RFC 5280
    std::shared_ptr<const ZVTASNCertificateContainer> trustPoints;  // self-signed anchors; null: none
    std::shared_ptr<const ZVTASNCertificateContainer> intermediates;

    // what is asked of a path
    bool peerIsClient = false;
    bool checkExtendedKeyUsage = false, extendedKeyUsageCritical = false;
    bool strictBasicConstraints = false;
    bool allowNonCriticalBasicConstraints = false, allowNonCriticalNameConstraints = false, allowNonCriticalInhibitAnyPolicy = false;  // PKIX only
    bool ignorePKIXPolicy = false;
    ZVTBuffer initialPolicy;                                 // certificatePolicies value, empty: any policy
    int maxChainAttempts = 1;                                // so many paths are tried, and one at least
    std::shared_ptr<ZVTRevocationSource> responders, lists;  // asked in this order; null: not at all
    const ZVTKRYAlgorithmFactory* fipsFactory = nullptr;     // in FIPS mode: the signatures of a path must pass there too

    // what staples have said about the chain that is judged next
    ZVTASNCertificateContainer KnownOCSPRevocationResponses;  // a staple vouched for these
    ZVTASNCertificateContainer undeterminedStaples;           // these came with one that says nothing

    std::vector<ZVTString> log;  // of the last validation: "[Error=]0[Info=][Subject=]CN=a["
    void reset();                // forgets staples and findings
    bool hasStaples() const { return !KnownOCSPRevocationResponses.empty() || !undeterminedStaples.empty(); }
    bool hasFindings() const;
};

// For how long the outcome of a validation may be used again.
struct ZVTVerdictLife {
    std::int64_t until = 0;  // seconds since the epoch: the end of the first certificate, OCSP answer or list that it rested on
    // False when the chain was not judged by itself: a source gave no usable answer, a staple took the place of one, or validate threw.
    bool isAboutTheChain = false;
};

// All that must be known of a validation to use its outcome again. It holds no certificates, which take many times the room of their bytes.
struct ZVTKeptValidation {
    std::vector<ZVTFindings> findings;  // one for each validator
    ZVTBuffer path;                     // DER, the end entity first; empty when the chain was refused
};

// The validators of a context, or of one connection. All connections share those of the context until they have something to note in them: most
// servers never check a chain.
class ZVTVALManager {
public:
    explicit ZVTVALManager(std::vector<ZVTValidator> validators);
    std::unique_ptr<ZVTVALManager> create() const;  // for one connection, with the validators as they were given
    // In the order they are asked. The first form makes them this manager's own, so one that threads share must not be asked for it.
    std::vector<ZVTValidator>& getValidators();
    const std::vector<ZVTValidator>& getValidators() const { return d_own.empty() ? *d_given : d_own; }
    void reset();             // every validator
    bool hasStaples() const;  // whether staples have said anything since

    // 0 or a 575 number. helpers are the further certificates that the peer sent, in its order. The first validator that answers 0
    // settles it, a revoked certificate ends the walk, otherwise the first validator's number stands.
    [[nodiscard]] int validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers, ZVTAllowance& allowance);
    [[nodiscard]] int validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers = nullptr);
    const ZVTVerdictLife& getVerdictLife() const { return d_life; }  // of the last validate
    // The path, with the trust anchor first and the certificate itself last. Dates, critical extensions and revocation are not looked at.
    [[nodiscard]] int buildChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain,
                                 const ZVTASNCertificateContainer* helpers = nullptr) const;
    // The same for an own certificate, whose path is chosen once: where an issuer was renewed, or cross-signed, the path that lasts longest.
    [[nodiscard]] int buildOwnChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain) const;
    // The path that validate takes, the end entity first; empty when there is no sound one. Purpose and revocation are not looked at. The answer
    // is kept: asking again, or after validate, costs nothing.
    const ZVTASNCertificateContainer& getPath(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers);

    // The outcome of the last validate, and the way back: as if this manager had judged these certificates itself.
    ZVTKeptValidation keep() const;
    void adopt(const ZVTKeptValidation& kept, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers);

    // For an idle connection. Lets go of the kept path, and of own validators that have nothing to tell.
    void shrink();

    // Records a refusal that was decided elsewhere as the first validator's finding. The certificate may be absent.
    void noteRefusal(int status, const ZVTASNx509Certificate& certificate);

private:
    struct KnownPath {
        ZVTASNx509Certificate endEntity;
        ZVTASNCertificateContainer helpers, path;
    };
    std::shared_ptr<const std::vector<ZVTValidator>> d_given;
    std::vector<ZVTValidator> d_own;  // empty, or a copy of those with staples and findings
    KnownPath d_known;
    ZVTVerdictLife d_life;
};
