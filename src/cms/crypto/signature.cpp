// Signatures and the RSA operations.

#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "cms/asn1/utility.h"
#include "cms/base/certificatelibrary.h"
#include "cms/base/seeds.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/privatekey.h"
#include "cms/crypto/utility.h"

namespace {
using Factory = ZVTKRYUtility::Factory;
using View = ZVTASNCBuffer;
using ZVTKRYUtility::orDefault;

// The handle is borrowed: callers in these functions pass it on and do not free it.
EVP_PKEY* usableKey(const ZVTKRYKey& key) {
    EVP_PKEY* const handle = key.getHandle();
    if (handle == nullptr)
        throwError<ZVTKRYException>(ZVTError::badKey, "The key is empty, damaged or unknown");
    return handle;
}

EVP_PKEY* keyForSignature(int signature, const ZVTKRYKey& key) {
    // The index is the signature number: 1 RSA, 2 DSA, 3 ECDSA. The caller must have checked the
    // range, as makeSigner does.
    static constexpr int algorithms[] = {ZVTKRYKey::unknown, ZVTKRYKey::RSA, ZVTKRYKey::DSA, ZVTKRYKey::EC};
    EVP_PKEY* const handle = usableKey(key);
    if (key.getAlgorithm() != algorithms[signature])
        throwError<ZVTKRYException>(ZVTError::badKey, "The key is of another kind than the signature");
    return handle;
}

EVP_PKEY* dilithiumKey(const ZVTKRYKey& key, Factory f) {
    // The mode is tested before the key, so under FIPS even a key of another kind is reported as
    // notOffered.
    if (orDefault(f).isFips())
        throwError<ZVTKRYException>(ZVTError::notOffered, "The FIPS provider does not offer Dilithium");
    if (key.getAlgorithm() != ZVTKRYKey::Dilithium)
        throwError<ZVTKRYException>(ZVTError::badKey, "Not a Dilithium key");
    return usableKey(key);
}

using Pss = ZVTKRYPrivateKey::Pss;

// The names are stored in the returned struct, so a pointer from c_str() lasts only as long as the
// Pss it came from.
Pss readPss(const ZVTASNRSASSAPssParms& parms) {
    Pss pss;
    ZVTASNUtility::readPSSParams(parms, pss.hash, pss.maskHash, pss.saltLength);
    return pss;
}

// RSA uses PKCS#1 v1.5 unless PSS parameters are given.
bool applyPss(const Pss* pss, EVP_PKEY_CTX* context) {
    // The order matters: libcrypto accepts a salt length and a mask hash only after the padding
    // has been set to PSS. The first call that fails ends the chain.
    return pss == nullptr ||
           (EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING) == 1 && EVP_PKEY_CTX_set_rsa_pss_saltlen(context, pss->saltLength) == 1 &&
            EVP_PKEY_CTX_set_rsa_mgf1_md_name(context, pss->maskHash.c_str(), nullptr) == 1);
}

// A context for a single signature. Without this flag, libcrypto would first copy the context, so that more data could follow.
ZVTHandle<EVP_MD_CTX> contextForOne() {
    // Null for lack of memory is passed on, and both callers test for it before they use the
    // context.
    ZVTHandle<EVP_MD_CTX> context(EVP_MD_CTX_new());
    if (context)
        EVP_MD_CTX_set_flags(context.get(), EVP_MD_CTX_FLAG_FINALISE);
    return context;
}

void demandSigning(bool succeeded) {
    checkCrypto<ZVTKRYException>(succeeded, ZVTError::cryptoFailed, "Signing failed");
}

