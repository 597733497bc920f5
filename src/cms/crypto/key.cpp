/*
 * Holds a key as encoded bytes, as a libcrypto handle, or both, and makes the missing form when a
 * caller first asks for it. getHandle decodes DER through decodePublic or decodePrivate, which
 * build common kinds directly and leave the rest to libcrypto. getKeyBlob encodes a handle through
 * encodePublic or encodePrivate, in a form that those decoders read back. The results are kept in
 * a State guarded by makeOnce, so threads can share a key. Curves come from one table, which
 * findCurve searches by object identifier or by handle.
 */
#include "cms/crypto/key.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/param_build.h>
#include <openssl/x509.h>

#include <atomic>
#include <forward_list>
#include <mutex>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/base/memory.h"
#include "cms/crypto/curves.h"
#include "cms/crypto/lattice/provider.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/number.h"

namespace {
// Several identifiers lead to one algorithm number: RSA keys restricted to PSS count as RSA, and
// X25519 and X448 count as EC.
struct {
    std::string_view oid;
    ZVTKRYKey::Algorithm algorithm;
} constexpr keyAlgorithms[] = {
    {ZVTASNOID::VALUE_RSA, ZVTKRYKey::RSA},
    {ZVTASNOID::VALUE_RSASSAPSSSignature, ZVTKRYKey::RSA},
    {ZVTASNOID::VALUE_DSA, ZVTKRYKey::DSA},
    {ZVTASNOID::VALUE_DSA_NEW, ZVTKRYKey::DSA},
    {ZVTASNOID::VALUE_DiffieHellman, ZVTKRYKey::DH},
    {"1.2.840.10046.2.1", ZVTKRYKey::DH},  // X9.42, as some certificates have it
    {ZVTASNOID::VALUE_EC_ecPublicKey, ZVTKRYKey::EC},
    {ZVTASNOID::VALUE_EC_NamedCurve_x25519, ZVTKRYKey::EC},
    {ZVTASNOID::VALUE_EC_NamedCurve_x448, ZVTKRYKey::EC},
    {ZVTASNOID::VALUE_ML_DSA_44, ZVTKRYKey::Dilithium},
    {ZVTASNOID::VALUE_ML_DSA_65, ZVTKRYKey::Dilithium},
    {ZVTASNOID::VALUE_ML_DSA_87, ZVTKRYKey::Dilithium},
};

// Adds ML-DSA to our libcrypto context, which lacks it. A static object may already read certificates, so this one is created before all others.
[[gnu::init_priority(ZVTLibraryExtension::beforeOtherObjects)]] const ZVTLibraryExtension latticeKeys(mldsa::loadProvider);

// Takes an ASN.1 identifier or the type name of a handle, so keys made from bytes and from handles
// get the same number. An identifier without a row is no error here; the key is merely of an
// unknown algorithm.
template <class Identifier>
int algorithmOf(const Identifier& oid) {
    for (const auto& row : keyAlgorithms) {
        if (oid == row.oid)
            return row.algorithm;
    }
    return ZVTKRYKey::unknown;
}

using Parameters = ZVTOwned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

// Builds a public key from its named numbers. The builder only refers to the numbers and strings
// pushed into it, so callers must keep them alive until this returns. Any failure, including a
// missing builder entry that the key needs, ends in a null handle.
ZVTHandle<EVP_PKEY> publicFromData(std::string_view kind, const Parameters& parameters) {
    ZVTOwned<OSSL_PARAM, OSSL_PARAM_free> list(OSSL_PARAM_BLD_to_param(parameters.get()));
    const ZVTHandle<EVP_PKEY_CTX> context = contextForKind(kind, false);
    EVP_PKEY* key = nullptr;
    if (list && context && EVP_PKEY_fromdata_init(context.get()) == 1)
        EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, list.get());
    return ZVTHandle<EVP_PKEY>(key);
}

