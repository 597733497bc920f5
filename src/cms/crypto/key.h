#pragma once

#include <functional>
#include <memory>

#include "cms/asn1/certificate.h"
#include "cms/crypto/handles.h"

class ZVTKRYPrivateKey;

// A key of any kind. It is a value: copies share the immutable key behind it, so all threads may use it.
class ZVTKRYKey {
public:
    enum Type { none = 0, publicKey = 1, privateKey = 2, secretKey = 3 };
    enum Algorithm {
        unknown = 0,
        RSA = 1,
        DSA = 2,
        DH = 3,
        DES = 4,
        EC = 5,
        TDEA = 6,
        RC2 = 7,
        RC4 = 8,
        AES = 9,
        ChaCha20 = 11,
        KEM = 12,
        Dilithium = 13
    };
    enum Format { raw = 1, spki = 3, pkcs8 = 4, token = 5, rawKEM = 8 };

    ZVTKRYKey();  // empty; assign one to clear a key
    ZVTKRYKey(int type, int algorithm, int format, ZVTASNCBuffer blob);
    explicit ZVTKRYKey(const ZVTASNSubjectPublicKeyInfo& spki);
    explicit ZVTKRYKey(const ZVTASNx509Certificate& certificate);  // its public key, shared with the decoded certificate
    explicit ZVTKRYKey(const ZVTASNPrivateKeyInfo& info);
    ZVTKRYKey(int type, ZVTHandle<EVP_PKEY> handle);                                          // type: publicKey or privateKey
    ZVTKRYKey(const ZVTKRYKey& publicHalf, std::shared_ptr<const ZVTKRYPrivateKey> onToken);  // getHandle returns the public key

    bool empty() const;
    int getType() const;
    int getAlgorithm() const;
    int getFormat() const;
    const ZVTBuffer& getKeyBlob() const;  // DER or raw, depending on the format; sensitive unless public
    ZVTBuffer getPublicValue() const;     // of a public key, as on the wire
    int getKeySizeInBits() const;         // P-521 counts as 512; 0 if libcrypto does not support the key

    // The libcrypto object of the key, decoded on the first call; null if that fails. It lives as long as this key.
    EVP_PKEY* getHandle() const;
    // A context for one way of signing with this key, to be copied for each use. `prepare` creates it once for each way. It lives as long as the key.
    const EVP_MD_CTX* getSigningContext(const ZVTString& way, const std::function<ZVTHandle<EVP_MD_CTX>()>& prepare) const;

private:
    friend class ZVTKRYPrivateKey;
    struct State;
    std::shared_ptr<const State> d_state;

    std::shared_ptr<const ZVTKRYPrivateKey> getTokenKey() const;  // null for a key in memory
};

class ZVTKRYKeyPair {
public:
    ZVTKRYKeyPair() = default;  // two empty keys
    ZVTKRYKeyPair(const ZVTKRYKey& publicKey, const ZVTKRYKey& privateKey) : d_publicKey(publicKey), d_privateKey(privateKey) {}
    const ZVTKRYKey& getPublicKey() const { return d_publicKey; }
    const ZVTKRYKey& getPrivateKey() const { return d_privateKey; }

private:
    ZVTKRYKey d_publicKey, d_privateKey;
};