// A null digest leaves the choice of the hash to the key, as Dilithium and canSign need it. The
// options belong to the context, so they are not freed separately.
ZVTHandle<EVP_MD_CTX> prepareSigning(EVP_PKEY* key, const char* digest, bool fips, const Pss* pss) {
    ZVTHandle<EVP_MD_CTX> context = contextForOne();
    EVP_PKEY_CTX* options = nullptr;
    demandSigning(context && EVP_DigestSignInit_ex(context.get(), &options, digest, cryptoLibrary(fips), providerQuery(fips), key, nullptr) == 1 &&
                  applyPss(pss, options));
    return context;
}

// Uses up the context, so each call needs a new one or a copy.
ZVTBuffer signIn(EVP_MD_CTX* context, EVP_PKEY* key, View data) {
    zvtRenewSeeds();
    ZVTBuffer signature;
    // The exact length is known only after signing. An ECDSA signature on P-256 takes up to 72
    // bytes, but often 70 or 71, because DER drops leading zeros. The rest is cut off below.
    signature.resize(static_cast<unsigned>(EVP_PKEY_get_size(key)));  // at most
    std::size_t length = signature.getLength();
    demandSigning(EVP_DigestSign(context, signature.getValue(), &length, data.getValue(), data.getLength()) == 1);
    // As a std::size_t, -1 is the largest value, so this comparison catches it before the cast to
    // unsigned could hide it.
    demandSigning(length <= signature.getLength());  // without memory to encode an ECDSA signature, libcrypto reports success and a length of -1
    signature.truncate(static_cast<unsigned>(length));
    return signature;
}

// Setting up a context takes dozens of locks that all threads share; copying one takes none. So the key keeps a context for each way of signing, and
// each signature uses a copy.
ZVTBuffer sign(const ZVTKRYKey& key, const char* digest, View data, bool fips, const Pss* pss) {
    ZVTErrorQueueGuard guard;
    EVP_PKEY* const handle = usableKey(key);
    // This name must contain everything that prepareSigning puts into a context, or two ways of
    // signing would share one. SHA2-256 under FIPS with PSS and a salt of 32 bytes gives "SHA2-256
    // fips SHA2-256 32". A new option has to be added here too.
    ZVTString way = digest;
    if (fips)
        way += " fips";
    if (pss != nullptr)
        way.append(" ").append(pss->maskHash).append(" ").append(std::to_string(pss->saltLength));
    // The prepared context stays with the key and is only read here. Signing in it directly would
    // use it up for later signatures.
    const EVP_MD_CTX* const prepared = key.getSigningContext(way, [&] { return prepareSigning(handle, digest, fips, pss); });
    const ZVTHandle<EVP_MD_CTX> context(EVP_MD_CTX_new());
    demandSigning(context && EVP_MD_CTX_copy_ex(context.get(), prepared) == 1);
    return signIn(context.get(), handle, data);
}

// A key that cannot do this kind of verification throws, while a signature that does not match
// returns false. Callers rely on this difference.
bool verify(EVP_PKEY* key, const char* digest, View data, View signature, bool fips, const Pss* pss = nullptr) {
    ZVTErrorQueueGuard guard;
    const ZVTHandle<EVP_MD_CTX> context = contextForOne();
    EVP_PKEY_CTX* options = nullptr;
    // Without FIPS, the library depends on the key, unlike in prepareSigning, which takes
    // cryptoLibrary in both modes.
    OSSL_LIB_CTX* const library = fips ? cryptoLibrary(true) : libraryOfKey(key);
    checkCrypto<ZVTKRYException>(context &&
                                     EVP_DigestVerifyInit_ex(context.get(), &options, digest, library, providerQuery(fips), key, nullptr) == 1 &&
                                     applyPss(pss, options),
                                 ZVTError::badKey, "The key cannot verify this signature");
    // Only 1 means a match. libcrypto returns 0 or a negative number for other outcomes, and a
    // negative number would count as true if it were merely converted to bool.
    return !signature.empty() && EVP_DigestVerify(context.get(), signature.getValue(), signature.getLength(), data.getValue(), data.getLength()) == 1;
}

