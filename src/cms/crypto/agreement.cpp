// Key pairs for key exchanges, and the shared secrets computed with them.

#include <openssl/core_names.h>
#include <openssl/dh.h>
#include <openssl/param_build.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include "cms/asn1/utility.h"
#include "cms/base/seeds.h"
#include "cms/base/shelf.h"
#include "cms/crypto/curves.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/number.h"
#include "cms/crypto/utility.h"

namespace {

// Generates key pairs and turns an own private key and a peer's public value into a shared secret.
// Generation tries up to three sources in order: an accelerator, our own random bytes if
// libcrypto's generator was replaced, and libcrypto itself, whose context is prepared even if
// another source is tried first. Agreement splits into curves and finite fields; each branch
// checks the peer's value in its own way before both meet in deriveSecret, which relies on those
// checks. Contexts and peer keys for curves come from shelves shared by handshakes, kept apart for
// FIPS and ordinary use.
constexpr const char* cannotAgree = "This key cannot agree on a secret";
// Used both when a check here fails and when the derivation itself fails, so the message does not
// tell which step refused the value.
constexpr const char* valueRefused = "The peer's public value was refused";

// Without a factory, the ordinary library is used.
bool isFips(ZVTKRYUtility::Factory f) {
    return f != nullptr && f->isFips();
}

// Takes over the context and gives it back ready for key generation. Null passes through and a
// failed start also becomes null, so callers need only one check for both.
ZVTHandle<EVP_PKEY_CTX> keygenContext(ZVTHandle<EVP_PKEY_CTX> context) {
    if (!context || EVP_PKEY_keygen_init(context.get()) != 1)
        context.reset();
    return context;
}

// The new context holds its own reference to the group, so the caller may free the group straight
// afterwards.
ZVTHandle<EVP_PKEY_CTX> keygenContext(EVP_PKEY* group, bool fips) {
    return keygenContext(ZVTHandle<EVP_PKEY_CTX>(EVP_PKEY_CTX_new_from_pkey(cryptoLibrary(fips), group, providerQuery(fips))));
}

// Checks only that p is odd, and that the base is between 1 and p-1. A test whether p is prime would take too long for a handshake.
ZVTHandle<EVP_PKEY> importGroup(const ZVTASNDHParms& group, bool fips) {
    // `last` becomes p-1, the first base that is too large. With p = 23 it is 22, so bases from 2
    // to 21 pass.
    const Number p = toNumber(group.prime.getUnsigned()), g = toNumber(group.base.getUnsigned()), last(checkAllocated(BN_dup(p.get())));
    BN_sub_word(last.get(), 1);
    // Stays null if a check or a libcrypto step fails, so the one test at the end covers them all.
    EVP_PKEY* key = nullptr;
    if (BN_is_odd(p.get()) && !BN_is_zero(g.get()) && !BN_is_one(g.get()) && BN_cmp(g.get(), last.get()) < 0) {
        ZVTOwned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> parameters(checkAllocated(OSSL_PARAM_BLD_new()));
        OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_P, p.get());
        OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_G, g.get());
        ZVTOwned<OSSL_PARAM, OSSL_PARAM_free> list(OSSL_PARAM_BLD_to_param(parameters.get()));
        ZVTHandle<EVP_PKEY_CTX> context = contextForKind(ZVTASNOID::VALUE_DiffieHellman, fips);
        // Only the group is imported here. The result has no public or private value and serves as
        // the template for key generation.
        if (list && context && EVP_PKEY_fromdata_init(context.get()) == 1)
            EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEY_PARAMETERS, list.get());
    }
    checkCrypto<ZVTKRYException>(key != nullptr, ZVTError::badPeerKey, "Unusable Diffie-Hellman group");
    return ZVTHandle<EVP_PKEY>(key);
}

using KeyParameters = ZVTOwned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

