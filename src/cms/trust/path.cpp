#include "cms/trust/path.h"

#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <compare>
#include <exception>
#include <new>

#include "cms/asn1/element.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/base/trace.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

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
    {X509_V_ERR_CA_CERT_MISSING_KEY_USAGE, ZVTError::Chain::keyMayNotSign},
    {X509_V_ERR_PERMITTED_VIOLATION, ZVTError::Chain::nameNotPermitted},
    {X509_V_ERR_EXCLUDED_VIOLATION, ZVTError::Chain::nameExcluded},
    {X509_V_ERR_CA_BCONS_NOT_CRITICAL, ZVTError::Chain::basicConstraintsNotCritical},
    {X509_V_ERR_SUBTREE_MINMAX, ZVTError::Chain::nameConstraintHasMinimum},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_TYPE, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_SYNTAX, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_UNSUPPORTED_NAME_SYNTAX, ZVTError::Chain::unsupportedNameConstraint},
    {X509_V_ERR_INVALID_POLICY_EXTENSION, ZVTError::Chain::badPolicies},
    {X509_V_ERR_NO_EXPLICIT_POLICY, ZVTError::Chain::policiesNotAcceptable},
    {X509_V_ERR_EC_KEY_EXPLICIT_PARAMS, ZVTError::Chain::incorrectCurve},
    // Only for PKIX.
    {X509_V_ERR_SIGNATURE_ALGORITHM_INCONSISTENCY, ZVTError::Chain::signatureAlgorithmsDiffer},
    {X509_V_ERR_EXTENSIONS_REQUIRE_VERSION_3, ZVTError::Chain::versionExcludesExtensions},
    {X509_V_ERR_PATHLEN_INVALID_FOR_NON_CA, ZVTError::Chain::pathLengthWithoutAuthority},
    {X509_V_ERR_PATHLEN_WITHOUT_KU_KEY_CERT_SIGN, ZVTError::Chain::keyMayNotSign},
    {X509_V_ERR_KU_KEY_CERT_SIGN_INVALID_FOR_NON_CA, ZVTError::Chain::issuerIsNoAuthority},
    {X509_V_ERR_ISSUER_NAME_EMPTY, ZVTError::Chain::emptyAuthorityName},
    {X509_V_ERR_SUBJECT_NAME_EMPTY, ZVTError::Chain::noSubjectAltName},  // an empty subject needs an alternative name
    {X509_V_ERR_EMPTY_SUBJECT_ALT_NAME, ZVTError::Chain::noSubjectAltName},
    {X509_V_ERR_EMPTY_SUBJECT_SAN_NOT_CRITICAL, ZVTError::Chain::noSubjectAltName},
};

// If an issuer has a CA mark, but a key usage that forbids signing, libcrypto reports a missing CA mark first. The key usage is the real fault.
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
    traceMessage([&](std::ostream& out) { out << "Certificate path refused: " << X509_verify_cert_error_string(error); }, ZVTTraceMask::failure);
    return ZVTError::Chain::failed;
}

void freeStack(STACK_OF(X509) * stack) {
    sk_X509_free(stack);
}
using Stack = ZVTOwned<STACK_OF(X509), freeStack>;

// The certificates that a search may use.
class Candidates {
public:
    void add(const ZVTASNCertificateContainer* certificates) {
        if (certificates == nullptr)
            return;
        for (const ZVTASNx509Certificate& certificate : *certificates) {
            if (certificate.getX509() != nullptr)
                d_certificates.push_back(&certificate);
        }
    }
    void remove(const ZVTASNx509Certificate& certificate) {
        std::erase_if(d_certificates, [&](const ZVTASNx509Certificate* candidate) { return *candidate == certificate; });
    }
    Stack lend() const {
        Stack stack(sk_X509_new_null());
        if (!stack)
            throw std::bad_alloc();
        for (const ZVTASNx509Certificate* candidate : d_certificates) {
            if (sk_X509_push(stack.get(), candidate->getX509()) <= 0)
                throw std::bad_alloc();
        }
        return stack;
    }
    const ZVTASNx509Certificate* find(const X509* certificate) const {
        const auto found = std::ranges::find(d_certificates, certificate, &ZVTASNx509Certificate::getX509);
        return found != d_certificates.end() ? *found : nullptr;
    }
    bool hasNamesakeOf(const ZVTASNx509Certificate& certificate) const {
        return std::ranges::any_of(d_certificates, [&](const ZVTASNx509Certificate* candidate) {
            return X509_subject_name_cmp(candidate->getX509(), certificate.getX509()) == 0 && !(*candidate == certificate);
        });
    }

private:
    std::vector<const ZVTASNx509Certificate*> d_certificates;
};