const ZVTKRYKey& rsaKey(const ZVTKRYKey& key) {
    // Called for its exception: an empty or damaged key is reported as such and not as one of
    // another kind.
    usableKey(key);
    if (key.getAlgorithm() != ZVTKRYKey::RSA)
        throwError<ZVTKRYException>(ZVTError::badKey, "Not an RSA key");
    return key;
}

// Runs one RSA operation of libcrypto with its padding. The result is never longer than the key.
template <class Initialise, class Operation>
ZVTBuffer runRSA(const ZVTKRYKey& key, int padding, View data, bool fips, int failure, Initialise initialise, Operation operation) {
    ZVTErrorQueueGuard guard;
    zvtRenewSeeds();
    EVP_PKEY* const handle = rsaKey(key).getHandle();
    ZVTHandle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_pkey(cryptoLibrary(fips), handle, providerQuery(fips)));
    // The initialiser has to run first, because it selects the operation for which the padding is
    // then set.
    checkCrypto<ZVTKRYException>(context && initialise(context.get()) == 1 && EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) == 1,
                                 ZVTError::badKey, "The key does not serve this operation");
    ZVTBuffer result;
    // The result may be a decrypted secret, so the buffer is marked before anything is written to
    // it.
    result.setSensitiveData();
    result.resize(static_cast<unsigned>(EVP_PKEY_get_size(handle)));
    // On input this is the room in the buffer, on output the length of the result. With a 2048-bit
    // key the room is 256 bytes; if a 32-byte session key is decrypted, the buffer is cut to 32.
    std::size_t length = result.getLength();
    checkCrypto<ZVTKRYException>(operation(context.get(), result.getValue(), &length, data.getValue(), data.getLength()) == 1, failure,
                                 "RSA operation failed");
    result.truncate(static_cast<unsigned>(length));
    return result;
}

// libcrypto verifies a certificate in the context in which it was decoded, so it is decoded again in that of the FIPS provider.
bool verifyUnderFips(const ZVTASNx509Certificate& certificate, EVP_PKEY* issuerKey) {
    // d2i_X509 advances the pointer it is given, so it gets this local one.
    const unsigned char* at = certificate.getDER().getValue();
    X509* again = X509_new_ex(cryptoLibrary(true), providerQuery(true));
    // Given an existing object, d2i_X509 decodes into it, which keeps the library and query set
    // above. If decoding fails, it frees that object and sets the pointer to null. Ownership is
    // therefore taken only afterwards: an owner created earlier would free the object a second
    // time.
    const bool isRead = again != nullptr && d2i_X509(&again, &at, static_cast<long>(certificate.getDER().getLength())) != nullptr;
    const ZVTOwned<X509, X509_free> owned(again);
    return isRead && X509_verify(again, issuerKey) == 1;
}

// Serves keys whose handle is in memory. Hashing signatures go to the function above with its kept
// contexts; the bare RSA operations differ only in padding, libcrypto calls and the error code for
// failure.
class MemoryKey final : public ZVTKRYPrivateKey {
public:
    explicit MemoryKey(const ZVTKRYKey& key) : d_key(key) {}

    // The :: is needed, since the plain name would find this member.
    ZVTBuffer sign(const char* hash, const Pss* pss, View data, bool fips) const override { return ::sign(d_key, hash, data, fips, pss); }
    ZVTBuffer signUnhashed(View data, bool fips) const override {
        // No digest is set in the context, so libcrypto pads the data as it is and adds no
        // identifier of a hash.
        return runRSA(d_key, RSA_PKCS1_PADDING, data, fips, ZVTError::cryptoFailed, EVP_PKEY_sign_init, EVP_PKEY_sign);
    }
    ZVTBuffer decrypt(View data, bool fips) const override {
        return runRSA(d_key, RSA_PKCS1_PADDING, data, fips, ZVTError::badPadding, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt);
    }
    bool offersWholeBlock() const override { return true; }
    ZVTBuffer decryptWholeBlock(View data, bool fips) const override {
        // Without padding to remove, the result has the full length of the modulus, leading zeros
        // included: 256 bytes for a 2048-bit key. Wrong padding causes no error here, so the
        // caller can treat it just like correct padding.
        return runRSA(d_key, RSA_NO_PADDING, data, fips, ZVTError::cryptoFailed, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt);
    }
    bool belongsTo(const ZVTKRYKey& publicKey, bool) const override {
        ZVTErrorQueueGuard guard;
        // Negative results, for keys of different kinds or ones that cannot be compared, count as
        // no match. An unusable key throws instead.
        return EVP_PKEY_eq(usableKey(publicKey), usableKey(d_key)) == 1;
    }

private:
    ZVTKRYKey d_key;
};
}  // namespace