// Creates a key pair from an accelerator's numbers. The parameters already contain its group and its public value.
ZVTHandle<EVP_PKEY> importPair(std::string_view kind, const KeyParameters& parameters, ZVTASNCBuffer privateValue, bool fips) {
    // Each failure in this function gives null instead of an exception, so that the caller can
    // still get its key from another source.
    const ZVTOwned<BIGNUM, BN_clear_free> secret(BN_secure_new());  // from secure memory: libcrypto then wipes its copy in the list too
    if (!secret || BN_bin2bn(privateValue.getValue(), cryptoLength(privateValue.getLength()), secret.get()) == nullptr ||
        OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_PRIV_KEY, secret.get()) != 1)
        return nullptr;
    // The builder has kept only pointers to the numbers and strings pushed into it. They are
    // copied here, so everything pushed, by the callers too, must live until this call.
    const ZVTOwned<OSSL_PARAM, OSSL_PARAM_free> list(OSSL_PARAM_BLD_to_param(parameters.get()));
    const ZVTHandle<EVP_PKEY_CTX> context = contextForKind(kind, fips);
    EVP_PKEY* key = nullptr;
    if (list && context && EVP_PKEY_fromdata_init(context.get()) == 1)
        EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, list.get());
    return ZVTHandle<EVP_PKEY>(key);
}

// Needs a curve that findCurve knows and that has a group name; make_ECDHE_PublicKeyGenAlgorithm
// passes a device only for those. Returns null if the device declines.
ZVTHandle<EVP_PKEY> generateOnDevice(const ZVTKRYAccelerator& device, const ZVTASNECParameters& curve, bool fips) {
    const auto numbers = device.generate(curve);
    // No numbers means no builder, so a device that declines and a failed allocation take the same
    // exit.
    const KeyParameters parameters(numbers ? OSSL_PARAM_BLD_new() : nullptr);
    if (!parameters)
        return nullptr;
    // The final 0 lets libcrypto measure the name itself.
    OSSL_PARAM_BLD_push_utf8_string(parameters.get(), OSSL_PKEY_PARAM_GROUP_NAME, findCurve(curve)->group, 0);
    OSSL_PARAM_BLD_push_octet_string(parameters.get(), OSSL_PKEY_PARAM_PUB_KEY, numbers->publicValue.getValue(), numbers->publicValue.getLength());
    return importPair(ZVTASNOID::VALUE_EC_ecPublicKey, parameters, numbers->privateValue, fips);
}

ZVTHandle<EVP_PKEY> generateOnDevice(const ZVTKRYAccelerator& device, const ZVTASNDHParms& group, bool fips) {
    const auto numbers = device.generate(group);
    const KeyParameters parameters(numbers ? OSSL_PARAM_BLD_new() : nullptr);
    if (!parameters)
        return nullptr;
    // These three must outlive the call of importPair, because the builder does not copy them when
    // they are pushed. Unlike a curve point, the public value is passed as a number, not as bytes.
    const Number p = toNumber(group.prime.getUnsigned()), g = toNumber(group.base.getUnsigned()), y = toNumber(numbers->publicValue);
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_P, p.get());
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_G, g.get());
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_PUB_KEY, y.get());
    return importPair(ZVTASNOID::VALUE_DiffieHellman, parameters, numbers->privateValue, fips);
}

// The application, or one of its engines, may have replaced libcrypto's random generator. libcrypto would then generate keys with the replacement.
bool isGeneratorReplaced() {
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
    return RAND_get_rand_method() != RAND_OpenSSL();
#pragma GCC diagnostic pop
}

// Adds a reference, so the result stays valid after the key object is gone. The generateHere
// functions depend on this, as their key objects are temporary.
ZVTHandle<EVP_PKEY> handleOf(const ZVTKRYKey& key) {
    EVP_PKEY* const handle = key.getHandle();
    return ZVTHandle<EVP_PKEY>(handle != nullptr && EVP_PKEY_up_ref(handle) == 1 ? handle : nullptr);
}

// Generates a key from our own random bytes. libcrypto adds the public value when it reads the key.
ZVTHandle<EVP_PKEY> generateHere(const ZVTASNECParameters& parameters) {
    const ZVTCurve& curve = *findCurve(parameters);
    ZVTBuffer value;
    do {
        // An uncompressed point is one byte plus two coordinates, so halving its length and
        // rounding down gives the length of the private value: 65 / 2 = 32 for P-256, and 133 / 2
        // = 66 for P-521. Curves without a group name have public and private values of equal
        // length.
        value = ZVTKRYUtility::generateRandomData(curve.group != nullptr ? curve.publicLength / 2 : curve.publicLength);
        // 66 bytes hold 528 bits, so only the lowest bit of the first byte belongs to the value.
        if (curve.publicLength == 133)  // the 521 bits of P-521 do not fill their first byte
            value.getValue()[0] &= 1;
    } while ((value[1] & value[2] & value[3]) == 0xFF);  // every value beyond the order of one of these curves has these bits set
    return handleOf(ZVTKRYKey(ZVTKRYKey::privateKey, ZVTKRYKey::EC, ZVTKRYKey::pkcs8, encodePrivateKey(curve, value)));
}