// libcrypto's general decoder is slow, and supports neither X25519 and X448 under id-ecPublicKey nor raw DH values. So the kinds of keys that every
// handshake uses are built from their numbers.
ZVTHandle<EVP_PKEY> decodeCurve(const ZVTCurve& curve, ZVTASNCBuffer value) {
    // Curves without a group name are X25519 and X448, whose public value is a plain string of
    // bytes rather than a point. `kind` is passed as a C string, so the text in the table must end
    // with a null character.
    if (curve.group == nullptr)
        return ZVTHandle<EVP_PKEY>(EVP_PKEY_new_raw_public_key_ex(cryptoLibrary(), curve.kind.data(), nullptr, value.getValue(), value.getLength()));
    Parameters parameters(checkAllocated(OSSL_PARAM_BLD_new()));
    OSSL_PARAM_BLD_push_utf8_string(parameters.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve.group, 0);
    if (OSSL_PARAM_BLD_push_octet_string(parameters.get(), OSSL_PKEY_PARAM_PUB_KEY, value.getValue(), value.getLength()) != 1)
        return nullptr;  // otherwise it would be a key without a value
    return publicFromData(curve.kind, parameters);
}

ZVTHandle<EVP_PKEY> decodeRSA(ZVTASNCBuffer value) {
    ZVTASNRSAPublicKey rsa;
    ZVTASNUtility::setDEREncoding(rsa, value);
    // These numbers must be declared here rather than inside the calls below, since the builder
    // reads them only when publicFromData turns it into a list.
    const Number n = toNumber(rsa.modulus.getUnsigned()), e = toNumber(rsa.publicExponent.getUnsigned());
    Parameters parameters(checkAllocated(OSSL_PARAM_BLD_new()));
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_RSA_N, n.get());
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_RSA_E, e.get());
    return publicFromData(ZVTASNOID::VALUE_RSA, parameters);
}

// In a handshake, the value is raw, and at most as long as the prime. In a certificate, it is a DER INTEGER, which is longer.
ZVTHandle<EVP_PKEY> decodeDH(const ZVTASNAlgorithmID& algorithm, ZVTASNCBuffer value) {
    ZVTASNDHParms group;
    ZVTASNUtility::setDEREncoding(group, algorithm.parameters);
    const ZVTBuffer prime = group.prime.getUnsigned();
    ZVTBuffer number(value);
    // With a prime of 2048 bits, a raw value has at most 256 bytes. As a DER INTEGER, a value of
    // that size takes 4 bytes of header and perhaps a leading zero, thus 260 or 261, and is
    // unpacked first.
    if (value.getLength() > prime.getLength()) {
        ZVTASNInteger integer;
        ZVTASNUtility::setDEREncoding(integer, value);
        number = integer.getUnsigned();
    }
    const Number p = toNumber(prime), g = toNumber(group.base.getUnsigned()), y = toNumber(number);
    Parameters parameters(checkAllocated(OSSL_PARAM_BLD_new()));
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_P, p.get());
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_FFC_G, g.get());
    OSSL_PARAM_BLD_push_BN(parameters.get(), OSSL_PKEY_PARAM_PUB_KEY, y.get());
    return publicFromData(ZVTASNOID::VALUE_DiffieHellman, parameters);
}

ZVTHandle<EVP_PKEY> decodePublic(ZVTASNCBuffer der) {
    ZVTASNSubjectPublicKeyInfo spki;
    ZVTASNUtility::setDEREncoding(spki, der);
    const ZVTASNObjectID& kind = spki.algorithm.algorithm;
    if (kind == ZVTASNOID::VALUE_RSA)
        return decodeRSA(spki.subjectPublicKey);
    if (kind == ZVTASNOID::VALUE_DiffieHellman)
        return decodeDH(spki.algorithm, spki.subjectPublicKey);
    // An EC key on a curve outside our table is not refused here. It falls through to the general
    // decoder, as do DSA and ML-DSA keys.
    if (kind == ZVTASNOID::VALUE_EC_ecPublicKey) {
        if (const ZVTCurve* curve = findCurve(spki.algorithm))
            return decodeCurve(*curve, spki.subjectPublicKey);
    }
    return ZVTHandle<EVP_PKEY>(readPublicKey(cryptoLibrary(), der.getValue(), der.getLength()));
}

