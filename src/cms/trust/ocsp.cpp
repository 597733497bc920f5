#include "cms/trust/ocsp.h"

#include <openssl/ocsp.h>

#include "cms/asn1/utility.h"
#include "cms/base/errors.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"

namespace {
constexpr std::string_view nonceOID = "1.3.6.1.5.5.7.48.1.2", basicResponseOID = "1.3.6.1.5.5.7.48.1.1";
constexpr long clockSkew = 300;                 // seconds that the clocks of two machines may differ
constexpr long greatestAge = 7 * 24 * 60 * 60;  // seconds that a good answer counts when it names no end

using Basic = ZVTOwned<OCSP_BASICRESP, OCSP_BASICRESP_free>;

// The signer is the issuer, or a certificate that it signed for this purpose. Nobody else's roots count, so the issuer stands alone in the store.
bool isSignedFor(OCSP_BASICRESP* response, X509* issuer) {
    const ZVTOwned<X509_STORE, X509_STORE_free> store(X509_STORE_new());
    const auto freeStack = [](STACK_OF(X509) * stack) { sk_X509_free(stack); };
    const std::unique_ptr<STACK_OF(X509), decltype(freeStack)> signers(sk_X509_new_null(), freeStack);
    return store && signers && X509_STORE_add_cert(store.get(), issuer) == 1 && X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN) == 1 &&
           sk_X509_push(signers.get(), issuer) > 0 && OCSP_basic_verify(response, signers.get(), store.get(), 0) == 1;
}

// An answer names certificates by digests; SHA-1 is usual.
OCSP_SINGLERESP* findAnswer(OCSP_BASICRESP* response, X509* certificate, X509* issuer) {
    for (int hash : {2, 4}) {
        const EVP_MD* const digest = fetchedDigest(hash, false);
        const ZVTOwned<OCSP_CERTID, OCSP_CERTID_free> id(digest != nullptr ? OCSP_cert_to_id(digest, certificate, issuer) : nullptr);
        const int at = id ? OCSP_resp_find(response, id.get(), -1) : -1;
        if (at >= 0)
            return OCSP_resp_get0(response, at);
    }
    return nullptr;
}

bool hasOtherNonce(OCSP_BASICRESP* response, const ZVTASNx509Extensions* sent) {
    const ZVTASNx509Extension* const own = sent != nullptr ? ZVTASNUtility::getExtension(*sent, nonceOID) : nullptr;
    const int at = OCSP_BASICRESP_get_ext_by_NID(response, NID_id_pkix_OCSP_Nonce, -1);
    if (own == nullptr || at < 0)
        return false;
    const ASN1_OCTET_STRING* const theirs = X509_EXTENSION_get_data(OCSP_BASICRESP_get_ext(response, at));
    return !(ZVTASNCBuffer(ASN1_STRING_get0_data(theirs), static_cast<unsigned>(ASN1_STRING_length(theirs))) == ZVTASNCBuffer(own->extnValue));
}
}  // namespace

ZVTASNx509Extensions ZVTASNOcspRequest::generateRequestExtensions(const ZVTKRYAlgorithmFactory* f) const {
    ZVTASNx509Extensions extensions;
    if (generateNonce && nonceSize > 0) {
        ZVTASNx509Extension& nonce = *extensions.add_child();
        nonce.extnID = nonceOID;
        nonce.extnValue = ZVTASNUtility::getDEREncoding(ZVTASNOctetString(ZVTKRYUtility::generateRandomData(static_cast<unsigned>(nonceSize), f)));
    }
    return extensions;
}

int ZVTASNOcspResponse::validateNotRevoked(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                           const ZVTASNx509Extensions* sent) const {
    ZVTErrorQueueGuard guard;
    if (!responseBytes.is_present() || !responseStatus.is_present() || responseStatus.getNumber() != 0 ||
        !(responseBytes->responseType == basicResponseOID))
        return ZVTError::Chain::revocationUndetermined;
    if (certificate.getX509() == nullptr || issuer.getX509() == nullptr)
        return ZVTError::Chain::ocspNotAnswered;
    const ZVTASNCBuffer content = responseBytes->response;
    const unsigned char* at = content.getValue();
    const Basic response(d2i_OCSP_BASICRESP(nullptr, &at, static_cast<long>(content.getLength())));
    if (!response)
        return ZVTError::Chain::badEncoding;
    if (!isSignedFor(response.get(), issuer.getX509()))
        return ZVTError::Chain::badSignature;
    OCSP_SINGLERESP* const answer = findAnswer(response.get(), certificate.getX509(), issuer.getX509());
    if (answer == nullptr)
        return ZVTError::Chain::ocspNotAnswered;
    if (hasOtherNonce(response.get(), sent))
        return ZVTError::Chain::ocspWrongNonce;
    ASN1_GENERALIZEDTIME *thisUpdate = nullptr, *nextUpdate = nullptr;
    const int status = OCSP_single_get0_status(answer, nullptr, nullptr, &thisUpdate, &nextUpdate);
    const bool current = OCSP_check_validity(thisUpdate, nextUpdate, clockSkew, -1) == 1;
    switch (status) {
        case V_OCSP_CERTSTATUS_GOOD:
            if (current && nextUpdate == nullptr && OCSP_check_validity(thisUpdate, nullptr, clockSkew, greatestAge) != 1)
                return ZVTError::Chain::revocationUndetermined;
            return current ? ZVTError::Chain::good : ZVTError::Chain::ocspOldButGood;
        case V_OCSP_CERTSTATUS_REVOKED:
            return current ? ZVTError::Chain::revoked : ZVTError::Chain::ocspOldButRevoked;
        default:
            return ZVTError::Chain::revocationUndetermined;
    }
}