ZVTHandle<EVP_PKEY> generateHere(const ZVTASNDHParms& group) {
    constexpr unsigned enough = 64;
    // A 2048-bit prime has 256 bytes, so the exponent gets 64. A 512-bit prime has 64 bytes, so
    // the exponent gets 63: being one byte shorter keeps it below the prime.
    const unsigned length = std::min(enough, group.prime.getUnsigned().getLength() - 1);
    ZVTASNPrivateKeyInfo info;
    info.version = 0;
    info.privateKeyAlgorithm = ZVTASNAlgorithmID(ZVTASNOID::VALUE_DiffieHellman, ZVTASNUtility::getDEREncoding(group));
    // For Diffie-Hellman, PKCS #8 wraps an encoded INTEGER and not the bare bytes. An INTEGER is
    // signed, so random bytes with the top bit set must be marked as unsigned.
    info.privateKey = ZVTASNUtility::getDEREncoding(ZVTASNInteger::fromUnsigned(ZVTKRYUtility::generateRandomData(length)));
    return handleOf(ZVTKRYKey(info));
}

// Builds the function that `generate` tries before libcrypto. It is empty if there is neither a
// device nor a replaced generator, and libcrypto then generates the key directly.
template <class Group>
ZVTKRYPublicKeyGenAlgorithm::Elsewhere elsewhere(std::shared_ptr<const ZVTKRYAccelerator> device, const Group& group, bool fips) {
    // Decided once, when the algorithm is made, and not again for each key. In FIPS mode, keys are
    // never made from our own bytes.
    const bool isHere = !fips && isGeneratorReplaced();
    if (!device && !isHere)
        return {};
    // Captures copies, because the function is called after the caller's arguments may be gone.
    // The shared pointer keeps the device alive until then.
    return [=] {
        ZVTHandle<EVP_PKEY> key = device ? generateOnDevice(*device, group, fips) : nullptr;
        // A null key is returned only if the device failed and libcrypto's generator is in place;
        // `generate` then asks libcrypto. With a replaced generator, generateHere steps in
        // instead.
        return key || !isHere ? std::move(key) : generateHere(group);
    };
}

// For each new context and key, libcrypto looks up the algorithm by name, and builds the group of the curve anew. So these objects are reused by many
// handshakes. Neither kind holds a secret.
struct CurveShelves {
    ZVTShelf<EVP_PKEY_CTX, ZVTHandleFree> generators;
    ZVTShelf<EVP_PKEY, ZVTHandleFree> peerKeys;  // each borrower stores its peer's value in it

    // The position in zvtCurves selects the shelves, so `curve` must be an element of that table
    // and not a copy. Ordinary and FIPS objects have separate shelves because they are created for
    // different library contexts.
    static CurveShelves& of(const ZVTCurve& curve, bool fips) {
        static constinit CurveShelves ordinary[std::size(zvtCurves)], approved[std::size(zvtCurves)];
        return (fips ? approved : ordinary)[&curve - zvtCurves];
    }
};

// `start`: EVP_PKEY_keygen_init or EVP_PKEY_paramgen_init. Returns null if no provider offers the curve.
ZVTHandle<EVP_PKEY_CTX> curveContext(const ZVTCurve& curve, bool fips, int (*start)(EVP_PKEY_CTX*)) {
    ZVTHandle<EVP_PKEY_CTX> context = contextForKind(curve.kind, fips);
    // The order matters: libcrypto accepts a group name only after the operation has been started.
    // Curves without a group name are already determined by their kind.
    if (!context || start(context.get()) != 1 || (curve.group != nullptr && EVP_PKEY_CTX_set_group_name(context.get(), curve.group) != 1))
        context.reset();
    return context;
}

// Makes a key that has a curve but no public value yet, for the shelf of peer keys. A failure is
// reported as badKey, since the peer's value has not been looked at.
ZVTHandle<EVP_PKEY> keyWithoutValue(const ZVTCurve& curve, bool fips) {
    EVP_PKEY* key = nullptr;
    if (const ZVTHandle<EVP_PKEY_CTX> context = curveContext(curve, fips, EVP_PKEY_paramgen_init))
        EVP_PKEY_paramgen(context.get(), &key);
    checkCrypto<ZVTKRYException>(key != nullptr, ZVTError::badKey, cannotAgree);
    return ZVTHandle<EVP_PKEY>(key);
}

