#include "cms/trust/ocsp.h"

#include <openssl/crypto.h>
#include <openssl/ocsp.h>

#include <algorithm>
#include <new>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/encoded.h"
#include "cms/base/errors.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"
#include "cms/trust/freshness.h"
#include "cms/trust/ocspnonce.h"

namespace {
constexpr std::string_view basicResponseOID = "1.3.6.1.5.5.7.48.1.1";

using Basic = ZVTOwned<OCSP_BASICRESP, OCSP_BASICRESP_free>;

using Certificate = ZVTOwned<X509, X509_free>;

void freeSigners(STACK_OF(X509) * stack) {
    sk_X509_free(stack);
}
using Signers = ZVTOwned<STACK_OF(X509), freeSigners>;

// libcrypto decodes the certificates of an answer in the application's library context, which may not support ML-DSA keys, or may leave a key to an
// engine. Our own context has neither problem.
std::vector<Certificate> rereadUnknownKeys(const STACK_OF(X509) * enclosed) {
    std::vector<Certificate> known;
    for (int i = 0; i < sk_X509_num(enclosed); ++i) {
        const X509* const certificate = sk_X509_value(enclosed, i);
        if (zvtHasProvidedKey(certificate))
            continue;
        if (X509* const again = zvtReadX509(cryptoLibrary(), zvtEncode(certificate, i2d_X509)))
            known.emplace_back(again);
    }
    return known;
}

// Makes our library context the thread's default one, because OCSP_basic_verify uses that. The application's context may have no digests, if
// openssl.cnf says so.
class OwnLibrary {
public:
    OwnLibrary() : d_before(OSSL_LIB_CTX_set0_default(cryptoLibrary())) {}
    OwnLibrary(const OwnLibrary&) = delete;
    OwnLibrary& operator=(const OwnLibrary&) = delete;
    ~OwnLibrary() { OSSL_LIB_CTX_set0_default(d_before); }

private:
    OSSL_LIB_CTX* const d_before;
};

// The signer must be the issuer, or have a certificate from the issuer for this purpose. No other roots are accepted, so the store contains only the
// issuer.
bool isSignedFor(OCSP_BASICRESP* response, X509* issuer) {
    const ZVTOwned<X509_STORE, X509_STORE_free> store(X509_STORE_new());
    const Signers signers(sk_X509_new_null());
    const auto addSigner = [&](X509* candidate) { return sk_X509_push(signers.get(), candidate) > 0; };
    const std::vector<Certificate> reread = rereadUnknownKeys(OCSP_resp_get0_certs(response));
    return store && signers && X509_STORE_add_cert(store.get(), issuer) == 1 && X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN) == 1 &&
           addSigner(issuer) && std::ranges::all_of(reread, addSigner, [](const Certificate& each) { return each.get(); }) &&
           OCSP_basic_verify(response, signers.get(), store.get(), 0) == 1;
}

// An answer cannot be verified after the certificate that signed it has expired. Only the issuer's certificate may be missing from the answer.
std::int64_t getEndOfSigner(OCSP_BASICRESP* response, X509* issuer) {
    const Signers issuers(sk_X509_new_null());
    if (!issuers || sk_X509_push(issuers.get(), issuer) <= 0)
        throw std::bad_alloc();
    X509* signer = issuer;
    OCSP_resp_get0_signer(response, &signer, issuers.get());
    return signer != nullptr ? ZVTFreshness(X509_get0_notBefore(signer), X509_get0_notAfter(signer)).getUntil() : 0;
}

// A thief of a key that may sign answers could sign that the key's own certificate is not revoked. So no answer may be signed by the key that it is
// about, unless the issuer has the same key.
bool vouchesForItself(OCSP_BASICRESP* response, X509* certificate, X509* issuer) {
    if (ASN1_STRING_cmp(X509_get0_pubkey_bitstr(certificate), X509_get0_pubkey_bitstr(issuer)) == 0)
        return false;
    const Signers itself(sk_X509_new_null());
    if (!itself || sk_X509_push(itself.get(), certificate) <= 0)
        throw std::bad_alloc();
    return OCSP_basic_verify(response, itself.get(), nullptr, OCSP_NOINTERN | OCSP_NOVERIFY) == 1;
}

// An answer identifies certificates by digests: by SHA-1 (2), or more rarely by SHA-256 (4).
std::vector<OCSP_SINGLERESP*> findAnswers(OCSP_BASICRESP* response, X509* certificate, X509* issuer) {
    std::vector<OCSP_SINGLERESP*> answers;
    for (int hash : {2, 4}) {
        const EVP_MD* const digest = fetchedDigest(hash, false);
        const ZVTOwned<OCSP_CERTID, OCSP_CERTID_free> id(digest != nullptr ? OCSP_cert_to_id(digest, certificate, issuer) : nullptr);
        for (int at = -1; id && (at = OCSP_resp_find(response, id.get(), at)) >= 0;)
            answers.push_back(OCSP_resp_get0(response, at));
    }
    return answers;
}

int checkNonce(OCSP_BASICRESP* response, const ZVTASNx509Extensions* sent, bool required) {
    const ZVTASNx509Extension* const own = sent != nullptr ? ZVTASNUtility::getExtension(*sent, ocspNonceOID) : nullptr;
    if (own == nullptr)
        return 0;
    const int at = OCSP_BASICRESP_get_ext_by_NID(response, NID_id_pkix_OCSP_Nonce, -1);
    if (at < 0)
        return required ? ZVTError::Chain::ocspMissingNonce : 0;
    const ASN1_OCTET_STRING* const theirs = X509_EXTENSION_get_data(OCSP_BASICRESP_get_ext(response, at));
    const ZVTASNCBuffer returned(ASN1_STRING_get0_data(theirs), static_cast<unsigned>(ASN1_STRING_length(theirs)));
    return returned == ZVTASNCBuffer(own->extnValue) ? 0 : ZVTError::Chain::ocspWrongNonce;
}