void addPolicy(X509_VERIFY_PARAM* parameters, const ZVTString& dotted) {
    ASN1_OBJECT* const identifier = OBJ_txt2obj(dotted.c_str(), 1);
    if (identifier == nullptr || X509_VERIFY_PARAM_add0_policy(parameters, identifier) != 1) {
        ASN1_OBJECT_free(identifier);
        throw std::bad_alloc();
    }
}

// Policies restrict a path if the application has named some, or if an authority requires one. "Any" must be stated explicitly: to libcrypto, no
// policy means the empty set.
void setPolicies(X509_VERIFY_PARAM* parameters, ZVTASNCBuffer initialPolicy) {
    constexpr const char* anyPolicy = "2.5.29.32.0";
    ZVTASNSequenceOf<ZVTASNPolicyInformation> policies;
    if (!initialPolicy.empty())
        ZVTASNUtility::setDEREncoding(policies, initialPolicy);
    X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_POLICY_CHECK);
    const auto isAny = [&](const ZVTASNPolicyInformation& policy) { return policy.policyIdentifier == anyPolicy; };
    if (initialPolicy.empty() || std::any_of(policies.begin(), policies.end(), isAny))
        return addPolicy(parameters, anyPolicy);
    for (const ZVTASNPolicyInformation& policy : policies)
        addPolicy(parameters, policy.policyIdentifier.display());
    X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_EXPLICIT_POLICY);
}

unsigned countPolicies(const ZVTASNx509Certificate& certificate) {
    unsigned count = 0;
    for (const std::string_view kind : {ZVTASNOID::VALUE_CertificatePolicies, ZVTASNOID::VALUE_PolicyMappings}) {
        const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), kind);
        ZVTASNElement list, entry;
        if (extension == nullptr || !list.parse(extension->extnValue))
            continue;
        for (ZVTASNCBuffer rest = list.content; entry.parse(rest); rest = entry.behind(rest))
            ++count;
    }
    return count;
}

bool isDate(int status) {
    return status >= ZVTError::Chain::badValidityRange && status <= ZVTError::Chain::expired;
}

int getSignatureHash(X509* certificate) {
    int hash = NID_undef;
    OBJ_find_sigid_algs(X509_get_signature_nid(certificate), &hash, nullptr);
    return hash;
}

// These hashes are older than MD5, and so weak that no setting and no protocol version accepts them.
bool isForerunnerOfMD5(int hash) {
    return hash == NID_md2 || hash == NID_md4;
}

bool hasNonCritical(X509* certificate, int extension) {
    const int at = X509_get_ext_by_NID(certificate, extension, -1);
    return at >= 0 && X509_EXTENSION_get_critical(X509_get_ext(certificate, at)) == 0;
}

// libcrypto records a lack of memory in its error queue, but often blames the chain. Empties the queue.
bool hasRunOutOfMemory() {
    bool hasRunOut = false;
    while (const unsigned long error = ERR_get_error())
        hasRunOut |= ERR_GET_REASON(error) == ERR_R_MALLOC_FAILURE;
    return hasRunOut;
}

int exDataIndex() {
    static const int index = [] {
        const int fresh = X509_STORE_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
        if (fresh < 0)
            throw std::bad_alloc();
        return fresh;
    }();
    return index;
}

// libcrypto follows the first issuer that fits, and never goes back. So a search is a series of attempts, and each one omits a dead end of the
// previous one.
class Search {
    static constexpr unsigned fewPolicies = 30, mostPolicies = 1000;

public:
    Search(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers, bool judging)
        : d_validator(validator), d_endEntity(endEntity), d_judging(judging), d_strict(judging && validator.kind == ZVTValidator::Kind::PKIX) {
        d_anchors.add(validator.trustPoints.get());
        d_others.add(helpers);
        d_others.add(validator.intermediates.get());
    }

