#include "cms/trust/path.h"

#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <new>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/crypto/libcrypto.h"

namespace {
struct {
    int error, status;
} constexpr statuses[] = {
    {X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY, ZVTError::Chain::cryptoFailed},
    {X509_V_ERR_NO_ISSUER_PUBLIC_KEY, ZVTError::Chain::cryptoFailed},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, ZVTError::Chain::noChain},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, ZVTError::Chain::noChain},
    {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, ZVTError::Chain::noChain},
    {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, ZVTError::Chain::noChain},
    {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, ZVTError::Chain::noChain},
    {X509_V_ERR_CERT_UNTRUSTED, ZVTError::Chain::noChain},
    {X509_V_ERR_CERT_CHAIN_TOO_LONG, ZVTError::Chain::noChain},
    {X509_V_ERR_CERT_SIGNATURE_FAILURE, ZVTError::Chain::badSignature},
    {X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD, ZVTError::Chain::badValidityRange},
    {X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD, ZVTError::Chain::badValidityRange},
    {X509_V_ERR_CERT_NOT_YET_VALID, ZVTError::Chain::notYetValid},
    {X509_V_ERR_CERT_HAS_EXPIRED, ZVTError::Chain::expired},
    {X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION, ZVTError::Chain::unknownCriticalExtension},
    {X509_V_ERR_INVALID_CA, ZVTError::Chain::issuerIsNoAuthority},
    {X509_V_ERR_PATH_LENGTH_EXCEEDED, ZVTError::Chain::pathTooLong},
    {X509_V_ERR_KEYUSAGE_NO_CERTSIGN, ZVTError::Chain::keyMayNotSign},
    {X509_V_ERR_PERMITTED_VIOLATION, ZVTError::Chain::nameNotPermitted},
    {X509_V_ERR_EXCLUDED_VIOLATION, ZVTError::Chain::nameExcluded},
    {X509_V_ERR_CA_BCONS_NOT_CRITICAL, ZVTError::Chain::basicConstraintsNotCritical},
    {X509_V_ERR_SUBTREE_MINMAX, ZVTError::Chain::nameConstraintHasMinimum},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_TYPE, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_SYNTAX, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_UNSUPPORTED_NAME_SYNTAX, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_INVALID_POLICY_EXTENSION, ZVTError::Chain::badPolicies},
    {X509_V_ERR_NO_EXPLICIT_POLICY, ZVTError::Chain::policiesNotAcceptable},
};

// A CA mark with a key usage that forbids signing is one fault to us, and two to libcrypto, which names the missing CA first.
bool mayNotSign(X509* issuer) {
    return issuer != nullptr && (X509_get_extension_flags(issuer) & EXFLAG_CA) != 0 && (X509_get_key_usage(issuer) & KU_KEY_CERT_SIGN) == 0;
}

int statusOf(int error, X509* certificate) {
    if (error == X509_V_ERR_INVALID_CA && mayNotSign(certificate))
        error = X509_V_ERR_KEYUSAGE_NO_CERTSIGN;
    for (const auto& row : statuses) {
        if (row.error == error)
            return row.status;
    }
    return ZVTError::Chain::failed;
}

void freeStack(STACK_OF(X509) * stack) {
    sk_X509_free(stack);
}
using Stack = ZVTOwned<STACK_OF(X509), freeStack>;

// The certificates that a search may use. Stacks of libcrypto borrow them.
class Candidates {
public:
    Candidates() : d_stack(sk_X509_new_null()) {}
    void add(const ZVTASNCertificateContainer* certificates) {
        if (certificates == nullptr)
            return;
        for (const ZVTASNx509Certificate& certificate : *certificates) {
            if (certificate.getX509() == nullptr)
                continue;
            d_certificates.push_back(&certificate);
            if (sk_X509_push(d_stack.get(), certificate.getX509()) == 0)
                throw std::bad_alloc();
        }
    }
    STACK_OF(X509) * stack() const { return d_stack.get(); }
    const ZVTASNx509Certificate* find(const X509* certificate) const {
        for (const ZVTASNx509Certificate* candidate : d_certificates) {
            if (candidate->getX509() == certificate)
                return candidate;
        }
        return nullptr;
    }

private:
    Stack d_stack;
    std::vector<const ZVTASNx509Certificate*> d_certificates;
};

