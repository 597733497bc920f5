// Who judges the chains of peers, and how strictly.

#include "cms/revocation/listsource.h"
#include "cms/revocation/responders.h"
#include "context/steps.h"

void makeValidators(ZVTContext& context, TrustMaterial material) {
    const EnvironmentHandle& environment = *context.environment;

    ZVTValidator validator;
    validator.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.trustPoints));
    validator.intermediates = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.intermediates));
    validator.checkExtendedKeyUsage = environment.validateExtendedKeyUsage;
    validator.extendedKeyUsageCritical = environment.validateExtendedKeyUsageCritical;
    validator.strictBasicConstraints = environment.strictBasicConstraint;
    validator.ignorePKIXPolicy = environment.allowIgnorePkixPolicy;
    validator.maxChainAttempts = environment.validationMaxChainAttempts;
    validator.fipsFactory = context.algorithmFactory.isFips() ? &context.algorithmFactory : nullptr;
    validator.responders = context.ocspClient;
    validator.lists = context.listSource;
    if (environment.userInitialPolicySetEnabled && material.initialPolicy)
        validator.initialPolicy = ZVTBuffer(material.initialPolicy->extnValue);

    std::vector<ZVTValidator> validators;
    if (!environment.pkixCertValidationMode)
        validators.push_back(validator);
    validator.kind = ZVTValidator::Kind::PKIX;
    validator.allowNonCriticalBasicConstraints = environment.allowNonCriticalBasicConstraint;
    validator.allowNonCriticalNameConstraints = environment.allowNonCriticalNameConstraints;
    validator.allowNonCriticalInhibitAnyPolicy = environment.allowNonCriticalInhibitAnyPolicy;
    validators.push_back(validator);
    context.valManager = std::make_shared<ZVTVALManager>(std::move(validators));
}