    // If several attempts fail, the result is the first failure that reached an anchor, because it tells most about what to repair.
    ZVTCertificatePath run() {
        attempt();
        ZVTCertificatePath best = d_path;
        for (int attempts = 1; best.fault && attempts < d_validator.maxChainAttempts && dropDeadEnd(); ++attempts) {
            attempt();
            if (!d_path.fault || (best.fault->status == ZVTError::Chain::noChain && d_path.fault->status != ZVTError::Chain::noChain))
                best = d_path;
        }
        return best;
    }

    // For our own certificate: as long as one of its issuers expires before it does, another path may last longer. Each attempt omits an issuer, so
    // the search ends. Peers may trust only the first path's anchor, so another anchor is chosen only if it lasts longer.
    ZVTCertificatePath runToLast() {
        ZVTCertificatePath best = run();
        if (best.fault)
            return best;
        const ZVTASNx509Certificate anchor = best.certificates.back();
        Life longest = getLife(best.certificates, anchor);
        while ((d_path.fault || blameIssuer(anchor)) && dropDeadEnd()) {
            attempt();
            if (d_path.fault)
                continue;
            if (const Life life = getLife(d_path.certificates, anchor); life > longest) {
                best = d_path;
                longest = life;
            }
        }
        return best;
    }

private:
    struct Life {
        bool hasBegun = false;
        std::int64_t until = 0;
        bool hasSameAnchor = false;
        auto operator<=>(const Life&) const = default;
    };

    const ZVTValidator& d_validator;
    const ZVTASNx509Certificate& d_endEntity;
    const bool d_judging, d_strict;
    Candidates d_anchors, d_others;
    ZVTCertificatePath d_path;       // of the latest attempt
    unsigned d_policyCount = 0;      // of the latest attempt, below its anchor
    std::exception_ptr d_exception;  // must not pass through libcrypto

    const ZVTASNx509Certificate& ours(const X509* certificate) const {
        const ZVTASNx509Certificate* found = d_anchors.find(certificate);
        found = found != nullptr ? found : d_others.find(certificate);
        return found != nullptr ? *found : d_endEntity;
    }

    bool checksPolicies() const { return d_judging && !d_validator.ignorePKIXPolicy; }

