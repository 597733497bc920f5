/*
 * Picks the libcrypto cipher or digest that fits a request and wraps it in an algorithm object.
 * For ciphers, the algorithm, the wanted mode and the key's length select a row of a fixed table,
 * and all objects built from that row share one fetched libcrypto cipher. CBC and stream ciphers
 * get a ready libcrypto context, AEAD ciphers a context of this library; AES-CBC, AES-GCM and 3DES
 * work may then move to an accelerator. A null result means that no provider can do the work,
 * while an unfit key or argument throws. FIPS algorithms need attachImpl first, because it loads
 * their provider.
 */
#include "cms/crypto/factory.h"

#include <openssl/kdf.h>
#include <openssl/provider.h>
#include <openssl/rand.h>

#include <algorithm>

#include "cms/base/kept.h"
#include "cms/base/relay.h"
#include "cms/crypto/aeadcontext.h"
#include "cms/crypto/digest.h"
#include "cms/crypto/libcrypto.h"

namespace {
enum class Mode { cbc, stream, gcm, ccm, poly1305 };

// The first three fields together select a row. The name serves to fetch the cipher, and to find
// the row again in getLastImplHandlerMap.
struct CipherRow {
    int algorithm;  // the algorithm number of a key
    Mode mode;
    unsigned keyLength;
    const char* name;
};
// No two rows agree in algorithm, mode and key length, so the first match in findCipher is the
// only one. Lengths are in bytes, and for DES and 3DES they include the parity bits. An AES key of
// 24 bytes has no row, so it is refused.
constexpr CipherRow ciphers[] = {
    {ZVTKRYKey::AES, Mode::cbc, 16, "AES-128-CBC"},
    {ZVTKRYKey::AES, Mode::cbc, 32, "AES-256-CBC"},
    {ZVTKRYKey::TDEA, Mode::cbc, 24, "DES-EDE3-CBC"},
    {ZVTKRYKey::DES, Mode::cbc, 8, "DES-CBC"},
    {ZVTKRYKey::RC2, Mode::cbc, 16, "RC2-CBC"},
    {ZVTKRYKey::RC2, Mode::cbc, 5, "RC2-40-CBC"},
    {ZVTKRYKey::RC4, Mode::stream, 16, "RC4"},
    {ZVTKRYKey::RC4, Mode::stream, 5, "RC4-40"},
    {ZVTKRYKey::AES, Mode::gcm, 16, "AES-128-GCM"},
    {ZVTKRYKey::AES, Mode::gcm, 32, "AES-256-GCM"},
    {ZVTKRYKey::AES, Mode::ccm, 16, "AES-128-CCM"},
    {ZVTKRYKey::AES, Mode::ccm, 32, "AES-256-CCM"},
    {ZVTKRYKey::ChaCha20, Mode::poly1305, 32, "ChaCha20-Poly1305"},
};
constexpr std::size_t cipherCount = std::size(ciphers);

// Has no destructor that frees the cipher: once fetchCipher has filled it, the pointer is meant to
// stay valid until the process ends.
struct FetchedCipher {
    const EVP_CIPHER* cipher;
    ZVTKRYCipherFunctions functions;
};

// Each cipher is fetched once and kept. Returns null if no provider offers it.
const FetchedCipher* fetchCipher(const CipherRow& row, bool fips) {
    // The position of the row in the table is also its slot here, so `row` must be a reference
    // into `ciphers`, never a copy. FIPS and other fetches have separate slots, because they come
    // from different library contexts.
    static constinit ZVTKept<FetchedCipher> fromFips[cipherCount], fromAny[cipherCount];
    return (fips ? fromFips : fromAny)[&row - ciphers].get([&]() -> std::unique_ptr<FetchedCipher> {
        const ZVTErrorQueueGuard guard;
        using Owned = ZVTOwned<EVP_CIPHER, EVP_CIPHER_free>;
        Owned cipher(EVP_CIPHER_fetch(cryptoLibrary(fips), ownNameOf(row.name).c_str(), providerQuery(fips)));
        if (!cipher)  // the ciphers of the legacy provider have only their usual names
            cipher.reset(EVP_CIPHER_fetch(cryptoLibrary(fips), row.name, providerQuery(fips)));
        if (!cipher)
            return nullptr;
        // The cipher is released only after the new object exists. If there is no memory for that
        // object, the owner still frees the cipher.
        auto fetched = std::make_unique<FetchedCipher>(FetchedCipher{cipher.get(), ZVTKRYCipherFunctions(cipher.get())});
        cipher.release();
        return fetched;
    });
}

// Returns the cipher for a key, or null if no provider offers it. Throws badKey if no cipher accepts the key.
const FetchedCipher* findCipher(int algorithm, Mode mode, const ZVTBuffer& key, bool fips) {
    for (const CipherRow& row : ciphers) {
        // Callers that want a plain cipher always ask for cbc, and RC4 is found that way too. For
        // example, an RC4 key of 5 bytes with Mode::cbc selects RC4-40, while an AES key of 16
        // bytes selects AES-128-CBC and never the GCM or CCM row of the same length.
        const bool sameMode = row.mode == mode || (mode == Mode::cbc && row.mode == Mode::stream);
        if (row.algorithm == algorithm && sameMode && row.keyLength == key.getLength())
            return fetchCipher(row, fips);
    }
    throwError<ZVTKRYException>(ZVTError::badKey, "No cipher takes this key");
}

// 3DES with two equal parts is only as strong as DES or two-key 3DES. The lowest bit of each byte is parity.
bool hasEqualParts(const ZVTBuffer& key) {
    const auto equal = [&](unsigned a, unsigned b) {
        // Differences are gathered over all eight bytes instead of stopping at the first. The mask
        // drops the parity bit: 0x01 and 0x00 differ by 0x01, and 0x01 & 0xFE is 0, so they count
        // as equal.
        unsigned difference = 0;
        for (unsigned i = 0; i < 8; ++i)
            difference |= (key.getValue()[a + i] ^ key.getValue()[b + i]) & 0xFEu;
        return difference == 0;
    };
    return equal(0, 8) || equal(8, 16) || equal(0, 16);
}

template <class Algorithm>
Made<Algorithm> makeCipher(const ZVTKRYKey& key, ZVTASNCBuffer iv, bool fips, bool keyCheck) {
    ZVTErrorQueueGuard guard;
    const ZVTBuffer& bytes = key.getKeyBlob();
    // This call must precede the check for equal parts. It lets a 3DES key pass only with 24
    // bytes, and hasEqualParts reads that many without looking at the length.
    const FetchedCipher* const fetched = findCipher(key.getAlgorithm(), Mode::cbc, bytes, fips);
    if (fetched == nullptr)
        return nullptr;
    const EVP_CIPHER* const cipher = fetched->cipher;
    if (keyCheck && key.getAlgorithm() == ZVTKRYKey::TDEA && hasEqualParts(bytes))
        throwError<ZVTKRYException>(ZVTError::badKey, "3DES key with two equal parts");
    // Records with an IV of their own begin with a random block, and need no other IV.
    const unsigned ivLength = static_cast<unsigned>(EVP_CIPHER_get_iv_length(cipher));
    const unsigned char zeros[EVP_MAX_IV_LENGTH] = {};
    // A stream cipher has an IV length of 0, so whatever the caller passed is replaced by an empty
    // IV and cannot fail the length check below. For a block cipher, only a missing IV is replaced
    // by zeros.
    if (iv.empty() || ivLength == 0)
        iv = ZVTASNCBuffer(zeros, ivLength);
    // AES needs 16 bytes here, DES, 3DES and RC2 need 8. A shorter IV must not get through,
    // because libcrypto reads the full length from the pointer.
    if (iv.getLength() != ivLength)
        throwError<ZVTKRYException>(ZVTError::badArgument, "IV of a wrong length");
    ZVTHandle<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new());
    // The direction follows from the type to be made, so one template serves both.
    constexpr int encrypt = std::is_same_v<Algorithm, ZVTKRYEncryptionAlgorithm> ? 1 : 0;
    // With padding switched off, libcrypto neither adds nor removes bytes. CBC data must therefore
    // come in whole blocks, and any padding is up to the user of the algorithm.
    checkCrypto<ZVTKRYException>(context && EVP_CipherInit_ex2(context.get(), cipher, bytes.getValue(), iv.getValue(), encrypt, nullptr) == 1 &&
                                     EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1,
                                 ZVTError::cryptoFailed, "Cipher");
    return std::make_unique<Algorithm>(std::move(context), bytes, iv);
}

