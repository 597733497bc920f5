// Who judges the chains of peers, and how strictly.

#include "cms/asn1/oid.h"
#include "cms/base/trace.h"
#include "context/steps.h"

void makeValidators(ZVTContext& context, TrustMaterial material, bool useCRLs) {
    EnvironmentHandle& environment = *context.environment;
    if (environment.ocspNonceCheckEnable)
        environment.ocspNonceGenerationEnable = true;

    ZVTValidator validator;
    validator.trustPoints = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.trustPoints));
    validator.intermediates = std::make_shared<const ZVTASNCertificateContainer>(std::move(material.intermediates));
    validator.checkExtendedKeyUsage = environment.validateExtendedKeyUsage;
    validator.extendedKeyUsageCritical = environment.validateExtendedKeyUsageCritical;
    validator.strictBasicConstraints = environment.strictBasicConstraint;
    validator.ignorePKIXPolicy = environment.allowIgnorePkixPolicy;
    validator.maxChainAttempts = environment.validationMaxChainAttempts;
    validator.useOCSP = environment.ocspEnable || !environment.ocspUrl.empty();
    validator.useCRLs = useCRLs;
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

void setOCSPRequestSigning(ZVTContext& context) {
    EnvironmentHandle& environment = *context.environment;
    if (environment.ocspRequestSigKeyLabel.empty())
        return;
    const TraceFunctionGuard guard(ZVTTraceMask::library, "ZVTContext::setOCSPRequestSigning");
    if (const ZVTKeyRecord* const key = context.GetKeyByLabel(environment.ocspRequestSigKeyLabel, true))
        environment.ocspSigningKey = key->GetPrivateKey();
    constexpr int withMD5 = 1;
    environment.ocspSigningAlgorithm =
        ZVTASNAlgorithmID(environment.ocspRequestSigAlg == withMD5 ? ZVTASNOID::VALUE_MD5WithRSASignature : ZVTASNOID::VALUE_SHA1WithRSASignature);
}