std::shared_ptr<const ZVTKRYPrivateKey> ZVTKRYPrivateKey::of(const ZVTKRYKey& key) {
    // A key on a token brings its own implementation. For any other key, a new MemoryKey is made
    // on each call, and the shared pointer keeps it alive while it works.
    if (std::shared_ptr<const ZVTKRYPrivateKey> onToken = key.getTokenKey())
        return onToken;
    return std::make_shared<MemoryKey>(key);
}

ZVTBuffer ZVTKRYSignatureAlgorithm::sign(ZVTASNCBuffer data) {
    // The digest is passed by name, because libcrypto looks it up again in the library and with
    // the query given to prepareSigning.
    return ZVTKRYPrivateKey::of(d_key)->sign(EVP_MD_get0_name(d_digest), nullptr, data, d_fips);
}

bool ZVTKRYVerificationAlgorithm::verify(ZVTASNCBuffer data, ZVTASNCBuffer signature) {
    return ::verify(usableKey(d_key), EVP_MD_get0_name(d_digest), data, signature, d_fips);
}

namespace {
template <class Algorithm>
Made<Algorithm> makeSigner(int hash, int signature, const ZVTKRYKey& key, bool fips) {
    const EVP_MD* const digest = fetchedDigest(hash, fips);
    // The range of the signature number must be settled before keyForSignature uses it as an
    // index. MD5 is offered with RSA only: hash 1 with signature 3 gives null, hash 4 with
    // signature 3 is ECDSA with SHA-256. A key of the wrong kind throws rather than giving null.
    if (digest == nullptr || signature < 1 || signature > 3 || (hash == 1 && signature != 1))
        return nullptr;
    if (EVP_PKEY_is_a(keyForSignature(signature, key), "RSA-PSS") == 1)
        return nullptr;  // such a key signs only with PSS, and these classes use PKCS#1 v1.5
    return std::make_unique<Algorithm>(digest, key, fips);
}
}  // namespace

Made<ZVTKRYSignatureAlgorithm> ZVTKRYAlgorithmFactory::make_SignatureAlgorithm(int hash, int signature, const ZVTKRYKey& privateKey) const {
    return makeSigner<ZVTKRYSignatureAlgorithm>(hash, signature, privateKey, d_fips);
}
Made<ZVTKRYVerificationAlgorithm> ZVTKRYAlgorithmFactory::make_VerificationAlgorithm(int hash, int signature, const ZVTKRYKey& publicKey) const {
    return makeSigner<ZVTKRYVerificationAlgorithm>(hash, signature, publicKey, d_fips);
}

namespace {
ZVTBuffer signWith(int hash, int signature, const ZVTKRYKey& key, View data, Factory f) {
    auto algorithm = orDefault(f).make_SignatureAlgorithm(hash, signature, key);
    // The factory reports a combination it lacks, or a key restricted to PSS, by null. The
    // functions below have no such result, so it becomes an exception.
    if (!algorithm)
        throwError<ZVTKRYException>(ZVTError::notOffered, "No provider offers this signature");
    return algorithm->sign(data);
}
bool verifyWith(int hash, int signature, const ZVTKRYKey& key, View data, View value, Factory f) {
    auto algorithm = orDefault(f).make_VerificationAlgorithm(hash, signature, key);
    // Throwing keeps a missing algorithm apart from a wrong signature, for which the result is
    // false.
    if (!algorithm)
        throwError<ZVTKRYException>(ZVTError::notOffered, "No provider offers this signature");
    return algorithm->verify(data, value);
}
}  // namespace