template <class Algorithm>
Made<Algorithm> makeAEAD(int algorithm, Mode mode, const ZVTKRYKey& key, int tagLength, bool fips) {
    ZVTErrorQueueGuard guard;
    const ZVTBuffer& bytes = key.getKeyBlob();
    // The algorithm comes from the calling method, not from the key, so of the key only its length
    // counts here. A wrong length throws before the tag length is looked at.
    const FetchedCipher* const fetched = findCipher(algorithm, mode, bytes, fips);
    if (fetched == nullptr || !fetched->functions.isComplete())
        return nullptr;
    const bool ccm = mode == Mode::ccm;
    // Only CCM callers choose the tag length; the methods for GCM and ChaCha20-Poly1305 pass a
    // fixed 16. Lengths of 8 and 16 pass, while 2, 7 and 18 are refused.
    if (ccm && (tagLength < 4 || tagLength > 16 || tagLength % 2 != 0))
        throwError<ZVTKRYException>(ZVTError::badArgument, "CCM tags have 4 to 16 bytes, an even number");
    using Kind = ZVTKRYAEADContext::Mode;
    const Kind kind = ccm ? Kind::ccm : mode == Mode::gcm ? Kind::gcm : Kind::poly1305;
    constexpr bool seals = std::is_same_v<Algorithm, ZVTKRYAEADEncryptionAlgorithm>;
    return std::make_unique<Algorithm>(std::make_unique<ZVTKRYAEADContext>(fetched->functions, kind, bytes, static_cast<unsigned>(tagLength), seals));
}

