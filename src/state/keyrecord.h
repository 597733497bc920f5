#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "cms/asn1/certificate.h"
#include "cms/asn1/time.h"
#include "cms/crypto/factory.h"
#include "cms/crypto/key.h"
#include "cms/crypto/secrets.h"
#include "cms/store/datastore.h"
#include "cms/trust/validation.h"
#include "state/forward.h"

// One own key with its certificate and everything else that handshakes need. All connections share the keys of a context. So after the init of the
// environment, these are read-only, except for certData.
class ZVTKeyRecord {
public:
    ZVTKeyRecord(const ZVTKeyCertItem& item, const ZVTString& label);
    ZVTKeyRecord(const ZVTKeyCertItem& item, const ZVTString& label, const ZVTPasswordEncryptor& password);

    ZVTString label, subjectDN;
    ZVTASNx509Certificate certificate;
    ZVTKRYKey privateKey;
    ZVTBuffer certChain;                   // chain form: u24 length and DER for each, leaf first, root included; empty: no certificate
    ZVTASNCertificateContainer builtPath;  // the certificates of certChain, decoded; the anchor first
    std::vector<ZVTString> chainSubjects;  // names of the chain, own name first
    std::int32_t keySizeInBits = 0;
    std::int32_t status = 0;                                   // 0: usable, else the reason why not; test it before use
    ZVTVariantTime notBefore, notAfter;                        // own certificate
    ZVTVariantTime caNotBefore, caNotAfter;                    // tightest span of its CAs
    ZVTPasswordEncryptor password;                             // of the store it came from
    const ZVTVALManager* validationManager = nullptr;          // as given to init_dataStore
    const ZVTKRYAlgorithmFactory* algorithmFactory = nullptr;  // as given to init_dataStore

    // Certificate information, created on first request, under a lock of its own.
    std::shared_ptr<CertDataArray> certData;
    std::mutex certDataLock;

    void init_dataStore(const ZVTVALManager* manager, const ZVTKRYAlgorithmFactory* factory);  // the result is in `status`
    void buildCertChain(const ZVTASNx509Certificate& certificate);
    bool getIsMyCertValid() const;
    bool isTakenByProvider() const;  // false under FIPS for a key that the provider will not sign with, such as a short one
    bool getIsPasswordValid(const char* text) const;
    ZVTKRYKey GetPublicKey() const;
    ZVTKRYKey GetPrivateKey() const;
    ZVTBuffer RSAPKCS1_EncryptWithPrivate(ZVTASNCBuffer data) const;
    ZVTBuffer RSAMD5_SignWithPrivate(ZVTASNCBuffer data) const;
};

using ZVTKeyVector = std::vector<std::unique_ptr<ZVTKeyRecord>>;
