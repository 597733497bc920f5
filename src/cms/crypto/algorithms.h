#pragma once

#include <functional>
#include <span>

#include "cms/crypto/accelerator.h"
#include "cms/crypto/handles.h"
#include "cms/crypto/key.h"

class ZVTKRYAEADContext;
class ZVTKRYAlgorithmFactory;

// ZVTKRYAlgorithmFactory creates most of these objects, ready for use. Each object may be used by one thread at a time.
//
// Each record passes through seal, open, the ...InPlace pair or finish(value). Their contexts are set up once, with the key, so these calls
// allocate no memory, except in FIPS mode and with an accelerator.

// Stream and CBC ciphers. The output always has the length of the input: there is no padding, and nothing is held back. CBC needs whole blocks;
// otherwise it throws cryptoFailed.
class ZVTKRYCipherAlgorithm {
public:
    void updateInPlace(std::span<unsigned char> data);   // the state continues from call to call
    void processInPlace(std::span<unsigned char> data);  // starts from the initial IV
    ZVTBuffer update(ZVTASNCBuffer data);
    void accelerate(ZVTKRYAcceleratedCipher device) { d_device = std::move(device); }

protected:
    ZVTKRYCipherAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv, bool decrypts);

private:
    ZVTHandle<EVP_CIPHER_CTX> d_context;
    ZVTKRYAcceleratedCipher d_device;
    ZVTBuffer d_key;  // kept for ciphers without an IV, which can only restart from their key
    ZVTBuffer d_iv;
    unsigned d_blockSize;
    bool d_decrypts;

    void restart();
    bool updateOnDevice(std::span<unsigned char> data);
    ZVTBuffer copyOf(ZVTASNCBuffer data) const;
};
class ZVTKRYEncryptionAlgorithm : public ZVTKRYCipherAlgorithm {
public:
    ZVTKRYEncryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv);
};
class ZVTKRYDecryptionAlgorithm : public ZVTKRYCipherAlgorithm {  // its buffers are marked sensitive
public:
    ZVTKRYDecryptionAlgorithm(ZVTHandle<EVP_CIPHER_CTX> context, ZVTASNCBuffer key, ZVTASNCBuffer iv);
};

// Authenticated ciphers. Nonces have 12 bytes; the tag follows the text.
class ZVTKRYAEADEncryptionAlgorithm {
public:
    explicit ZVTKRYAEADEncryptionAlgorithm(std::unique_ptr<ZVTKRYAEADContext> context);
    ~ZVTKRYAEADEncryptionAlgorithm();
    void accelerate(ZVTKRYAcceleratedCipher device) { d_device = std::move(device); }
    // Replaces the text with ciphertext, and fills the last bytes with the tag. The first bytes of the text may be passed separately in `head`, which
    // saves copying them.
    void seal(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad, ZVTASNCBuffer head = {});
    ZVTBuffer process(ZVTASNCBuffer nonce, ZVTASNCBuffer data, ZVTASNCBuffer aad);  // ciphertext, then tag

private:
    std::unique_ptr<ZVTKRYAEADContext> d_context;
    ZVTKRYAcceleratedCipher d_device;
    unsigned d_tagLength;
};
class ZVTKRYAEADDecryptionAlgorithm {
public:
    explicit ZVTKRYAEADDecryptionAlgorithm(std::unique_ptr<ZVTKRYAEADContext> context);
    ~ZVTKRYAEADDecryptionAlgorithm();
    void accelerate(ZVTKRYAcceleratedCipher device) { d_device = std::move(device); }
    // Returns false if the data is forged or shorter than a tag; the text is wiped then. The first bytes of the text may be written to `head`
    // instead, which saves copying them. Their ciphertext then stays in textAndTag.
    [[nodiscard]] bool open(ZVTASNCBuffer nonce, std::span<unsigned char> textAndTag, ZVTASNCBuffer aad, std::span<unsigned char> head = {}) noexcept;
    // The first `length` bytes of `room`, for use as the head. Empty if it does not fit, or if the text has to be opened in place.
    std::span<unsigned char> placeHead(std::span<unsigned char> room, std::size_t length, std::size_t textLength) const;
    ZVTBuffer process(ZVTASNCBuffer nonce, ZVTASNCBuffer data, ZVTASNCBuffer aad);  // throws badPadding

private:
    std::unique_ptr<ZVTKRYAEADContext> d_context;
    ZVTKRYAcceleratedCipher d_device;
    unsigned d_tagLength;
};