// Passes on the null of an engine that is not offered, so that callers see it as they do for
// ciphers.
Made<ZVTKRYDigestAlgorithm> makeDigest(std::unique_ptr<ZVTKRYDigestAlgorithm::Engine> engine) {
    return engine ? std::make_unique<ZVTKRYDigestAlgorithm>(std::move(engine)) : nullptr;
}

// Moves the work of a cipher to the accelerator, if it supports that cipher.
template <class Algorithm>
Made<Algorithm> accelerated(Made<Algorithm> algorithm, const std::shared_ptr<const ZVTKRYAccelerator>& device, const ZVTKRYKey& key, Mode mode) {
    using Cipher = ZVTKRYAccelerator::Cipher;
    constexpr bool decrypts = std::is_same_v<Algorithm, ZVTKRYDecryptionAlgorithm> || std::is_same_v<Algorithm, ZVTKRYAEADDecryptionAlgorithm>;
    const int kind = key.getAlgorithm();
    // For RC4, RC2 and DES keys this yields TDEA_CBC, which is wrong for them but has no effect:
    // the next condition lets only AES and 3DES keys through. Callers pass only cbc or gcm as the
    // mode.
    const Cipher cipher = mode == Mode::gcm ? Cipher::AES_GCM : kind == ZVTKRYKey::AES ? Cipher::AES_CBC : Cipher::TDEA_CBC;
    // A null algorithm stays null, even if the device could do the work. If the device does not
    // take the cipher, the algorithm is returned as libcrypto does it.
    if (algorithm && device && (kind == ZVTKRYKey::AES || kind == ZVTKRYKey::TDEA) && device->takes(cipher))
        algorithm->accelerate({device, cipher, key.getKeyBlob(), decrypts});
    return algorithm;
}

// Fetches an algorithm as handshakes do, and notes which provider does the work.
template <auto fetch, auto providerOf, auto release>
void addHandler(std::map<ZVTString, ZVTString>& handlers, const char* shown, const char* name, bool fips) {
    // An algorithm that cannot be fetched gets no entry in the map, rather than an empty one.
    if (auto* const algorithm = fetch(cryptoLibrary(fips), name, providerQuery(fips))) {
        handlers[shown] = nameOfWorker(providerOf(algorithm));
        release(algorithm);
    }
}

void addOtherHandlers(std::map<ZVTString, ZVTString>& handlers, bool fips) {
    ZVTErrorQueueGuard guard;
    for (const char* name : {"RSA", "DSA", "ECDSA"})
        addHandler<EVP_SIGNATURE_fetch, EVP_SIGNATURE_get0_provider, EVP_SIGNATURE_free>(handlers, name, name, fips);
    for (const char* name : {"DH", "ECDH"})
        addHandler<EVP_KEYEXCH_fetch, EVP_KEYEXCH_get0_provider, EVP_KEYEXCH_free>(handlers, name, name, fips);
    // Key generation belongs to libcrypto's key managers, which are fetched apart from the key
    // exchanges above and may come from another provider. Hence they are shown under names of
    // their own.
    for (const auto& [shown, name] : {std::pair{"DH-KEYGEN", "DH"}, {"EC-KEYGEN", "EC"}})
        addHandler<EVP_KEYMGMT_fetch, EVP_KEYMGMT_get0_provider, EVP_KEYMGMT_free>(handlers, shown, name, fips);
    if (EVP_RAND_CTX* const generator = RAND_get0_public(cryptoLibrary(fips)))
        handlers["RANDOM"] = nameOfWorker(EVP_RAND_get0_provider(EVP_RAND_CTX_get0_rand(generator)));
    if (!fips)  // without FIPS, this library computes HMAC, HKDF and the PRF itself
        return;
    addHandler<EVP_MAC_fetch, EVP_MAC_get0_provider, EVP_MAC_free>(handlers, "HMAC", "HMAC", fips);
    for (const char* name : {"HKDF", "TLS1-PRF"})
        addHandler<EVP_KDF_fetch, EVP_KDF_get0_provider, EVP_KDF_free>(handlers, name, name, fips);
}
}  // namespace