// The result is borrowed from `ownPrivate`. The type must be checked as well as the handle,
// because both halves of a generated pair share one libcrypto object.
EVP_PKEY* privateHandle(const ZVTKRYKey& ownPrivate) {
    EVP_PKEY* const own = ownPrivate.getHandle();
    if (own == nullptr || ownPrivate.getType() != ZVTKRYKey::privateKey)
        throwError<ZVTKRYException>(ZVTError::badKey, "No private key to agree with");
    return own;
}

void demandSoundValue(bool isSound) {
    if (!isSound)
        throwError<ZVTKRYException>(ZVTError::badPeerKey, valueRefused);
}

// The caller must already have checked the peer's value, as agreeOnCurve and agreeInField do.
ZVTKRYKey deriveSecret(EVP_PKEY* own, EVP_PKEY* peer, bool fips) {
    zvtRenewSeeds();
    const ZVTHandle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_pkey(cryptoLibrary(fips), own, providerQuery(fips)));
    checkCrypto<ZVTKRYException>(context && EVP_PKEY_derive_init(context.get()) == 1, ZVTError::badKey, cannotAgree);
    // TLS up to 1.2 needs DH secrets without leading zeros, so libcrypto's padding stays off.
    ZVTBuffer secret;
    // Set before the buffer receives any byte of the secret.
    secret.setSensitiveData();
    std::size_t length = 0;
    // The 0 turns off libcrypto's own validation of the peer's key. The second call, without a
    // buffer, only asks for the greatest length.
    bool agreed = EVP_PKEY_derive_set_peer_ex(context.get(), peer, 0) == 1 && EVP_PKEY_derive(context.get(), nullptr, &length) == 1;
    if (agreed) {
        secret.resize(static_cast<unsigned>(length));
        // `length` goes in as the size of the buffer and comes back as the size of the secret.
        agreed = EVP_PKEY_derive(context.get(), secret.getValue(), &length) == 1;
    }
    checkCrypto<ZVTKRYException>(agreed, ZVTError::badPeerKey, valueRefused);
    // Matters for Diffie-Hellman: with a 2048-bit prime the buffer has 256 bytes, but a secret
    // with one leading zero byte comes back with 255.
    secret.truncate(static_cast<unsigned>(length));
    return ZVTKRYKey(ZVTKRYKey::secretKey, ZVTKRYKey::unknown, ZVTKRYKey::raw, secret);
}

// libcrypto refuses values that are not on the curve. Compressed points and the point at infinity, which it accepts, are refused here.
ZVTKRYKey agreeOnCurve(EVP_PKEY* own, const ZVTCurve& curve, ZVTASNCBuffer peerValue, bool fips) {
    constexpr unsigned char uncompressed = 4;
    // The length is compared first, so an empty value is never indexed. It already excludes
    // compressed points, which have 33 bytes instead of 65 on P-256. The first byte then excludes
    // the hybrid form, which is as long as an uncompressed point.
    demandSoundValue(peerValue.getLength() == curve.publicLength && (curve.group == nullptr || peerValue[0] == uncompressed));
    // Nobody else may use this key while it is borrowed, so it is held until the secret has been
    // derived.
    const auto peer = CurveShelves::of(curve, fips).peerKeys.borrow([&] { return keyWithoutValue(curve, fips); });
    // A failure must end the agreement here, because the key may still hold the value of an
    // earlier borrower.
    demandSoundValue(EVP_PKEY_set1_encoded_public_key(peer.get(), peerValue.getValue(), peerValue.getLength()) == 1);
    return deriveSecret(own, peer.get(), fips);
}

// With a public value of 0, 1 or p-1, anybody could guess the secret. Such a value is refused before it is used.
ZVTKRYKey agreeInField(EVP_PKEY* own, EVP_PKEY* peer, bool fips) {
    BIGNUM *p = nullptr, *y = nullptr;
    const bool known = peer != nullptr && EVP_PKEY_get_bn_param(peer, OSSL_PKEY_PARAM_FFC_P, &p) == 1 &&
                       EVP_PKEY_get_bn_param(peer, OSSL_PKEY_PARAM_PUB_KEY, &y) == 1;
    // These own the numbers from here on, so they are freed even if the next line throws.
    const Number prime(p), value(y);
    // `known` comes first, so null pointers are not touched. The subtraction then turns p into p-1
    // in place for the comparison: with p = 23, values from 2 to 21 pass, and 22 is refused.
    demandSoundValue(known && BN_sub_word(p, 1) == 1 && !BN_is_zero(y) && !BN_is_one(y) && BN_cmp(y, p) < 0);
    return deriveSecret(own, peer, fips);
}
}  // namespace