    void attempt() {
        d_path = {};
        d_policyCount = 0;
        const Stack anchors = d_anchors.lend(), others = d_others.lend();
        const ZVTOwned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new_ex(cryptoLibrary(), nullptr));
        if (!context || X509_STORE_CTX_init(context.get(), nullptr, d_endEntity.getX509(), others.get()) != 1 ||
            X509_STORE_CTX_set_ex_data(context.get(), exDataIndex(), this) != 1)
            throw std::bad_alloc();
        X509_STORE_CTX_set0_trusted_stack(context.get(), anchors.get());
        X509_STORE_CTX_set_verify_cb(context.get(), onFinding);
        if (d_strict)
            X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_X509_STRICT);
        if (checksPolicies())
            setPolicies(X509_STORE_CTX_get0_param(context.get()), d_validator.initialPolicy);

        const bool isQueueOurs = ERR_peek_error() == 0;  // otherwise the queue contains errors of the application, which must stay
        const int result = X509_verify_cert(context.get());
        const int lastError = X509_STORE_CTX_get_error(context.get());
        if (d_exception)
            std::rethrow_exception(d_exception);
        if (lastError == X509_V_ERR_OUT_OF_MEM && d_policyCount > fewPolicies)  // also reported if the combinations of policies are too many
            d_path.fault = {ZVTError::Chain::badPolicies, d_endEntity};
        else if (lastError == X509_V_ERR_OUT_OF_MEM || (result != 1 && isQueueOurs && hasRunOutOfMemory()))
            throw std::bad_alloc();
        if (result != 1 && !d_path.fault)  // libcrypto stopped without calling back; its last error may be one that was accepted
            d_path.fault = {statusOf(X509_V_ERR_UNSPECIFIED, nullptr), d_endEntity};

        const STACK_OF(X509)* const chain = X509_STORE_CTX_get0_chain(context.get());
        for (int i = 0; i < sk_X509_num(chain); ++i)
            d_path.certificates.push_back(ours(sk_X509_value(chain, i)));
        for (std::size_t i = 0; d_judging && !d_path.fault && i < d_path.certificates.size(); ++i) {
            if (const int status = checkOwnRules(i); status != 0)
                d_path.fault = {status, d_path.certificates[i]};
        }
    }

    static int onFinding(int accepted, X509_STORE_CTX* context) {
        Search& search = *static_cast<Search*>(X509_STORE_CTX_get_ex_data(context, exDataIndex()));
        try {
            return accepted != 0 ? search.hasBearablePolicies(X509_STORE_CTX_get_current_cert(context)) : search.mayGoOn(context);
        } catch (...) {
            search.d_exception = std::current_exception();
            return 0;
        }
    }

    // libcrypto checks the policies last, in a time that grows with the square of their number. So they are counted earlier, when it reports each
    // certificate with a good signature.
    bool hasBearablePolicies(X509* certificate) {
        if (!checksPolicies() || d_anchors.find(certificate) != nullptr)
            return true;
        d_policyCount += countPolicies(ours(certificate));
        if (d_policyCount <= mostPolicies)
            return true;
        d_path.fault = {ZVTError::Chain::badPolicies, ours(certificate)};
        return false;
    }

    // Whether the check goes on after a finding. It does if the finding may be acceptable, because a forged signature could follow. Anything else
    // ends the attempt, so that a stranger's keys and names take no more time.
    bool mayGoOn(X509_STORE_CTX* context) {
        const int error = X509_STORE_CTX_get_error(context);
        X509* const certificate = X509_STORE_CTX_get_current_cert(context);
        if (error == X509_V_ERR_CA_BCONS_NOT_CRITICAL && d_validator.allowNonCriticalBasicConstraints)
            return true;
        if (error == X509_V_ERR_MISSING_AUTHORITY_KEY_IDENTIFIER || error == X509_V_ERR_MISSING_SUBJECT_KEY_IDENTIFIER)
            return true;  // certificates from `openssl x509 -req` have neither, and the path has been found without them
        if (error == X509_V_ERR_CA_CERT_MISSING_KEY_USAGE && d_anchors.find(certificate) != nullptr)
            return true;  // ordinary roots have no key usage, and the application itself has made this one an anchor
        if (error == X509_V_ERR_CERT_SIGNATURE_FAILURE && isSignedAfterAll(context))
            return true;
        const ZVTCertificatePath::Finding finding{statusOf(error, certificate), ours(certificate)};
        if (finding.status == ZVTError::Chain::unknownCriticalExtension) {
            if (d_judging && !d_path.reservation)
                d_path.reservation = finding;
            return true;
        }
        if (!d_judging && isDate(finding.status))
            return true;  // dates still influence the choice between several suitable issuers, so that the same path results
        d_path.fault = finding;
        return false;
    }

    // If libcrypto runs out of memory while it checks a signature, it may report that the signature is wrong. So check it again.
    bool isSignedAfterAll(X509_STORE_CTX* context) const {
        const X509* const issuer = sk_X509_value(X509_STORE_CTX_get0_chain(context), X509_STORE_CTX_get_error_depth(context) + 1);
        return issuer != nullptr && ZVTKRYUtility::isSignedBy(ours(X509_STORE_CTX_get_current_cert(context)), ours(issuer));
    }

    // Checks that libcrypto does not make for a member of the path.
    int checkOwnRules(std::size_t depth) const {
        X509* const certificate = d_path.certificates[depth].getX509();
        const bool isAnchor = depth + 1 == d_path.certificates.size();
        if (!isAnchor && isForerunnerOfMD5(getSignatureHash(certificate)))
            return ZVTError::Chain::badSignature;
        const ZVTKRYAlgorithmFactory* const fips = d_validator.fipsFactory;
        if (!isAnchor && fips != nullptr && !ZVTKRYUtility::isSignedBy(d_path.certificates[depth], d_path.certificates[depth + 1], fips))
            return ZVTError::Chain::badSignature;
        // libcrypto 4 no longer checks that alternative names and basic constraints are critical.
        if (d_strict && X509_NAME_entry_count(X509_get_subject_name(certificate)) == 0 && hasNonCritical(certificate, NID_subject_alt_name))
            return ZVTError::Chain::noSubjectAltName;
        if (depth == 0)
            return 0;
        if (d_validator.strictBasicConstraints && X509_check_ca(certificate) != 1)  // otherwise roots of version 1 or without CA mark would pass
            return ZVTError::Chain::issuerIsNoAuthority;
        if (d_strict && !d_validator.allowNonCriticalBasicConstraints && hasNonCritical(certificate, NID_basic_constraints))
            return ZVTError::Chain::basicConstraintsNotCritical;
        if (d_strict && !d_validator.allowNonCriticalNameConstraints && hasNonCritical(certificate, NID_name_constraints))
            return ZVTError::Chain::nameConstraintsNotCritical;
        if (d_strict && !d_validator.allowNonCriticalInhibitAnyPolicy && hasNonCritical(certificate, NID_inhibit_any_policy))
            return ZVTError::Chain::inhibitAnyPolicyNotCritical;
        return 0;
    }

    static Life getLife(const ZVTASNx509Certificate& certificate) {
        try {
            return {.hasBegun = certificate.notBefore().getSeconds() <= ZVTVariantTime::now().getSeconds(),
                    .until = certificate.notAfter().getSeconds()};
        } catch (const ZVTASNException&) {
            return {};  // damaged dates
        }
    }

    static bool haveSameName(const ZVTASNx509Certificate& one, const ZVTASNx509Certificate& other) {
        return X509_subject_name_cmp(one.getX509(), other.getX509()) == 0;
    }

    // No path lasts longer than its end entity. Whether the end entity is valid yet is the same for all paths.
    static Life getLife(const ZVTASNCertificateContainer& path, const ZVTASNx509Certificate& anchor) {
        Life all{true, getLife(path.front()).until, haveSameName(path.back(), anchor)};
        for (std::size_t depth = 1; depth < path.size(); ++depth) {
            const Life life = getLife(path[depth]);
            all.hasBegun = all.hasBegun && life.hasBegun;
            all.until = std::min(all.until, life.until);
        }
        return all;
    }

    // Blames the certificate that expires first. If that is the end entity, blames the path's anchor, unless it has the name of `anchor`.
    bool blameIssuer(const ZVTASNx509Certificate& anchor) {
        const ZVTASNCertificateContainer& path = d_path.certificates;
        const auto first = std::ranges::min_element(path, {}, [](const auto& certificate) { return getLife(certificate).until; });
        if (first == path.begin() && haveSameName(path.back(), anchor))
            return false;
        d_path.fault = {ZVTError::Chain::expired, first == path.begin() ? path.back() : *first};
        return true;
    }

    // Removes the last issuer on the way to the fault that could be replaced by another one. A fault in the end entity, such as a name that is not
    // permitted, may be caused by any of the issuers.
    bool dropDeadEnd() {
        const ZVTASNCertificateContainer& path = d_path.certificates;
        const auto blamed = static_cast<std::size_t>(std::ranges::find(path, d_path.fault->certificate) - path.begin());
        for (std::size_t depth = path.size(); depth-- > 1;) {
            if ((blamed == 0 || depth <= blamed) && (d_anchors.hasNamesakeOf(path[depth]) || d_others.hasNamesakeOf(path[depth]))) {
                d_anchors.remove(path[depth]);
                d_others.remove(path[depth]);
                return true;
            }
        }
        return false;
    }
};
}  // namespace

ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging) {
    ZVTErrorQueueGuard guard;
    if (endEntity.getX509() == nullptr)
        throwError<ZVTVALException>(ZVTError::badArgument, "No certificate to validate");
    return Search(validator, endEntity, helpers, judging).run();
}

ZVTCertificatePath zvtFindOwnPath(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate) {
    ZVTErrorQueueGuard guard;
    return Search(validator, certificate, nullptr, false).runToLast();
}

bool isSignedOverBrokenHash(const ZVTASNx509Certificate& certificate) {
    const int hash = getSignatureHash(certificate.getX509());
    return hash == NID_md5 || isForerunnerOfMD5(hash);
}