ZVTKRYAlgorithmFactory* ZVTKRYAlgorithmFactory::attachImpl(ZVTKRYAttachInfo::Kind kind) {
    ZVTErrorQueueGuard guard;
    // The provider is loaded before the flag is set. If loading throws, the factory keeps its
    // previous state.
    if (kind == ZVTKRYAttachInfo::QORFIPS) {
        loadFipsProvider();
        d_fips = true;
    } else if (kind != ZVTKRYAttachInfo::QOR) {
        throwError<ZVTKRYException>(ZVTError::notSupported, "This kind of provider is not supported");
    }
    retryOldCiphers();
    // Null results are ignored here: a cipher that is not offered matters only when somebody asks
    // for it.
    for (const CipherRow& row : ciphers)  // fetch them now, so that forked children inherit them
        fetchCipher(row, d_fips);
    return this;
}

std::map<ZVTString, ZVTString> ZVTKRYAlgorithmFactory::getLastImplHandlerMap() const {
    std::map<ZVTString, ZVTString> handlers;
    const auto add = [&](const char* name, const OSSL_PROVIDER* provider) { handlers[name] = nameOfWorker(provider); };
    // Each family is represented by one of its ciphers, so AES-128 also speaks for AES-256.
    struct {
        const char *name, *cipher;
    } constexpr families[] = {
        {"AES-CBC", "AES-128-CBC"}, {"AES-GCM", "AES-128-GCM"}, {"AES-CCM", "AES-128-CCM"}, {"CHACHA20-POLY1305", "ChaCha20-Poly1305"},
        {"3DES", "DES-EDE3-CBC"},   {"DES", "DES-CBC"},         {"RC2", "RC2-CBC"},         {"RC4", "RC4"}};
    for (const auto& family : families) {
        // The result is dereferenced without a check, so every cipher named in `families` must
        // occur in `ciphers`, spelled the same way.
        const auto row = std::ranges::find(ciphers, std::string_view(family.cipher), &CipherRow::name);
        if (const FetchedCipher* const fetched = fetchCipher(*row, d_fips))
            add(family.name, EVP_CIPHER_get0_provider(fetched->cipher));
    }
    // The names stand in the order of the hash numbers, so counting up yields 1 for MD5 and 6 for
    // SHA512. A name inserted out of order would report the wrong digest.
    int hash = 0;
    for (const char* name : {"MD5", "SHA1", "SHA224", "SHA256", "SHA384", "SHA512"}) {
        if (const EVP_MD* digest = fetchedDigest(++hash, d_fips))
            add(name, EVP_MD_get0_provider(digest));
    }
    addOtherHandlers(handlers, d_fips);
    // Runs last and gets the filled map, so its entries prevail over those of the providers.
    if (d_accelerator)
        d_accelerator->describe(handlers);
    return handlers;
}

// The check for equal 3DES parts applies only if setTDEAKeyCheck has switched it on. The
// accelerator is considered after libcrypto's own context is complete.
Made<ZVTKRYEncryptionAlgorithm> ZVTKRYAlgorithmFactory::make_EncryptionAlgorithm(const ZVTKRYKey& key, ZVTASNCBuffer iv) const {
    return accelerated(makeCipher<ZVTKRYEncryptionAlgorithm>(key, iv, d_fips, d_tdeaKeyCheck), d_accelerator, key, Mode::cbc);
}
Made<ZVTKRYDecryptionAlgorithm> ZVTKRYAlgorithmFactory::make_DecryptionAlgorithm(const ZVTKRYKey& key, ZVTASNCBuffer iv) const {
    return accelerated(makeCipher<ZVTKRYDecryptionAlgorithm>(key, iv, d_fips, d_tdeaKeyCheck), d_accelerator, key, Mode::cbc);
}