class ZVTKRYDigestAlgorithm {  // a digest, or an HMAC when made with a key
public:
    class Engine;
    explicit ZVTKRYDigestAlgorithm(std::unique_ptr<Engine> engine);
    ~ZVTKRYDigestAlgorithm();
    unsigned getLength() const { return d_length; }
    void init();  // discards everything absorbed so far
    void update(ZVTASNCBuffer data);
    ZVTBuffer finish();                 // then ready for the next value, without init
    void finish(unsigned char* value);  // writes getLength() bytes
    ZVTBuffer process(ZVTASNCBuffer data);

private:
    std::unique_ptr<Engine> d_engine;
    unsigned d_length;
};

// Signing and verifying include the hashing of the data. RSA uses PKCS#1 v1.5; signatures of DSA and ECDSA are two numbers in DER.
class ZVTKRYSignatureAlgorithm {
public:
    ZVTKRYSignatureAlgorithm(const EVP_MD* digest, const ZVTKRYKey& privateKey, bool fips) : d_digest(digest), d_key(privateKey), d_fips(fips) {}
    ZVTBuffer sign(ZVTASNCBuffer data);

private:
    const EVP_MD* d_digest;
    ZVTKRYKey d_key;
    bool d_fips;
};
class ZVTKRYVerificationAlgorithm {
public:
    ZVTKRYVerificationAlgorithm(const EVP_MD* digest, const ZVTKRYKey& publicKey, bool fips) : d_digest(digest), d_key(publicKey), d_fips(fips) {}
    [[nodiscard]] bool verify(ZVTASNCBuffer data, ZVTASNCBuffer signature);  // false also if malformed; throws for an unusable key

private:
    const EVP_MD* d_digest;
    ZVTKRYKey d_key;
    bool d_fips;
};

class ZVTKRYPublicKeyGenAlgorithm {
public:
    using Elsewhere = std::function<ZVTHandle<EVP_PKEY>()>;  // returns null to leave it to libcrypto
    ZVTKRYPublicKeyGenAlgorithm(std::shared_ptr<EVP_PKEY_CTX> context, Elsewhere elsewhere = {})
        : d_context(std::move(context)), d_elsewhere(std::move(elsewhere)) {}
    ZVTKRYKeyPair generate();

private:
    std::shared_ptr<EVP_PKEY_CTX> d_context;  // some are borrowed from a shelf
    Elsewhere d_elsewhere;
};
class ZVTKRYPublicKeyComputeAlgorithm {
public:
    ZVTKRYPublicKeyComputeAlgorithm(const ZVTKRYKey& peer, bool fips) : d_peer(peer), d_fips(fips) {}
    ZVTKRYKey compute(const ZVTKRYKey& ownPrivate);  // the shared secret

private:
    ZVTKRYKey d_peer;
    bool d_fips;
};

// The state of the compression continues from call to call. The output of each call can be decompressed immediately.
class ZVTKRYCompressionAlgorithm {
public:
    ZVTKRYCompressionAlgorithm();
    ~ZVTKRYCompressionAlgorithm();
    ZVTBuffer update(ZVTASNCBuffer data);

private:
    struct Stream;
    std::unique_ptr<Stream> d_stream;
};
class ZVTKRYDecompressionAlgorithm {
public:
    ZVTKRYDecompressionAlgorithm();
    ~ZVTKRYDecompressionAlgorithm();
    ZVTBuffer update(ZVTASNCBuffer data, unsigned limit);  // throws outOfRange above the limit, cryptoFailed for damaged data

private:
    struct Stream;
    std::unique_ptr<Stream> d_stream;
};

// Key encapsulation: one side publishes a key and decapsulates once, the other side encapsulates. Throws badPeerKey for a bad value of the peer.
class ZVTKRYKEMAlgorithm {
public:
    virtual ~ZVTKRYKEMAlgorithm() = default;
    virtual ZVTKRYKey getPublicKey() = 0;                         // creates the key pair
    virtual ZVTBuffer encapsulate(const ZVTKRYKey& peerKey) = 0;  // the ciphertext for the peer
    virtual void decapsulate(ZVTASNCBuffer ciphertext) = 0;
    virtual ZVTKRYKey getSharedSecret() const = 0;
};