ZVTHandle<EVP_PKEY> decodePrivate(ZVTASNCBuffer der) {
    ZVTASNPrivateKeyInfo info;
    ZVTASNUtility::setDEREncoding(info, der);
    // Under id-ecPublicKey, an X25519 or X448 key is an OCTET STRING inside the OCTET STRING of
    // PKCS #8, without the sequence that other EC keys have. It is unpacked here, and all other
    // private keys go to libcrypto below.
    if (info.privateKeyAlgorithm.algorithm == ZVTASNOID::VALUE_EC_ecPublicKey) {
        if (const ZVTCurve* curve = findCurve(info.privateKeyAlgorithm); curve != nullptr && curve->group == nullptr) {
            ZVTASNOctetString value;
            // Set before decoding, so that the private value is already treated as secret when it
            // is stored.
            value.set_secure();
            ZVTASNUtility::setDEREncoding(value, info.privateKey);
            return ZVTHandle<EVP_PKEY>(EVP_PKEY_new_raw_private_key_ex(cryptoLibrary(), curve->kind.data(), nullptr, value.getValue().getValue(),
                                                                       value.getValue().getLength()));
        }
    }
    // d2i functions advance the pointer they are given, so they get a copy of it.
    const unsigned char* at = der.getValue();
    ZVTOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> decoded(d2i_PKCS8_PRIV_KEY_INFO(nullptr, &at, static_cast<long>(der.getLength())));
    const auto make = [&] { return ZVTHandle<EVP_PKEY>(decoded ? EVP_PKCS82PKEY_ex(decoded.get(), cryptoLibrary(), nullptr) : nullptr); };
    return zvtTryTwice(make, [](const auto& key) { return !key || EVP_PKEY_get_size(key.get()) > 0; });  // without a size, it cannot sign
}

// The object identifier of the key's type: in our contexts, that is its first name.
std::string_view kindOf(EVP_PKEY* key) {
    // The view refers to a string of libcrypto, so it must not be kept longer than the key.
    const char* const name = EVP_PKEY_get0_type_name(key);
    return name != nullptr ? name : "";
}

// Names the curve inside the parameters of id-ecPublicKey, for X25519 and X448 as well. findCurve
// reads it back from there.
ZVTASNAlgorithmID curveAlgorithm(const ZVTCurve& curve) {
    return ZVTASNAlgorithmID(ZVTASNOID::VALUE_EC_ecPublicKey, ZVTASNUtility::getDEREncoding(ZVTASNObjectID(curve.oid)));
}

ZVTBuffer numberOf(EVP_PKEY* key, const char* name) {
    BIGNUM* number = nullptr;
    checkCrypto<ZVTKRYException>(EVP_PKEY_get_bn_param(key, name, &number) == 1, ZVTError::badKey, "Key without a number");
    Number owned(number);
    ZVTBuffer bytes;
    // The length is that of the number without leading zeros. That suits the prime and the base,
    // which are written as integers; private values need a fixed length and use privateValue.
    bytes.resize(static_cast<unsigned>(BN_num_bytes(number)));
    BN_bn2bin(number, bytes.getValue());
    return bytes;
}

// Takes ownership of bytes that libcrypto has allocated. They are wiped and freed even if there is no memory for the copy.
ZVTBuffer takeBytes(unsigned char* bytes, std::size_t length) {
    const auto release = [length](unsigned char* owned) { OPENSSL_clear_free(owned, length); };
    const std::unique_ptr<unsigned char, decltype(release)> owner(bytes, release);
    return ZVTBuffer(static_cast<unsigned>(length), bytes);
}

// Uses our own buffer, because libcrypto 3.0 leaks the one it allocates if the call fails halfway. `length` is 0 if the caller does not know it.
ZVTBuffer publicValue(EVP_PKEY* key, std::size_t length) {
    // A null buffer makes libcrypto report only the length. If that fails, the length stays 0 and
    // the check below throws.
    if (length == 0)
        EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, nullptr, 0, &length);
    ZVTBuffer value;
    value.resize(static_cast<unsigned>(length));
    const bool isThere =
        length != 0 && EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, value.getValue(), length, &length) == 1;
    checkCrypto<ZVTKRYException>(isThere, ZVTError::badKey, "Key without a public value");
    // The call has stored the number of bytes it really wrote, which may be less than the room
    // offered.
    value.resize(static_cast<unsigned>(length));
    return value;
}

