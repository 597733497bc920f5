#pragma once

#include <map>
#include <memory>

#include "cms/base/text.h"
#include "cms/crypto/algorithms.h"
#include "cms/crypto/secrets.h"

struct ZVTKRYAttachInfo {
    enum Kind { QOR, QORFIPS, BSAFE, NCIPHER, RAINBOW };
    struct MSCNG {  // the application can set and read these, but nothing uses them
        ZVTBuffer cryptoProvider, storageProvider;
        ZVTPasswordEncryptor pin;
        bool smartcardSelect = false;
    };
};

template <class T>
using Made = std::unique_ptr<T>;  // null: no provider offers it

// Creates algorithm objects. A factory is a value; once set up, all threads may share it.
class ZVTKRYAlgorithmFactory {
public:
    // QOR is libcrypto with its usual providers, and always succeeds. QORFIPS restricts this factory to the FIPS provider, and throws notSupported if
    // that cannot be used. All other kinds always throw notSupported.
    ZVTKRYAlgorithmFactory* attachImpl(ZVTKRYAttachInfo::Kind kind);  // returns this factory; do not free it
    void attachImpl(std::shared_ptr<const ZVTKRYAccelerator> device) { d_accelerator = std::move(device); }
    const ZVTKRYAccelerator* getAccelerator() const { return d_accelerator.get(); }  // null: none
    void setTDEAKeyCheck(bool on) { d_tdeaKeyCheck = on; }                           // refuses 3DES keys with two equal parts
    bool isFips() const { return d_fips; }
    std::map<ZVTString, ZVTString> getLastImplHandlerMap() const;  // who does the work: "AES-GCM" -> "default"

    // The key's algorithm number and length select the cipher: RC4, or RC2, DES, 3DES and AES in CBC mode. Throws badKey if no cipher fits.
    Made<ZVTKRYEncryptionAlgorithm> make_EncryptionAlgorithm(const ZVTKRYKey& key, ZVTASNCBuffer iv = {}) const;
    Made<ZVTKRYDecryptionAlgorithm> make_DecryptionAlgorithm(const ZVTKRYKey& key, ZVTASNCBuffer iv = {}) const;

    Made<ZVTKRYAEADEncryptionAlgorithm> make_AESGCM_EncryptionAlgorithm(const ZVTKRYKey& key) const;
    Made<ZVTKRYAEADDecryptionAlgorithm> make_AESGCM_DecryptionAlgorithm(const ZVTKRYKey& key) const;
    Made<ZVTKRYAEADEncryptionAlgorithm> make_CHACHA20POLY1305_EncryptionAlgorithm(const ZVTKRYKey& key) const;
    Made<ZVTKRYAEADDecryptionAlgorithm> make_CHACHA20POLY1305_DecryptionAlgorithm(const ZVTKRYKey& key) const;
    Made<ZVTKRYAEADEncryptionAlgorithm> make_AESCCM_EncryptionAlgorithm(const ZVTKRYKey& key, int tagLength) const;
    Made<ZVTKRYAEADDecryptionAlgorithm> make_AESCCM_DecryptionAlgorithm(const ZVTKRYKey& key, int tagLength) const;

    Made<ZVTKRYDigestAlgorithm> make_DigestAlgorithm(int hash) const;  // hash: see make_SignatureAlgorithm
    Made<ZVTKRYDigestAlgorithm> make_MD5_DigestAlgorithm() const;
    Made<ZVTKRYDigestAlgorithm> make_SHA1_DigestAlgorithm() const;
    Made<ZVTKRYDigestAlgorithm> make_SHA256_DigestAlgorithm() const;
    Made<ZVTKRYDigestAlgorithm> make_SHA384_DigestAlgorithm() const;
    Made<ZVTKRYDigestAlgorithm> make_MD5_KeyedDigestAlgorithm(ZVTASNCBuffer key) const;  // HMAC
    Made<ZVTKRYDigestAlgorithm> make_SHA1_KeyedDigestAlgorithm(ZVTASNCBuffer key) const;
    Made<ZVTKRYDigestAlgorithm> make_SHA256_KeyedDigestAlgorithm(ZVTASNCBuffer key) const;
    Made<ZVTKRYDigestAlgorithm> make_SHA384_KeyedDigestAlgorithm(ZVTASNCBuffer key) const;

    // hash: 1 MD5, 2 SHA-1, 3 SHA-224, 4 SHA-256, 5 SHA-384, 6 SHA-512. signature: 1 RSA, 2 DSA, 3 ECDSA.
    Made<ZVTKRYSignatureAlgorithm> make_SignatureAlgorithm(int hash, int signature, const ZVTKRYKey& privateKey) const;
    Made<ZVTKRYVerificationAlgorithm> make_VerificationAlgorithm(int hash, int signature, const ZVTKRYKey& publicKey) const;

    Made<ZVTKRYPublicKeyGenAlgorithm> make_DH_PublicKeyGenAlgorithm(const ZVTASNDHParms& group) const;
    Made<ZVTKRYPublicKeyGenAlgorithm> make_ECDHE_PublicKeyGenAlgorithm(const ZVTASNECParameters& curve) const;
    Made<ZVTKRYKEMAlgorithm> make_Kyber_KEMAlgorithm(const ZVTASNKyberParms& parms) const;  // only 1024; not under FIPS

    Made<ZVTKRYCompressionAlgorithm> make_deflate_CompressionAlgorithm() const;
    Made<ZVTKRYDecompressionAlgorithm> make_deflate_DecompressionAlgorithm() const;

private:
    std::shared_ptr<const ZVTKRYAccelerator> d_accelerator;
    bool d_fips = false;
    bool d_tdeaKeyCheck = false;
};
using ZVTKRYCompositeAlgorithmFactory = ZVTKRYAlgorithmFactory;
