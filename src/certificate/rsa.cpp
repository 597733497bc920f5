#include "certificate/rsa.h"

#include "certificate/keys.h"
#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/utility.h"
#include "state/frame.h"

namespace {

// Stores what `make` answers, unless it throws.
template <class Result, class Make>
int store(const char* name, Result& result, Make&& make) {
    return exceptionFrame(name, [&] {
        result = make();
        return 0;
    });
}

const ZVTKeyRecord& ownKey(const SSLHandle& handle) {
    if (handle.localKeyRecord == nullptr)
        throwError(ZVTError::missingObject, "no own key");
    return *handle.localKeyRecord;
}

}  // namespace

int cms_encryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer data, ZVTBuffer& encrypted) {
    return store("cms_encryptData_RSAPKCS", encrypted,
                 [&] { return ZVTKRYUtility::encryptData_RSAPKCS(publicKey, data, &context.algorithmFactory); });
}

int cms_decryptDataWithPrivate_RSAPKCS(const SSLHandle& own, bool useTemporaryKey, ZVTASNCBuffer encrypted, ZVTBuffer& data) {
    return store("cms_decryptDataWithPrivate_RSAPKCS", data, [&] {
        const ZVTKRYKey* temporary = nullptr;
        if (useTemporaryKey) {
            if (!own.temporaryRsaKey)
                throwError(ZVTError::missingObject, "no temporary key was announced");
            temporary = &own.temporaryRsaKey->privateKey;
        }
        return ownKey(own).RSAPKCS1_DecryptWithPrivate(encrypted, temporary);
    });
}

int cms_decryptDataWithPrivate_RSAPKCS(const SSLHandle& own, bool useTemporaryKey, ZVTASNCBuffer encrypted, zvtsslData& data) {
    ZVTBuffer decrypted;
    const int result = cms_decryptDataWithPrivate_RSAPKCS(own, useTemporaryKey, encrypted, decrypted);
    if (result == 0)
        data = zvtsslData(decrypted);
    return result;
}

int cms_encryptDataWithPrivate_RSAPKCS(const SSLHandle& own, ZVTASNCBuffer hash, ZVTBuffer& signature) {
    return store("cms_encryptDataWithPrivate_RSAPKCS", signature, [&] { return ownKey(own).RSAPKCS1_EncryptWithPrivate(hash); });
}

int cms_decryptData_RSAPKCS(const ZVTContext& context, const ZVTKRYKey& publicKey, ZVTASNCBuffer signature, ZVTBuffer& hash) {
    return store("cms_decryptData_RSAPKCS", hash,
                 [&] { return ZVTKRYUtility::decryptData_RSAPKCS(publicKey, signature, &context.algorithmFactory); });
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
        numbers.modulus = ZVTASNInteger::fromUnsigned(modulus);
        numbers.publicExponent = ZVTASNInteger::fromUnsigned(exponent);
        ZVTASNNull null;
        null.set();
        ZVTASNSubjectPublicKeyInfo info;
        info.algorithm = ZVTASNAlgorithmID(ZVTASNOID::VALUE_RSA, ZVTASNUtility::getDEREncoding(null));
        info.subjectPublicKey = ZVTASNUtility::getDEREncoding(numbers);
        return ZVTKRYKey(info);
    });
}