// Encodes a public key as decodePublic expects it. Points and DH values are stored as handshakes send them.
ZVTBuffer encodePublic(EVP_PKEY* key) {
    const ZVTCurve* const curve = findCurve(key);
    const bool isDH = kindOf(key) == ZVTASNOID::VALUE_DiffieHellman;
    // All other kinds, such as RSA, are written by libcrypto at the end of this function.
    if (curve != nullptr || isDH) {
        ZVTASNSubjectPublicKeyInfo spki;
        if (isDH) {
            ZVTASNDHParms group;
            group.prime = ZVTASNInteger::fromUnsigned(numberOf(key, OSSL_PKEY_PARAM_FFC_P));
            group.base = ZVTASNInteger::fromUnsigned(numberOf(key, OSSL_PKEY_PARAM_FFC_G));
            spki.algorithm = ZVTASNAlgorithmID(ZVTASNOID::VALUE_DiffieHellman, ZVTASNUtility::getDEREncoding(group));
        } else {
            spki.algorithm = curveAlgorithm(*curve);
        }
        // The length of a DH value depends on its group, so libcrypto is asked for it. The value
        // is no longer than the prime, and thus decodeDH will take it as raw.
        spki.subjectPublicKey = publicValue(key, isDH ? 0 : curve->publicLength);
        return ZVTASNUtility::getDEREncoding(spki);
    }
    // With a null pointer, libcrypto allocates the output itself. takeBytes then copies it and
    // frees the original.
    unsigned char* der = nullptr;
    const int length = i2d_PUBKEY(key, &der);
    checkCrypto<ZVTKRYException>(length > 0, ZVTError::badKey, "Public key cannot be encoded");
    return takeBytes(der, static_cast<std::size_t>(length));
}

// The content of the private key field for curves with a group. It has no member for the curve,
// because the algorithm around it names that already. The order in fields() is the order in the
// encoding.
class ECPrivateKey : public ZVTASNSequence {
public:
    ZVTASNInteger version = 1;
    ZVTASNOctetString privateKey;
    ZVTASNExplicit<ZVTASNBitString, 2, 1> publicKey = OPTIONAL;

    ECPrivateKey() { privateKey.set_secure(); }

protected:
    Fields fields() const override { return {&version, &privateKey, &publicKey}; }
};

ZVTBuffer privateValue(EVP_PKEY* key, unsigned length) {
    BIGNUM* number = nullptr;
    checkCrypto<ZVTKRYException>(EVP_PKEY_get_bn_param(key, OSSL_PKEY_PARAM_PRIV_KEY, &number) == 1, ZVTError::badKey, "Key without a private value");
    // The number is wiped when it is freed, unlike the public numbers in numberOf.
    const ZVTOwned<BIGNUM, BN_clear_free> owned(number);
    ZVTBuffer value;
    value.setSensitiveData();
    value.resize(length);
    // Pads with leading zeros up to the fixed length. A private value of P-256 that happens to fit
    // into 31 bytes is still written as 32, the first of them zero. A number that needs more than
    // `length` bytes makes the call fail.
    checkCrypto<ZVTKRYException>(BN_bn2binpad(number, value.getValue(), static_cast<int>(length)) > 0, ZVTError::badKey, "Private value too long");
    return value;
}

// libcrypto's encoder does not write X25519 and X448 under id-ecPublicKey, so the keys of all our curves are encoded here.
ZVTBuffer encodePrivate(EVP_PKEY* key) {
    if (const ZVTCurve* curve = findCurve(key)) {
        // A point is one byte followed by two coordinates, and a private value is as long as one
        // coordinate. For P-256, 65 / 2 gives 32; for P-521, 133 / 2 gives 66.
        if (curve->group != nullptr)
            return encodePrivateKey(*curve, privateValue(key, curve->publicLength / 2), publicValue(key, curve->publicLength));
        ZVTBuffer value;
        value.setSensitiveData();
        value.resize(curve->publicLength);  // private values have the same length
        std::size_t length = value.getLength();
        checkCrypto<ZVTKRYException>(EVP_PKEY_get_raw_private_key(key, value.getValue(), &length) == 1, ZVTError::badKey,
                                     "Key without a private value");
        return encodePrivateKey(*curve, value);
    }
    // A null here leaves the length at 0, so both a failed conversion and a failed encoding end in
    // the same exception.
    ZVTOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(EVP_PKEY2PKCS8(key));
    unsigned char* der = nullptr;
    const int length = info ? i2d_PKCS8_PRIV_KEY_INFO(info.get(), &der) : 0;
    checkCrypto<ZVTKRYException>(length > 0, ZVTError::badKey, "Private key cannot be encoded");
    ZVTBuffer result = takeBytes(der, static_cast<std::size_t>(length));
    result.setSensitiveData();
    return result;
}
}  // namespace

