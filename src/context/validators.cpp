// Sets up the validators of peer chains, and their strictness.

#include "cms/revocation/listsource.h"
#include "cms/revocation/responders.h"
#include "context/steps.h"
#include "state/environment/chains.h"

// Copies the OCSP client and the list source out of the context, so both must be made before this
// call.
void makeValidators(ZVTContext& context, TrustMaterial material) {
    const ChainSettings& rules = *context.environment->chains;

    ZVTValidator validator;
    // Shared and constant, so the copies of the validator made below use one container instead of
    // duplicating the certificates.
    validator.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.trustPoints));
    validator.intermediates = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.intermediates));
    validator.checkExtendedKeyUsage = rules.validateExtendedKeyUsage;
    validator.extendedKeyUsageCritical = rules.validateExtendedKeyUsageCritical;
    validator.strictBasicConstraints = rules.strictBasicConstraint;
    validator.ignorePKIXPolicy = rules.allowIgnorePkixPolicy;
    validator.maxChainAttempts = rules.validationMaxChainAttempts;
    // Points into the context without owning it, so the factory must outlive the validators.
    validator.fipsFactory = context.algorithmFactory.isFips() ? &context.algorithmFactory : nullptr;
    validator.responders = context.ocspClient;
    validator.lists = context.listSource;
    if (rules.userInitialPolicySetEnabled && material.initialPolicy)
        validator.initialPolicy = ZVTBuffer(material.initialPolicy->extnValue);

    std::vector<ZVTValidator> validators;
    // The list takes a copy, so the changes below reach only the PKIX validator. With
    // pkixCertValidationMode set, the list holds that one alone. Otherwise it holds two, with PKIX
    // second.
    if (!rules.pkixCertValidationMode)
        validators.push_back(validator);
    validator.kind = ZVTValidator::Kind::PKIX;
    validator.allowNonCriticalBasicConstraints = rules.allowNonCriticalBasicConstraint;
    validator.allowNonCriticalNameConstraints = rules.allowNonCriticalNameConstraints;
    validator.allowNonCriticalInhibitAnyPolicy = rules.allowNonCriticalInhibitAnyPolicy;
    validators.push_back(validator);
    context.valManager = std::make_shared<ZVTVALManager>(std::move(validators));
}