// Policies restrict a path only when somebody named them; anyPolicy among them lifts that.
void setPolicies(X509_VERIFY_PARAM* parameters, ZVTASNCBuffer initialPolicy) {
    if (initialPolicy.empty())
        return;
    ZVTASNSequenceOf<ZVTASNPolicyInformation> policies;
    ZVTASNUtility::setDEREncoding(policies, initialPolicy);
    for (const ZVTASNPolicyInformation& policy : policies) {
        if (policy.policyIdentifier == "2.5.29.32.0")
            return;
    }
    for (const ZVTASNPolicyInformation& policy : policies) {
        ASN1_OBJECT* const identifier = OBJ_txt2obj(policy.policyIdentifier.display().c_str(), 1);
        if (identifier == nullptr || X509_VERIFY_PARAM_add0_policy(parameters, identifier) != 1)
            throw std::bad_alloc();  // with one policy less, the set could be empty, and that means any
    }
    X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_EXPLICIT_POLICY);
}

// Without judging, dates still decide between several issuers that would do, so that the same path comes out; they are no fault then.
bool isDate(int status) {
    return status >= ZVTError::Chain::badValidityRange && status <= ZVTError::Chain::expired;
}

struct Errors {
    struct Noted {
        int error;
        X509* certificate;
    };
    std::vector<Noted> noted;
    bool outOfMemory = false;
};

int exDataIndex() {
    static const int index = X509_STORE_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

// Notes every error and goes on: the search would else end at the first, and hide a forged signature behind a harmless finding.
int noteError(int accepted, X509_STORE_CTX* context) {
    Errors& errors = *static_cast<Errors*>(X509_STORE_CTX_get_ex_data(context, exDataIndex()));
    if (accepted != 1) {
        try {
            errors.noted.push_back({X509_STORE_CTX_get_error(context), X509_STORE_CTX_get_current_cert(context)});
        } catch (const std::bad_alloc&) {
            errors.outOfMemory = true;
            return 0;
        }
    }
    return 1;
}
}  // namespace

ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging) {
    ZVTErrorQueueGuard guard;
    if (endEntity.getX509() == nullptr)
        throwError<ZVTVALException>(ZVTError::badArgument, "No certificate to validate");
    const bool pkix = judging && validator.kind == ZVTValidator::Kind::PKIX;
    Candidates anchors, others;
    anchors.add(validator.trustPoints.get());
    others.add(helpers);
    others.add(validator.intermediates.get());

    ZVTOwned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new_ex(cryptoLibrary(), nullptr));
    Errors errors;
    if (!context || X509_STORE_CTX_init(context.get(), nullptr, endEntity.getX509(), others.stack()) != 1 ||
        X509_STORE_CTX_set_ex_data(context.get(), exDataIndex(), &errors) != 1)
        throw std::bad_alloc();
    X509_STORE_CTX_set0_trusted_stack(context.get(), anchors.stack());
    X509_STORE_CTX_set_verify_cb(context.get(), noteError);
    unsigned long flags = 0;
    if (!judging)
        flags |= X509_V_FLAG_IGNORE_CRITICAL;
    if (pkix)
        flags |= X509_V_FLAG_X509_STRICT;
    if (pkix && !validator.ignorePKIXPolicy) {
        flags |= X509_V_FLAG_POLICY_CHECK;
        setPolicies(X509_STORE_CTX_get0_param(context.get()), validator.initialPolicy);
    }
    X509_STORE_CTX_set_flags(context.get(), flags);

    const int result = X509_verify_cert(context.get());
    const int lastError = X509_STORE_CTX_get_error(context.get());
    if (errors.outOfMemory || lastError == X509_V_ERR_OUT_OF_MEM)
        throw std::bad_alloc();
    if (result != 1)  // it stopped without asking: nothing is known about the rest of the path, whatever was noted before
        errors.noted.push_back({lastError != X509_V_OK ? lastError : X509_V_ERR_UNSPECIFIED, nullptr});

    ZVTCertificatePath path;
    const auto ours = [&](X509* certificate) {
        const ZVTASNx509Certificate* found = anchors.find(certificate);
        found = found != nullptr ? found : others.find(certificate);
        return found != nullptr ? *found : endEntity;
    };
    const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context.get());
    for (int i = 0; i < sk_X509_num(chain); ++i) {
        X509* const certificate = sk_X509_value(chain, i);
        path.certificates.push_back(ours(certificate));
        // Without the strict checks a root of version 1, or one without a CA mark, may stand at the end.
        if (judging && validator.strictBasicConstraints && i > 0 && X509_check_ca(certificate) != 1)
            errors.noted.push_back({X509_V_ERR_INVALID_CA, certificate});
    }
    for (const Errors::Noted& noted : errors.noted) {
        if (noted.error == X509_V_ERR_CA_BCONS_NOT_CRITICAL && validator.allowNonCriticalBasicConstraints)
            continue;
        const int status = statusOf(noted.error, noted.certificate);
        if (judging || !isDate(status))
            path.findings.push_back({status, noted.certificate != nullptr ? ours(noted.certificate) : endEntity});
    }
    return path;
}