ZVTBuffer encodePrivateKey(const ZVTCurve& curve, ZVTASNCBuffer value, ZVTASNCBuffer publicValue) {
    ZVTASNPrivateKeyInfo info;
    info.version = 0;
    info.privateKeyAlgorithm = curveAlgorithm(curve);
    // Must match what decodePrivate expects: a full ECPrivateKey for curves with a group, and a
    // bare OCTET STRING for X25519 and X448. For the latter, `publicValue` is not used.
    if (curve.group != nullptr) {
        ECPrivateKey inner;
        inner.privateKey = value;
        // Without a public value, the optional field is left out of the encoding altogether.
        if (!publicValue.empty())
            inner.publicKey = publicValue;
        info.privateKey = ZVTASNUtility::getDEREncoding(inner);
    } else {
        ZVTASNOctetString inner;
        inner.set_secure();
        inner = value;
        info.privateKey = ZVTASNUtility::getDEREncoding(inner);
    }
    return ZVTASNUtility::getDEREncoding(info);
}

const ZVTCurve* findCurve(const ZVTASNECParameters& parameters) {
    for (const ZVTCurve& curve : zvtCurves) {
        if (parameters.namedCurve == curve.oid)
            return &curve;
    }
    return nullptr;
}

const ZVTCurve* findCurve(const ZVTASNAlgorithmID& algorithm) {
    ZVTASNECParameters parameters;
    // Reading advances this copy, so an empty rest proves that the parameters were used up.
    // Malformed parameters or bytes after them give null, as an unknown curve does.
    ZVTASNCBuffer der = algorithm.parameters;
    return parameters.read(der) == 0 && der.empty() ? findCurve(parameters) : nullptr;
}

const ZVTCurve* findCurve(EVP_PKEY* key) {
    char group[64] = "";
    const std::string_view kind = kindOf(key);
    // libcrypto may name a group differently from our table: "prime256v1" and "P-256" are the same
    // curve. Both names are therefore turned into libcrypto's number and compared as such.
    const bool named = kind == ZVTASNOID::VALUE_EC_ecPublicKey && EVP_PKEY_get_group_name(key, group, sizeof group, nullptr) == 1;
    const int number = named ? OBJ_sn2nid(group) : NID_undef;
    for (const ZVTCurve& curve : zvtCurves) {
        // Curves without a group are recognised by the type of the key alone. The others need a
        // group name that could be read, so a key without one matches none of them.
        if (curve.group == nullptr ? kind == curve.kind : named && number == EC_curve_nist2nid(curve.group))
            return &curve;
    }
    return nullptr;
}

// A key is created from bytes or from a handle; the other form is created on first use.
struct ZVTKRYKey::State {
    int type, algorithm, format;
    // Each flag tells whether its form is final. It is set after the form is stored, and readers
    // must check it before they touch the form. The members are mutable because filling them does
    // not change which key it is.
    mutable std::atomic<bool> hasBlob{false}, hasHandle{false};
    mutable ZVTBuffer blob;
    mutable ZVTHandle<EVP_PKEY> handle;
    std::shared_ptr<const ZVTKRYPrivateKey> onToken;

    // Everything but a public key is marked as sensitive before any bytes arrive, whether they are
    // passed in or encoded later.
    State(int type_, int algorithm_, int format_) : type(type_), algorithm(algorithm_), format(format_) { blob.setSensitiveData(type != publicKey); }