// Can be called repeatedly for new pairs, as the context and the function in `d_elsewhere` remain
// in place.
ZVTKRYKeyPair ZVTKRYPublicKeyGenAlgorithm::generate() {
    ZVTErrorQueueGuard guard;
    zvtRenewSeeds();
    EVP_PKEY* key = d_elsewhere ? d_elsewhere().release() : nullptr;
    // libcrypto is asked only if no other source gave a key.
    checkCrypto<ZVTKRYException>(key != nullptr || EVP_PKEY_generate(d_context.get(), &key) == 1, ZVTError::cryptoFailed, "Key generation failed");
    // Each of the two handles below releases one reference, so the object needs a second one
    // before they are created.
    EVP_PKEY_up_ref(key);  // both halves share this object
    ZVTHandle<EVP_PKEY> forPublic(key), forPrivate(key);
    return {ZVTKRYKey(ZVTKRYKey::publicKey, std::move(forPublic)), ZVTKRYKey(ZVTKRYKey::privateKey, std::move(forPrivate))};
}

// The own key is checked first, so a missing private key is reported as badKey even if the peer's
// key is unusable too.
ZVTKRYKey ZVTKRYPublicKeyComputeAlgorithm::compute(const ZVTKRYKey& ownPrivate) {
    ZVTErrorQueueGuard guard;
    EVP_PKEY* const own = privateHandle(ownPrivate);
    if (d_peer.getAlgorithm() == ZVTKRYKey::DH)
        return agreeInField(own, d_peer.getHandle(), d_fips);
    demandSoundValue(d_peer.getAlgorithm() == ZVTKRYKey::EC);
    // Encoding the peer's key yields its curve and its bare public value. Both then pass through
    // the same checks and the same shelf as a value that arrives as bytes.
    const ZVTASNSubjectPublicKeyInfo peer = ZVTKRYUtility::convertPublicKey(d_peer);
    const ZVTCurve* const curve = findCurve(peer.algorithm);
    demandSoundValue(curve != nullptr);
    return agreeOnCurve(own, *curve, peer.subjectPublicKey, d_fips);
}

Made<ZVTKRYPublicKeyGenAlgorithm> ZVTKRYAlgorithmFactory::make_DH_PublicKeyGenAlgorithm(const ZVTASNDHParms& group) const {
    ZVTErrorQueueGuard guard;
    // Done even if a device will generate the key: this checks the group first, and the context is
    // needed if the device declines.
    ZVTHandle<EVP_PKEY_CTX> context = keygenContext(importGroup(group, d_fips).get(), d_fips);
    checkCrypto<ZVTKRYException>(context != nullptr, ZVTError::badPeerKey, "Unusable Diffie-Hellman group");
    return std::make_unique<ZVTKRYPublicKeyGenAlgorithm>(std::move(context), elsewhere(d_accelerator, group, d_fips));
}

// Returns null for a curve that is unknown, not approved in FIPS mode, or not offered by a
// provider, whereas the Diffie-Hellman counterpart throws for an unusable group.
Made<ZVTKRYPublicKeyGenAlgorithm> ZVTKRYAlgorithmFactory::make_ECDHE_PublicKeyGenAlgorithm(const ZVTASNECParameters& parameters) const {
    ZVTErrorQueueGuard guard;
    const ZVTCurve* const curve = findCurve(parameters);
    if (curve == nullptr || (d_fips && !curve->fips))
        return nullptr;
    // The algorithm takes over the borrowed context, so two generators that exist at the same time
    // do not share one.
    auto context = CurveShelves::of(*curve, d_fips).generators.borrow([&] { return curveContext(*curve, d_fips, EVP_PKEY_keygen_init); });
    if (!context)
        return nullptr;
    // Tokens differ in how they encode X25519 and X448, so these stay with libcrypto.
    return std::make_unique<ZVTKRYPublicKeyGenAlgorithm>(std::move(context),
                                                         elsewhere(curve->group != nullptr ? d_accelerator : nullptr, parameters, d_fips));
}

