/*
 * Builds DER-encoded OCSP requests from parts that the caller obtains separately: the identifier
 * of the certificate, the extensions, and the finished request made of both. OpenSSL computes the
 * identifier, and the ZVTASN types hold and encode everything else. If the settings contain a
 * signer, signing is the last step before the final encoding, since the signature covers all the
 * other content.
 */
#include "cms/revocation/ocsprequest.h"

#include <openssl/ocsp.h>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/encoded.h"
#include "cms/crypto/libcrypto.h"

namespace {

enum SigningHash { signMD5 = 1, signSHA1 = 2, signSHA256 = 4 };  // both enums have the factory's numbers
enum SigningKey { signRSA = 1, signDSA = 2, signECDSA = 3 };

// The three values must match: hash and key select the algorithm that signs, and the identifier
// announces it to the responder.
struct RequestSignature {
    SigningHash hash;
    SigningKey key;
    std::string_view identifier;
};

RequestSignature chooseSignature(const ZVTOcspSettings::Signer& signer) {
    switch (signer.key.getAlgorithm()) {
        case ZVTKRYKey::EC:
            return {signSHA256, signECDSA, ZVTASNOID::VALUE_EC_ecdsa_with_SHA256};
        case ZVTKRYKey::DSA:
            return {signSHA256, signDSA, ZVTASNOID::VALUE_SHA256WithDSASignature};
        default:
            // The MD5 setting matters only here; EC and DSA keys use SHA-256 regardless. Every
            // other key type is treated as RSA.
            if (signer.withMD5)
                return {signMD5, signRSA, ZVTASNOID::VALUE_MD5WithRSASignature};
            return {signSHA1, signRSA, ZVTASNOID::VALUE_SHA1WithRSASignature};
    }
}

void signRequest(ZVTASNOcspRequest& request, const ZVTOcspSettings::Signer& signer, const ZVTKRYAlgorithmFactory& factory) {
    const RequestSignature kind = chooseSignature(signer);
    const auto algorithm = factory.make_SignatureAlgorithm(kind.hash, kind.key, signer.key);
    if (!algorithm)
        throwError<ZVTKRYException>(ZVTError::notOffered, "The algorithm that signs requests is not offered");
    *request.tbsRequest.requestorName->directoryName = signer.certificate.subject();
    ZVTASNOcspSignature& signature = *request.optionalSignature;
    constexpr unsigned char asnNull[] = {0x05, 0x00};
    // RSA signature algorithms carry an explicit ASN.1 NULL as parameters (the bytes 05 00), while
    // DSA and ECDSA with SHA-256 leave the parameters out.
    signature.signatureAlgorithm = ZVTASNAlgorithmID(kind.identifier, kind.key == signRSA ? ZVTASNCBuffer(asnNull, sizeof asnNull) : ZVTASNCBuffer());
    // Signs the encoding of tbsRequest as it is now, including the requestor name set above. Any
    // later change to tbsRequest would invalidate the signature.
    signature.signature = algorithm->sign(ZVTASNUtility::getDEREncoding(request.tbsRequest));
    *signature.certs->add_child() = signer.certificate;
}

}  // namespace

// SHA-1 only identifies the issuer here. It is the one digest that every responder accepts.
ZVTASNOcspRequestCertID zvtGetOcspCertID(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer) {
    const ZVTErrorQueueGuard guard;
    const ZVTOwned<OCSP_CERTID, OCSP_CERTID_free> made(OCSP_cert_to_id(fetchedDigest(signSHA1, false), certificate.getX509(), issuer.getX509()));
    // A failure to make the identifier and a failure to encode it both give an empty buffer, so
    // the one check below handles both. The DER form then carries the value from OpenSSL's type to
    // ZVTASNOcspRequestCertID.
    const ZVTBuffer der = made ? zvtEncode(made.get(), i2d_OCSP_CERTID) : ZVTBuffer();
    checkCrypto<ZVTKRYException>(!der.empty(), ZVTError::cryptoFailed, "No identifier for an OCSP request");
    ZVTASNOcspRequestCertID id;
    ZVTASNUtility::setDEREncoding(id, der);
    return id;
}

ZVTASNx509Extensions zvtGetOcspExtensions(const ZVTOcspSettings& settings) {
    // A temporary request that only serves to generate the extensions; zvtMakeOcspRequest copies
    // them into the real one.
    ZVTASNOcspRequest request;
    request.generateNonce = settings.generateNonce;
    // A size of 0 keeps the default of the request class.
    if (settings.nonceSize != 0)
        request.nonceSize = settings.nonceSize;
    return request.generateRequestExtensions(&settings.factory);
}

ZVTBuffer zvtMakeOcspRequest(const ZVTASNOcspRequestCertID& id, const ZVTASNx509Extensions& extensions, const ZVTOcspSettings& settings) {
    ZVTASNOcspRequest request;
    request.tbsRequest.requestList.add_child()->reqCert = id;
    for (const ZVTASNx509Extension& extension : extensions)
        *request.tbsRequest.requestExtensions->add_child() = extension;
    // Must follow the identifier and the extensions, as both are part of what is signed.
    if (settings.signer)
        signRequest(request, *settings.signer, settings.factory);
    return ZVTASNUtility::getDEREncoding(request);
}