namespace ZVTKRYUtility {
ZVTBuffer encryptData_RSAPKCS(const ZVTKRYKey& key, View data, Factory f) {
    // With a private key, this is the signing operation, whose padding is fixed, so equal data
    // gives equal results. With a public key, the padding is random, and only the private key can
    // undo it.
    if (key.getType() == ZVTKRYKey::privateKey)
        return ZVTKRYPrivateKey::of(rsaKey(key))->signUnhashed(data, orDefault(f).isFips());
    return runRSA(key, RSA_PKCS1_PADDING, data, orDefault(f).isFips(), ZVTError::cryptoFailed, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt);
}
ZVTBuffer decryptData_RSAPKCS(const ZVTKRYKey& key, View data, Factory f) {
    // The inverse of both cases above: a private key decrypts what the public key encrypted, and a
    // public key recovers the data from what the private key signed.
    if (key.getType() == ZVTKRYKey::privateKey)
        return ZVTKRYPrivateKey::of(rsaKey(key))->decrypt(data, orDefault(f).isFips());
    return runRSA(key, RSA_PKCS1_PADDING, data, orDefault(f).isFips(), ZVTError::badPadding, EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover);
}
ZVTBuffer decryptData_RSA(const ZVTKRYKey& key, View data, Factory f) {
    // The key may be on a token that lacks this operation, so offersDecryptData_RSA should be
    // asked first.
    return ZVTKRYPrivateKey::of(rsaKey(key))->decryptWholeBlock(data, orDefault(f).isFips());
}
bool offersDecryptData_RSA(const ZVTKRYKey& key) {
    // The answer depends on where the key is kept, not on its kind: for a key in memory it is
    // true.
    return ZVTKRYPrivateKey::of(key)->offersWholeBlock();
}

ZVTBuffer signData_MD5WithRSA(const ZVTKRYKey& key, View data, Factory f) {
    // The hash number comes first, then the signature number. The functions below use 4, 5 and 6
    // for SHA-256, SHA-384 and SHA-512, with 3 for ECDSA.
    return signWith(1, 1, key, data, f);
}
ZVTBuffer signData_ECDSAWithSHA256(const ZVTKRYKey& key, View data, Factory f) {
    return signWith(4, 3, key, data, f);
}
ZVTBuffer signData_ECDSAWithSHA384(const ZVTKRYKey& key, View data, Factory f) {
    return signWith(5, 3, key, data, f);
}
ZVTBuffer signData_ECDSAWithSHA512(const ZVTKRYKey& key, View data, Factory f) {
    return signWith(6, 3, key, data, f);
}
bool verifyData_MD5WithRSA(const ZVTKRYKey& key, View data, View signature, Factory f) {
    return verifyWith(1, 1, key, data, signature, f);
}
bool verifyData_ECDSAWithSHA256(const ZVTKRYKey& key, View data, View signature, Factory f) {
    return verifyWith(4, 3, key, data, signature, f);
}
bool verifyData_ECDSAWithSHA384(const ZVTKRYKey& key, View data, View signature, Factory f) {
    return verifyWith(5, 3, key, data, signature, f);
}
bool verifyData_ECDSAWithSHA512(const ZVTKRYKey& key, View data, View signature, Factory f) {
    return verifyWith(6, 3, key, data, signature, f);
}

ZVTBuffer signData_RSASSAPSS(const ZVTKRYKey& key, const ZVTASNRSASSAPssParms& parms, View data, Factory f) {
    const Pss pss = readPss(parms);
    // This bypasses the factory, whose classes pass no PSS parameters and which refuses keys
    // restricted to PSS.
    return ZVTKRYPrivateKey::of(rsaKey(key))->sign(pss.hash.c_str(), &pss, data, orDefault(f).isFips());
}
bool verifyData_RSASSAPSS(const ZVTKRYKey& key, const ZVTASNRSASSAPssParms& parms, View data, View signature, Factory f) {
    const Pss pss = readPss(parms);
    // The 1 demands an RSA key. The parameters must equal those used for signing, salt length
    // included, or the result is false.
    return verify(keyForSignature(1, key), pss.hash.c_str(), data, signature, orDefault(f).isFips(), &pss);
}

ZVTBuffer signData_SHA256WithDilithium(const ZVTKRYKey& key, View data, Factory f) {
    ZVTErrorQueueGuard guard;
    EVP_PKEY* const handle = dilithiumKey(key, f);
    // The message that Dilithium signs is the 32-byte SHA-256 hash, not the data itself. The
    // temporary context lives until the end of the whole expression, so its pointer stays valid
    // during signIn.
    return signIn(prepareSigning(handle, nullptr, false, nullptr).get(), handle, digestData_SHA256(data, f));
}
bool verifyData_SHA256WithDilithium(const ZVTKRYKey& key, View data, View signature, Factory f) {
    // Hashes first, as signing does; passing the data itself would make every such signature fail.
    return verify(dilithiumKey(key, f), nullptr, digestData_SHA256(data, f), signature, false);
}

bool canSign(const ZVTKRYKey& privateKey, Factory f) {
    // Keys on a token are not tried out, so true says nothing about whether the token will agree
    // to sign.
    if (privateKey.getFormat() == ZVTKRYKey::token)
        return true;
    ZVTErrorQueueGuard guard;
    try {  // no hash is named, so the key determines hash and padding
        EVP_PKEY* const handle = usableKey(privateKey);
        // Makes a real signature over four bytes and discards it. Only a ZVTKRYException turns
        // into false; others, such as std::bad_alloc, reach the caller.
        return !signIn(prepareSigning(handle, nullptr, orDefault(f).isFips(), nullptr).get(), handle, View(std::string_view("test"))).empty();
    } catch (const ZVTKRYException&) {
        return false;
    }
}

bool checkKeyPair(const ZVTKRYKeyPair& pair, Factory f) {
    // The private key does the comparing, so one on a token can use its own method. It throws if
    // it cannot tell.
    return ZVTKRYPrivateKey::of(pair.getPrivateKey())->belongsTo(pair.getPublicKey(), orDefault(f).isFips());
}

bool isSignedBy(const ZVTASNx509Certificate& subject, const ZVTASNx509Certificate& issuer, Factory f) {
    ZVTErrorQueueGuard guard;
    X509 *const signedOne = subject.getX509(), *const signer = issuer.getX509();
    // The names must match as well as the signature. Comparing them first also spares the costly
    // verification for most unrelated issuers.
    if (signedOne == nullptr || signer == nullptr || X509_NAME_cmp(X509_get_issuer_name(signedOne), X509_get_subject_name(signer)) != 0)
        return false;
    // The key still belongs to the issuer's certificate and must not be freed.
    EVP_PKEY* const key = X509_get0_pubkey(signer);
    // Only names and signature are examined here. Validity periods and the issuer's right to issue
    // certificates are left to the caller.
    return key != nullptr && (orDefault(f).isFips() ? verifyUnderFips(subject, key) : X509_verify(signedOne, key) == 1);
}
bool isSelfSigned(const ZVTASNx509Certificate& certificate, Factory f) {
    // True if subject and issuer names are equal and the certificate's own key verifies its
    // signature.
    return isSignedBy(certificate, certificate, f);
}
}  // namespace ZVTKRYUtility