ZVTKRYKeyPair ZVTKRYUtility::generateKeyPair_RSA(int bits, Factory f) {
    ZVTErrorQueueGuard guard;
    if (bits < 512 || bits > 16384)
        throwError<ZVTKRYException>(ZVTError::badArgument, "RSA keys have 512 to 16384 bits");
    ZVTHandle<EVP_PKEY_CTX> context = keygenContext(contextForKind(ZVTASNOID::VALUE_RSA, isFips(f)));
    checkCrypto<ZVTKRYException>(context && EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), bits) == 1, ZVTError::cryptoFailed, "RSA key generation");
    // Only a context is passed, so neither a device nor generateHere is involved.
    return ZVTKRYPublicKeyGenAlgorithm(std::move(context)).generate();
}

ZVTKRYKeyPair ZVTKRYUtility::generateKeyPair_DH(int bits, Factory f) {
    ZVTErrorQueueGuard guard;
    if (bits < 512 || bits > 10000)
        throwError<ZVTKRYException>(ZVTError::badArgument, "Diffie-Hellman groups have 512 to 10000 bits");
    ZVTHandle<EVP_PKEY_CTX> context = contextForKind(ZVTASNOID::VALUE_DiffieHellman, isFips(f));
    // For these sizes a standard group is used, such as ffdhe2048 for 2048 bits, which avoids the
    // slow search for a prime. Any other size, such as 1024, gets a newly generated group below.
    for (int known : {2048, 3072, 4096, 6144, 8192}) {
        if (bits != known)
            continue;
        context = keygenContext(std::move(context));
        const std::string group = "ffdhe" + std::to_string(bits);
        checkCrypto<ZVTKRYException>(context && EVP_PKEY_CTX_set_group_name(context.get(), group.c_str()) == 1, ZVTError::cryptoFailed,
                                     "Diffie-Hellman group");
        return ZVTKRYPublicKeyGenAlgorithm(std::move(context)).generate();
    }
    EVP_PKEY* group = nullptr;
    checkCrypto<ZVTKRYException>(context && EVP_PKEY_paramgen_init(context.get()) == 1 &&
                                     EVP_PKEY_CTX_set_dh_paramgen_prime_len(context.get(), bits) == 1 &&
                                     EVP_PKEY_paramgen(context.get(), &group) == 1,
                                 ZVTError::cryptoFailed, "Diffie-Hellman group");
    ZVTHandle<EVP_PKEY> owned(group);
    // The old context could only generate the group. Key generation needs a new one that is made
    // from that group.
    context = keygenContext(group, isFips(f));
    checkCrypto<ZVTKRYException>(context != nullptr, ZVTError::cryptoFailed, "Diffie-Hellman group");
    return ZVTKRYPublicKeyGenAlgorithm(std::move(context)).generate();
}

ZVTKRYKeyPair ZVTKRYUtility::generateKeyPair_ECDHE(const ZVTASNECParameters& curve, Factory f) {
    // Without a factory, the default one is used, so its accelerator and its FIPS setting apply.
    Made<ZVTKRYPublicKeyGenAlgorithm> generator = (f != nullptr ? f : getDefaultAlgorithmFactory())->make_ECDHE_PublicKeyGenAlgorithm(curve);
    if (!generator)
        throwError<ZVTKRYException>(ZVTError::notOffered, "No provider offers this curve");
    return generator->generate();
}

ZVTKRYKey ZVTKRYUtility::generatePublicKeySharedSecret(const ZVTKRYKey& ownPrivate, const ZVTKRYKey& peer, Factory f) {
    return ZVTKRYPublicKeyComputeAlgorithm(peer, isFips(f)).compute(ownPrivate);
}

ZVTKRYKey ZVTKRYUtility::generatePublicKeySharedSecret(const ZVTKRYKey& ownPrivate, View peerValue, Factory f) {
    ZVTErrorQueueGuard guard;
    EVP_PKEY* const own = privateHandle(ownPrivate);
    // The own key decides how the bytes are read: on a curve they are the bare public value, and
    // otherwise they go into a key built from the own group.
    if (const ZVTCurve* const curve = findCurve(own))
        return agreeOnCurve(own, *curve, peerValue, isFips(f));
    // Takes the group from the public half of the key: libcrypto does not wipe what it encodes, so the private half is not encoded.
    ZVTASNSubjectPublicKeyInfo peer = convertPublicKey(ZVTKRYKey(ZVTKRYKey::publicKey, handleOf(ownPrivate)));
    // Only the value is exchanged and the group stays, so the peer's key has the same group as
    // ours. Its range is checked later, in agreeInField.
    peer.subjectPublicKey = peerValue;
    return generatePublicKeySharedSecret(ownPrivate, ZVTKRYKey(peer), f);
}