    // std::call_once would make a system call for each new key, and a handshake has some twenty of them. If `make` fails, it returns false, and
    // the next caller tries again, because a lack of memory may pass.
    template <class Make>
    void makeOnce(std::atomic<bool>& made, Make make) const {
        // The usual path takes no lock. Acquire pairs with the release below, so a thread that
        // sees the flag also sees the finished form.
        if (made.load(std::memory_order_acquire))
            return;
        const std::lock_guard guard(d_making);
        // Another thread may have finished while this one waited. The lock already orders the
        // memory, so a relaxed read is enough.
        if (made.load(std::memory_order_relaxed))
            return;
        // If `make` throws, the flag stays unset and the lock is released, so a later caller can
        // try again.
        if (make())
            made.store(true, std::memory_order_release);
    }

    const EVP_MD_CTX* getSigningContext(const ZVTString& way, const std::function<ZVTHandle<EVP_MD_CTX>()>& prepare) const {
        // `prepare` runs under the same lock that makeOnce takes. It must not be the first to ask
        // this key for its handle or its bytes, or it would wait for itself; getHandle has to
        // succeed beforehand.
        const std::lock_guard guard(d_making);
        for (const auto& [known, context] : d_signingContexts) {
            if (known == way)
                return context.get();
        }
        // The context stays owned by the key, and the pointer remains valid when further ones are
        // added. Callers must not use it after the key's state is gone. If `prepare` throws,
        // nothing is added.
        return d_signingContexts.emplace_front(way, prepare()).second.get();
    }

private:
    mutable std::mutex d_making;
    mutable std::forward_list<std::pair<ZVTString, ZVTHandle<EVP_MD_CTX>>> d_signingContexts;
};

ZVTKRYKey::ZVTKRYKey() = default;

ZVTKRYKey::ZVTKRYKey(int type, int algorithm, int format, ZVTASNCBuffer blob) {
    // Built through a local pointer and published last. No other thread can know the state yet, so
    // its members are set without the lock.
    auto state = std::make_shared<State>(type, algorithm, format);
    state->blob.append(blob);
    state->hasBlob = true;
    d_state = state;
}

ZVTKRYKey::ZVTKRYKey(const ZVTASNSubjectPublicKeyInfo& key)
    : ZVTKRYKey(publicKey, algorithmOf(key.algorithm.algorithm), spki, ZVTASNUtility::getDEREncoding(key)) {}

ZVTKRYKey::ZVTKRYKey(const ZVTASNx509Certificate& certificate) : ZVTKRYKey(certificate.subjectPublicKeyInfo()) {
    X509* const owner = certificate.getX509();
    ZVTErrorQueueGuard guard;
    // The certificate's own decoded key is shared instead of decoding the bytes again. The pointer
    // still belongs to the certificate, so the key needs a reference of its own to outlive it.
    EVP_PKEY* const decoded = owner != nullptr ? X509_get0_pubkey(owner) : nullptr;
    if (decoded == nullptr || EVP_PKEY_up_ref(decoded) != 1)
        return;
    d_state->handle.reset(decoded);
    d_state->hasHandle = true;
}

ZVTKRYKey::ZVTKRYKey(const ZVTASNPrivateKeyInfo& key)
    : ZVTKRYKey(privateKey, algorithmOf(key.privateKeyAlgorithm.algorithm), pkcs8, ZVTASNUtility::getDEREncoding(key)) {}

ZVTKRYKey::ZVTKRYKey(int type, ZVTHandle<EVP_PKEY> handle) {
    if (!handle)
        throwError<ZVTKRYException>(ZVTError::badKey, "No key");
    // The format is that of the bytes that getKeyBlob will make: spki for a public key, pkcs8 for
    // any other type.
    auto state = std::make_shared<State>(type, algorithmOf(kindOf(handle.get())), type == publicKey ? spki : pkcs8);
    state->handle = std::move(handle);
    state->hasHandle = true;
    d_state = state;
}

ZVTKRYKey::ZVTKRYKey(const ZVTKRYKey& publicHalf, std::shared_ptr<const ZVTKRYPrivateKey> onToken) {
    auto state = std::make_shared<State>(privateKey, publicHalf.getAlgorithm(), token);
    // The handle holds only the public half, which tells the kind and size of the key. Private
    // operations go through `onToken`.
    if (EVP_PKEY* const shared = publicHalf.getHandle(); shared != nullptr && EVP_PKEY_up_ref(shared) == 1)
        state->handle.reset(shared);
    state->onToken = std::move(onToken);
    // Both forms are declared final, although the bytes are empty and the handle may be null.
    // Otherwise getKeyBlob would try to encode a private value that the handle does not have.
    state->hasBlob = state->hasHandle = true;
    d_state = state;
}

