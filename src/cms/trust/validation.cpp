#include "cms/trust/validation.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/utility.h"
#include "cms/trust/path.h"

namespace {

// The application may decide to accept these, so they must not stand before anything else.
bool isNegotiable(int status) {
    return status == ZVTError::Chain::unknownCriticalExtension || status == ZVTError::Chain::noListForDistributionPoints;
}

ZVTString subjectOf(const ZVTASNx509Certificate& certificate) {
    return ZVTASNUtility::getRFC2253String(certificate.subject());
}

bool fitsRole(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_ExtendedKeyUsage);
    if (extension == nullptr)
        return !validator.extendedKeyUsageCritical;
    ZVTASNSequenceOf<ZVTASNObjectID> purposes;
    ZVTASNCBuffer value = extension->extnValue;
    if (purposes.read(value) != 0 || !value.empty())
        return false;
    const std::string_view role =
        validator.peerIsClient ? ZVTASNOID::VALUE_ExtendedKeyUsage_clientAuth : ZVTASNOID::VALUE_ExtendedKeyUsage_serverAuth;
    return std::any_of(purposes.begin(), purposes.end(), [&](const ZVTASNObjectID& purpose) {
        return purpose == role || purpose == ZVTASNOID::VALUE_ExtendedKeyUsage_anyExtendedKeyUsage;
    });
}

bool namesResponder(const ZVTASNx509Certificate& certificate) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_AuthorityInfoAccess);
    if (extension == nullptr)
        return false;
    ZVTASNSequenceOf<ZVTASNAccessDescription> descriptions;
    ZVTASNCBuffer value = extension->extnValue;
    descriptions.read(value);  // what stands before a damaged entry still counts
    return std::any_of(descriptions.begin(), descriptions.end(),
                       [](const auto& description) { return description.accessMethod == ZVTASNOID::VALUE_PKIX_AD_OCSP; });
}

// One judgement of one validator, in the order in which its findings count.
class Judgement {
public:
    Judgement(ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers)
        : d_validator(validator), d_endEntity(endEntity), d_helpers(helpers), d_path(zvtFindPath(validator, endEntity, helpers, true)) {}

    int judge() {
        d_validator.unknownRevocation = false;
        d_validator.unknownRevocationSubject.clear();
        d_validator.unknownRevocationSubjectNoAIA.clear();
        d_validator.validationFailSubject.clear();
        int status = fromPath(false);
        if (status == 0 && d_validator.checkExtendedKeyUsage && !fitsRole(d_validator, d_endEntity))
            status = fail(ZVTError::Chain::wrongExtendedKeyUsage, d_endEntity);
        if (status == 0)
            status = checkRevocation();
        if (status == 0)
            status = fromPath(true);
        if (status == 0) {
            for (const ZVTASNx509Certificate& certificate : d_path.certificates)
                certificate.remember();  // the peer is likely to come again
        }
        log(status);
        return status;
    }

private:
    ZVTValidator& d_validator;
    const ZVTASNx509Certificate& d_endEntity;
    const ZVTASNCertificateContainer* d_helpers;
    ZVTCertificatePath d_path;

    int fail(int status, const ZVTASNx509Certificate& certificate) {
        d_validator.validationFailSubject = subjectOf(certificate);
        return status;
    }

    int fromPath(bool negotiable) {
        for (const ZVTCertificatePath::Finding& finding : d_path.findings) {
            if (isNegotiable(finding.status) == negotiable)
                return fail(finding.status, finding.certificate);
        }
        return 0;
    }

    // A staple speaks for one certificate of the peer: the end entity is its certificate 0, the helpers follow.
    bool isKnownGood(const ZVTASNx509Certificate& certificate) const {
        const std::vector<bool>& known = d_validator.KnownOCSPRevocationResponses;
        const std::size_t count = known.size(), sent = 1 + (d_helpers != nullptr ? d_helpers->size() : 0);
        for (std::size_t i = 0; i < std::min(count, sent); ++i) {
            if (known[count - 1 - i] && certificate == (i == 0 ? d_endEntity : (*d_helpers)[i - 1]))
                return true;
        }
        return false;
    }

    int checkRevocation() {
        if (!d_validator.useOCSP && !d_validator.useCRLs)
            return 0;
        int status = 0;
        for (std::size_t i = 0; i + 1 < d_path.certificates.size(); ++i) {  // the anchor stands last, and nobody vouches for it
            const ZVTASNx509Certificate& certificate = d_path.certificates[i];
            if (isKnownGood(certificate))
                continue;
            if (status == 0) {
                status = fail(d_validator.useCRLs ? static_cast<int>(ZVTError::Chain::noListSource) : ZVTError::Chain::revocationUndetermined,
                              certificate);
                d_validator.unknownRevocation = true;
                d_validator.unknownRevocationSubject = subjectOf(certificate);
            }
            if (d_validator.unknownRevocationSubjectNoAIA.empty() && !namesResponder(certificate))
                d_validator.unknownRevocationSubjectNoAIA = subjectOf(certificate);
        }
        return status;
    }

    // Readers take a value up to the next "[", so a subject must not bring its own.
    void log(int status) {
        ZVTString subject;
        for (char c : d_validator.validationFailSubject.empty() ? subjectOf(d_endEntity) : d_validator.validationFailSubject) {
            if (c == '[')
                subject += "\\5B";
            else
                subject += c;
        }
        const ZVTString error = status == 0 ? ZVTString("0") : ZVTUtility::getErrorString(status);
        d_validator.log.push_back("[Error=]" + error + "[Info=]" + (d_validator.unknownRevocation ? "undetermined" : "") + "[Subject=]" + subject +
                                  "[");
    }
};
}  // namespace

void ZVTValidator::reset() {
    KnownOCSPRevocationResponses.clear();
    unknownRevocation = false;
    for (ZVTString* text : {&unknownRevocationSubject, &unknownRevocationSubjectNoAIA, &validationFailSubject})
        text->clear();
    log.clear();
}

ZVTVALManager::ZVTVALManager(std::vector<ZVTValidator> validators) : d_validators(std::move(validators)) {}

std::unique_ptr<ZVTVALManager> ZVTVALManager::create() const {
    auto manager = std::make_unique<ZVTVALManager>(d_validators);
    manager->reset();
    return manager;
}

void ZVTVALManager::reset() {
    for (ZVTValidator& validator : d_validators)
        validator.reset();
}

int ZVTVALManager::validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers) {
    int first = 0;
    for (ZVTValidator& validator : d_validators) {
        const int status = Judgement(validator, endEntity, helpers).judge();
        if (status == 0 || status == ZVTError::Chain::revoked)
            return status;
        if (first == 0)
            first = status;
    }
    return first != 0 ? first : ZVTError::Chain::noValidator;
}

int ZVTVALManager::buildChain(const ZVTASNx509Certificate& certificate, ZVTASNCertificateContainer& chain,
                              const ZVTASNCertificateContainer* helpers) const {
    int first = 0;
    for (const ZVTValidator& validator : d_validators) {
        ZVTCertificatePath path = zvtFindPath(validator, certificate, helpers, false);
        if (path.findings.empty()) {
            chain.assign(path.certificates.rbegin(), path.certificates.rend());
            return 0;
        }
        if (first == 0)
            first = path.findings.front().status;
    }
    return first != 0 ? first : ZVTError::Chain::noValidator;
}