Made<ZVTKRYAEADEncryptionAlgorithm> ZVTKRYAlgorithmFactory::make_AESGCM_EncryptionAlgorithm(const ZVTKRYKey& key) const {
    return accelerated(makeAEAD<ZVTKRYAEADEncryptionAlgorithm>(ZVTKRYKey::AES, Mode::gcm, key, 16, d_fips), d_accelerator, key, Mode::gcm);
}
Made<ZVTKRYAEADDecryptionAlgorithm> ZVTKRYAlgorithmFactory::make_AESGCM_DecryptionAlgorithm(const ZVTKRYKey& key) const {
    return accelerated(makeAEAD<ZVTKRYAEADDecryptionAlgorithm>(ZVTKRYKey::AES, Mode::gcm, key, 16, d_fips), d_accelerator, key, Mode::gcm);
}
// ChaCha20-Poly1305 and CCM do not pass through accelerated(), so an attached device never gets
// their work.
Made<ZVTKRYAEADEncryptionAlgorithm> ZVTKRYAlgorithmFactory::make_CHACHA20POLY1305_EncryptionAlgorithm(const ZVTKRYKey& key) const {
    return makeAEAD<ZVTKRYAEADEncryptionAlgorithm>(ZVTKRYKey::ChaCha20, Mode::poly1305, key, 16, d_fips);
}
Made<ZVTKRYAEADDecryptionAlgorithm> ZVTKRYAlgorithmFactory::make_CHACHA20POLY1305_DecryptionAlgorithm(const ZVTKRYKey& key) const {
    return makeAEAD<ZVTKRYAEADDecryptionAlgorithm>(ZVTKRYKey::ChaCha20, Mode::poly1305, key, 16, d_fips);
}
Made<ZVTKRYAEADEncryptionAlgorithm> ZVTKRYAlgorithmFactory::make_AESCCM_EncryptionAlgorithm(const ZVTKRYKey& key, int tagLength) const {
    return makeAEAD<ZVTKRYAEADEncryptionAlgorithm>(ZVTKRYKey::AES, Mode::ccm, key, tagLength, d_fips);
}
Made<ZVTKRYAEADDecryptionAlgorithm> ZVTKRYAlgorithmFactory::make_AESCCM_DecryptionAlgorithm(const ZVTKRYKey& key, int tagLength) const {
    return makeAEAD<ZVTKRYAEADDecryptionAlgorithm>(ZVTKRYKey::AES, Mode::ccm, key, tagLength, d_fips);
}

Made<ZVTKRYDigestAlgorithm> ZVTKRYAlgorithmFactory::make_DigestAlgorithm(int hash) const {
    return makeDigest(ZVTKRYDigestAlgorithm::Engine::digest(hash, d_fips, d_accelerator));
}

// Defines the plain and the HMAC method of one hash function. Only the plain one is offered the
// accelerator. Number 3 is left out below because SHA-224 has no methods of its own; it is reached
// through make_DigestAlgorithm.
#define ZVT_MAKE_DIGEST(name, hash)                                                                                   \
    Made<ZVTKRYDigestAlgorithm> ZVTKRYAlgorithmFactory::make_##name##_DigestAlgorithm() const {                       \
        return make_DigestAlgorithm(hash);                                                                            \
    }                                                                                                                 \
    Made<ZVTKRYDigestAlgorithm> ZVTKRYAlgorithmFactory::make_##name##_KeyedDigestAlgorithm(ZVTASNCBuffer key) const { \
        return makeDigest(ZVTKRYDigestAlgorithm::Engine::hmac(hash, key, d_fips));                                    \
    }
ZVT_MAKE_DIGEST(MD5, 1)
ZVT_MAKE_DIGEST(SHA1, 2)
ZVT_MAKE_DIGEST(SHA256, 4)
ZVT_MAKE_DIGEST(SHA384, 5)
#undef ZVT_MAKE_DIGEST

Made<ZVTKRYCompressionAlgorithm> ZVTKRYAlgorithmFactory::make_deflate_CompressionAlgorithm() const {
    // Compression needs no provider, so this never returns null, in FIPS mode or otherwise.
    return std::make_unique<ZVTKRYCompressionAlgorithm>();
}
Made<ZVTKRYDecompressionAlgorithm> ZVTKRYAlgorithmFactory::make_deflate_DecompressionAlgorithm() const {
    return std::make_unique<ZVTKRYDecompressionAlgorithm>();
}