std::shared_ptr<const ZVTKRYPrivateKey> ZVTKRYKey::getTokenKey() const {
    return d_state ? d_state->onToken : nullptr;
}

bool ZVTKRYKey::empty() const {
    return d_state == nullptr;
}
int ZVTKRYKey::getType() const {
    return d_state ? d_state->type : none;
}
int ZVTKRYKey::getAlgorithm() const {
    return d_state ? d_state->algorithm : unknown;
}
int ZVTKRYKey::getFormat() const {
    return d_state ? d_state->format : 0;
}

const ZVTBuffer& ZVTKRYKey::getKeyBlob() const {
    static const ZVTBuffer nothing;
    if (!d_state)
        return nothing;
    const State& state = *d_state;
    // Without bytes, the key was created from a handle, so that handle is there to be encoded. A
    // failure throws, unlike in getHandle. The reference returned is into the shared state and
    // lives as long as it does.
    state.makeOnce(state.hasBlob, [&] {
        ZVTErrorQueueGuard guard;
        state.blob = state.type == publicKey ? encodePublic(state.handle.get()) : encodePrivate(state.handle.get());
        return true;
    });
    return state.blob;
}

EVP_PKEY* ZVTKRYKey::getHandle() const {
    if (!d_state)
        return nullptr;
    const State& state = *d_state;
    state.makeOnce(state.hasHandle, [&] {
        ZVTErrorQueueGuard guard;
        try {
            // Without a handle, the key was created from bytes, so they can be read without asking
            // for them through makeOnce. Raw keys match neither format and never get a handle.
            if (state.format == spki)
                state.handle = decodePublic(state.blob);
            else if (state.format == pkcs8)
                state.handle = decodePrivate(state.blob);
        } catch (const ZVTException&) {
            // The key is unusable. That is no error here, because chains are decoded before it is known which of their keys are needed.
        }
        return state.handle != nullptr;
    });
    // The flag is read again because decoding may have failed, and another thread may be trying
    // anew at this moment. The handle may be read only once the flag is set.
    return state.hasHandle.load(std::memory_order_acquire) ? state.handle.get() : nullptr;
}

const EVP_MD_CTX* ZVTKRYKey::getSigningContext(const ZVTString& way, const std::function<ZVTHandle<EVP_MD_CTX>()>& prepare) const {
    // The key must not be empty, as there is no state to keep the context in.
    return d_state->getSigningContext(way, prepare);
}

ZVTBuffer ZVTKRYKey::getPublicValue() const {
    if (getFormat() != spki)
        throwError<ZVTKRYException>(ZVTError::badKey, "Not a public key");
    if (!d_state->hasBlob) {  // a new key need not be encoded for this
        ZVTErrorQueueGuard guard;
        // If there are no bytes yet, the key came from a handle, so getHandle returns it without
        // decoding. Keys outside our curves, such as DH, take the longer way through their
        // encoding.
        if (const ZVTCurve* const curve = findCurve(getHandle()))
            return publicValue(getHandle(), curve->publicLength);
    }
    ZVTASNSubjectPublicKeyInfo info;
    ZVTASNUtility::setDEREncoding(info, getKeyBlob());
    // The content of the bit string as it stands. For RSA that is again DER, with the modulus and
    // the exponent.
    return ZVTBuffer(ZVTASNCBuffer(info.subjectPublicKey));
}

int ZVTKRYKey::getKeySizeInBits() const {
    // Secret bytes have no handle, so all their bits count: 16 bytes give 128. For other formats
    // libcrypto tells the size, and a key that cannot be decoded gives 0.
    if (getFormat() == raw)
        return static_cast<int>(getKeyBlob().getLength() * 8);
    EVP_PKEY* const key = getHandle();
    const int bits = key != nullptr ? EVP_PKEY_get_bits(key) : 0;
    return bits == 521 ? 512 : bits;
}
