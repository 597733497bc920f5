#include "cms/trust/validation.h"

#include <algorithm>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/utility.h"
#include "cms/trust/path.h"

namespace {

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

// Readers take a value up to the next "[", so a subject must not bring its own.
void writeLog(ZVTValidator& validator, int status, const ZVTString& subject) {
    ZVTString entry = "[Error=]" + (status == 0 ? ZVTString("0") : ZVTUtility::getErrorString(status));
    entry += validator.unknownRevocation ? "[Info=]undetermined[Subject=]" : "[Info=][Subject=]";
    for (char c : subject) {
        if (c == '[')
            entry += "\\5B";
        else
            entry += c;
    }
    validator.log.push_back(entry + "[");
}

// One judgement of one validator, in the order in which its findings count.
class Judgement {
public:
    Judgement(ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers)
        : d_validator(validator), d_endEntity(endEntity), d_path(zvtFindPath(validator, endEntity, helpers, true)) {}

    int judge() {
        d_validator.unknownRevocation = false;
        d_validator.unknownRevocationSubject.clear();
        d_validator.unknownRevocationSubjectNoAIA.clear();
        d_validator.validationFailSubject.clear();
        int status = fromPath(d_path.fault);
        if (status == 0 && d_validator.checkExtendedKeyUsage && !fitsRole(d_validator, d_endEntity))
            status = fail(ZVTError::Chain::wrongExtendedKeyUsage, d_endEntity);
        if (status == 0)
            status = checkRevocation();
        if (status == 0)
            status = fromPath(d_path.reservation);  // the application may accept it, so it must not stand before anything else
        if (status == 0) {
            for (const ZVTASNx509Certificate& certificate : d_path.certificates)
                certificate.remember();  // the peer is likely to come again
        }
        writeLog(d_validator, status, d_validator.validationFailSubject.empty() ? subjectOf(d_endEntity) : d_validator.validationFailSubject);
        return status;
    }

    const ZVTCertificatePath& getPath() const { return d_path; }

private:
    ZVTValidator& d_validator;
    const ZVTASNx509Certificate& d_endEntity;
    ZVTCertificatePath d_path;

    int fail(int status, const ZVTASNx509Certificate& certificate) {
        d_validator.validationFailSubject = subjectOf(certificate);
        return status;
    }

    int fromPath(const std::optional<ZVTCertificatePath::Finding>& finding) { return finding ? fail(finding->status, finding->certificate) : 0; }

    bool isKnownGood(const ZVTASNx509Certificate& certificate) const {
        return std::ranges::count(d_validator.KnownOCSPRevocationResponses, certificate) != 0;
    }

    // Where nobody insists on a status, a staple that gave none is a warning for the application.
    int warnOfUndeterminedStaples() {
        for (const ZVTASNx509Certificate& certificate : d_validator.undeterminedStaples) {
            d_validator.unknownRevocation = true;
            d_validator.unknownRevocationSubject += subjectOf(certificate);
        }
        return 0;
    }

    int checkRevocation() {
        if (!d_validator.useOCSP && !d_validator.useCRLs)
            return warnOfUndeterminedStaples();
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
};
}  // namespace

void ZVTValidator::reset() {
    KnownOCSPRevocationResponses.clear();
    undeterminedStaples.clear();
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
    d_known = {};
}

int ZVTVALManager::validate(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers) {
    int first = 0;
    for (ZVTValidator& validator : d_validators) {
        Judgement judgement(validator, endEntity, helpers);
        const int status = judgement.judge();
        if (status == 0)
            d_known = {endEntity, helpers != nullptr ? *helpers : ZVTASNCertificateContainer(), judgement.getPath().certificates};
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
        if (!path.fault) {
            chain.assign(path.certificates.rbegin(), path.certificates.rend());
            return 0;
        }
        if (first == 0)
            first = path.fault->status;
    }
    return first != 0 ? first : ZVTError::Chain::noValidator;
}

const ZVTASNCertificateContainer& ZVTVALManager::getPath(const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer& helpers) {
    if (d_known.endEntity == endEntity && d_known.helpers == helpers)
        return d_known.path;
    KnownPath known{endEntity, helpers, {}};
    for (const ZVTValidator& validator : d_validators) {
        if (ZVTCertificatePath path = zvtFindPath(validator, endEntity, &helpers, true); !path.fault) {
            known.path = std::move(path.certificates);
            break;
        }
    }
    d_known = std::move(known);
    return d_known.path;
}

void ZVTVALManager::noteRefusal(int status, const ZVTASNx509Certificate& certificate) {
    if (d_validators.empty())
        return;
    for (ZVTValidator& validator : d_validators)
        validator.validationFailSubject.clear();
    ZVTValidator& first = d_validators.front();
    first.validationFailSubject = subjectOf(certificate);
    writeLog(first, status, first.validationFailSubject);
}