// The nonce is the only extension that this library processes.
bool hasUnknownCriticalExtension(OCSP_BASICRESP* response, OCSP_SINGLERESP* answer) {
    for (int at = -1; (at = OCSP_BASICRESP_get_ext_by_critical(response, 1, at)) >= 0;) {
        if (OBJ_obj2nid(X509_EXTENSION_get_object(OCSP_BASICRESP_get_ext(response, at))) != NID_id_pkix_OCSP_Nonce)
            return true;
    }
    return OCSP_SINGLERESP_get_ext_by_critical(answer, 1, -1) >= 0;
}

ZVTRevocationAnswer readAnswer(OCSP_SINGLERESP* answer) {
    ASN1_GENERALIZEDTIME *thisUpdate = nullptr, *nextUpdate = nullptr;
    const int status = OCSP_single_get0_status(answer, nullptr, nullptr, &thisUpdate, &nextUpdate);
    const ZVTFreshness dates(thisUpdate, nextUpdate);
    const bool current = dates.hasBegun() && !dates.hasEnded();
    const bool hasAged = dates.hasEnded() && nextUpdate == nullptr;  // the answer names no end, but is older than we accept
    if (status == V_OCSP_CERTSTATUS_REVOKED)
        return {current || hasAged ? ZVTError::Chain::revoked : ZVTError::Chain::ocspOldButRevoked, dates.getUntil(), nextUpdate != nullptr,
                dates.getFrom()};
    if (status == V_OCSP_CERTSTATUS_GOOD && !hasAged)
        return {current ? ZVTError::Chain::good : ZVTError::Chain::ocspOldButGood, dates.getUntil(), nextUpdate != nullptr, dates.getFrom()};
    return {ZVTError::Chain::revocationUndetermined};
}

// If there are several answers about one certificate, "revoked" wins; otherwise the first one is used.
OCSP_SINGLERESP* chooseAnswer(const std::vector<OCSP_SINGLERESP*>& answers) {
    const auto revoked = std::ranges::find(answers, ZVTError::Chain::revoked, [](OCSP_SINGLERESP* each) { return readAnswer(each).status; });
    return revoked != answers.end() ? *revoked : answers.empty() ? nullptr : answers.front();
}
}  // namespace

std::vector<ZVTString> zvtGetResponderAddresses(const ZVTASNx509Certificate& certificate) {
    const ZVTASNx509Extension* const extension = ZVTASNUtility::getExtension(certificate.extensions(), ZVTASNOID::VALUE_AuthorityInfoAccess);
    if (extension == nullptr)
        return {};
    ZVTASNSequenceOf<ZVTASNAccessDescription> descriptions;
    ZVTASNCBuffer value = extension->extnValue;
    descriptions.read(value);  // entries before a damaged one still count
    std::vector<ZVTString> addresses;
    for (const ZVTASNAccessDescription& description : descriptions) {
        if (description.accessMethod == ZVTASNOID::VALUE_PKIX_AD_OCSP)
            addresses.emplace_back(ZVTASNCBuffer(*description.accessLocation.uniformResourceIdentifier));
    }
    return addresses;
}

ZVTASNx509Extensions ZVTASNOcspRequest::generateRequestExtensions(const ZVTKRYAlgorithmFactory* f) const {
    ZVTASNx509Extensions extensions;
    if (generateNonce && nonceSize > 0) {
        ZVTASNx509Extension& nonce = *extensions.add_child();
        nonce.extnID = ocspNonceOID;
        nonce.extnValue = ZVTASNUtility::getDEREncoding(ZVTASNOctetString(ZVTKRYUtility::generateRandomData(static_cast<unsigned>(nonceSize), f)));
    }
    return extensions;
}

ZVTRevocationAnswer ZVTASNOcspResponse::getAnswer(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                                  const ZVTASNx509Extensions* sent, bool requireNonce) const {
    ZVTErrorQueueGuard guard;
    if (!responseBytes.is_present() || !responseStatus.is_present() || responseStatus.getNumber() != 0 ||
        !(responseBytes->responseType == basicResponseOID))
        return {ZVTError::Chain::revocationUndetermined};
    if (certificate.getX509() == nullptr || issuer.getX509() == nullptr)
        return {ZVTError::Chain::ocspNotAnswered};
    const ZVTASNCBuffer content = responseBytes->response;
    const unsigned char* at = content.getValue();
    const Basic response(d2i_OCSP_BASICRESP(nullptr, &at, static_cast<long>(content.getLength())));
    if (!response)
        return {ZVTError::Chain::badEncoding};
    const OwnLibrary ownLibrary;
    if (!isSignedFor(response.get(), issuer.getX509()) || vouchesForItself(response.get(), certificate.getX509(), issuer.getX509()))
        return {ZVTError::Chain::badSignature};
    OCSP_SINGLERESP* const answer = chooseAnswer(findAnswers(response.get(), certificate.getX509(), issuer.getX509()));
    if (answer == nullptr)
        return {ZVTError::Chain::ocspNotAnswered};
    if (const int fault = checkNonce(response.get(), sent, requireNonce); fault != 0)
        return {fault};
    ZVTRevocationAnswer verdict = readAnswer(answer);
    verdict.until = std::min(verdict.until, getEndOfSigner(response.get(), issuer.getX509()));
    if (verdict.status == ZVTError::Chain::good && hasUnknownCriticalExtension(response.get(), answer))
        return {ZVTError::Chain::unknownCriticalExtension};  // it may restrict a "good"; a "revoked" is valid in any case
    return verdict;
}
