/*
 * Performs RSA operations through the crypto library and reports failures as return codes. Each
 * function hands its work as a lambda to store, which runs it in an exception frame. Signing uses
 * the connection's own key record, while encryption and verification take a public key from the
 * caller.
 */
#include "certificate/rsa.h"

#include "certificate/keys.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "state/frame.h"

namespace {

// Stores the result of `make`, unless it throws.
template <class Result, class Make>
int store(const char* name, Result& result, Make&& make) {
    // The assignment comes after make has returned, so the output keeps its old value if make
    // throws.
    return exceptionFrame(name, [&] {
        result = make();
        return 0;
    });
}

const ZVTKeyRecord& ownKey(const SSLHandle& engine) {
    if (engine.localKeyRecord == nullptr)
        throwError(ZVTError::missingObject, "no own key");
    return *engine.localKeyRecord;
}

}  // namespace

int cms_encryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTBuffer& encrypted) {
    return store("cms_encryptData_RSAPKCS", encrypted,
                 [&] { return ZVTKRYUtility::encryptData_RSAPKCS(publicKey, data, &context.algorithmFactory); });
}

int cms_signDataWithPrivate_MD5WithRSA(const SSLHandle& own, ZVTASNCBuffer data, ZVTBuffer& signature) {
    return store("cms_signDataWithPrivate_MD5WithRSA", signature, [&] { return ownKey(own).RSAMD5_SignWithPrivate(data); });
}

int cms_verifyData_MD5WithRSA(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTASNCBuffer signature, bool& verified) {
    return store("cms_verifyData_MD5WithRSA", verified,
                 [&] { return ZVTKRYUtility::verifyData_MD5WithRSA(publicKey, data, signature, &context.algorithmFactory); });
}

int cms_createPublicKey(ZVTASNCBuffer modulus, ZVTASNCBuffer exponent, ZVTKRYKey& key) {
    return store("cms_createPublicKey", key, [&] {
        ZVTASNRSAPublicKey numbers;
        // The input has no sign, but a DER INTEGER does: a modulus whose first byte is 0x80 or
        // more needs a leading zero byte, or it would read as negative.
        numbers.modulus = ZVTASNInteger::fromUnsigned(modulus);
        numbers.publicExponent = ZVTASNInteger::fromUnsigned(exponent);
        // An RSA algorithm identifier carries an explicit NULL as its parameters, not an absent
        // field.
        ZVTASNNull null;
        null.set();
        ZVTASNSubjectPublicKeyInfo info;
        info.algorithm = ZVTASNAlgorithmID(ZVTASNOID::VALUE_RSA, ZVTASNUtility::getDEREncoding(null));
        info.subjectPublicKey = ZVTASNUtility::getDEREncoding(numbers);
        return ZVTKRYKey(info);
    });
}
