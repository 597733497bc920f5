/*
 * Reads a PKCS#12 file by means of libcrypto and hands its certificates and keys to the store.
 * Reader first checks the MAC, which also settles whether a missing password is an empty or a null
 * one, and then walks through the bags of each safe with the password in that form. The work of a
 * password is counted before libcrypto derives a key from it, and one ZVTPasswordWork adds it up
 * for the whole file. That class and zvtDemandCipher, which tells a missing cipher from a wrong
 * password, also serve the PEM keyring.
 */
#include <openssl/bio.h>
#include <openssl/pkcs12.h>
#include <openssl/x509.h>

#include <algorithm>

#include "cms/asn1/utility.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/utility.h"
#include "cms/store/contents.h"

namespace {
// Frees the bags as well as the stack. ZVTOwned needs a function with a single argument, hence
// this wrapper.
void freeBags(STACK_OF(PKCS12_SAFEBAG) * bags) {
    sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
}
void freeSafes(STACK_OF(PKCS7) * safes) {
    sk_PKCS7_pop_free(safes, PKCS7_free);
}
using Bags = ZVTOwned<STACK_OF(PKCS12_SAFEBAG), freeBags>;
using Safes = ZVTOwned<STACK_OF(PKCS7), freeSafes>;

// Returns the output of an i2d function in a buffer marked sensitive.
template <class T, class Encode>
ZVTBuffer encoded(const T* object, Encode encode) {
    // Null makes the i2d function allocate the output, which then has to be freed here.
    unsigned char* bytes = nullptr;
    const int length = encode(object, &bytes);
    checkCrypto<ZVTASNException>(length > 0, ZVTError::badDER, "Damaged entry in a PKCS#12 file");
    ZVTBuffer result;
    result.setSensitiveData();
    result.append(static_cast<unsigned>(length), bytes);
    // The object may be a private key, so the bytes are wiped too.
    OPENSSL_clear_free(bytes, static_cast<std::size_t>(length));
    return result;
}

// With a scheme, a missing cipher is reported before the password is blamed. A failed MAC passes
// none, because no cipher is involved there.
[[noreturn]] void refusePassword(const X509_ALGOR* scheme = nullptr) {
    zvtDemandCipher(scheme);
    throwError<ZVTDBException>(ZVTError::wrongPKCS12Password, libcryptoError("Wrong password for a PKCS#12 file"));
}

// Decodes the parameters of an algorithm. The result is null if they are missing, are no sequence
// or do not fit the kind, so callers must test it.
template <class Parameters>
auto unpack(const X509_ALGOR* algorithm, const ASN1_ITEM* kind) {
    const auto release = [kind](Parameters* parameters) { ASN1_item_free(reinterpret_cast<ASN1_VALUE*>(parameters), kind); };
    return std::unique_ptr<Parameters, decltype(release)>(static_cast<Parameters*>(ASN1_TYPE_unpack_sequence(kind, algorithm->parameter)), release);
}

// Without a password, some old programs used a null one, others an empty one. The two give different keys.
struct Password {
    // For "abc" the buffer has 4 bytes and length() returns 3.
    ZVTBuffer text;  // followed by a NUL
    bool absent = false;

    // Thanks to the NUL, even an empty password has a byte to point to, and so differs from the
    // null pointer of an absent one.
    explicit Password(const ZVTPasswordEncryptor& password) : text(password.getPassword()) { text.append(static_cast<unsigned char>(0)); }
    const char* value() const { return absent ? nullptr : reinterpret_cast<const char*>(text.getValue()); }
    int length() const { return absent ? 0 : static_cast<int>(text.getLength()) - 1; }
    bool isEmpty() const { return text.getLength() == 1; }
};

// Contents is a protected member of ZVTDataStore and cannot be named here. So the methods are
// templates, and ZVTP12DataStore supplies the type.
class Reader {
public:
    template <class Contents>
    static Contents read(ZVTASNCBuffer file, const ZVTPasswordEncryptor& secret, bool strong) {
        ZVTErrorQueueGuard guard;
        ZVTOwned<BIO, BIO_free> input(BIO_new_mem_buf(file.getValue(), cryptoLength(file.getLength())));
        // Created in our context, so that files with old ciphers can be opened too.
        PKCS12* made = PKCS12_init_ex(NID_pkcs7_data, cryptoLibrary(), nullptr);
        const bool decoded = !file.empty() && d2i_PKCS12_bio(input.get(), &made) != nullptr;
        const ZVTOwned<PKCS12, PKCS12_free> p12(made);  // after some failures the object still exists; others free it and set `made` to null
        checkCrypto<ZVTDBException>(decoded, ZVTError::badFormat, "Not a PKCS#12 file");

        Password password(secret);
        ZVTPasswordWork work;
        // Without a MAC, a wrong password shows only when something is decrypted, and an empty
        // password stays an empty one.
        if (PKCS12_mac_present(p12.get())) {
            const X509_ALGOR* scheme = nullptr;
            const ASN1_INTEGER* rounds = nullptr;
            PKCS12_get0_mac(nullptr, &scheme, nullptr, &rounds, p12.get());
            // The rounds stand beside an older MAC, but within the scheme of a PBMAC1 one. Both
            // are counted, before the MAC is computed; a part that does not apply adds little or
            // nothing.
            work.begin({rounds});
            work.begin(scheme);
            const auto verified = [&] { return PKCS12_verify_mac(p12.get(), password.value(), password.length()) == 1; };
            if (!verified()) {
                // Only an empty password gets a second try, as a null one. If that succeeds,
                // `absent` stays set, and the decryption of safes and keys below uses null as
                // well.
                password.absent = password.isEmpty();
                if (!password.absent || !verified())
                    refusePassword();
            }
        }
        Contents contents;
        const Safes safes(PKCS12_unpack_authsafes(p12.get()));
        checkCrypto<ZVTDBException>(safes != nullptr, ZVTError::badFormat, "Damaged PKCS#12 file");
        for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) {
            PKCS7* const safe = sk_PKCS7_value(safes.get(), i);
            Bags bags;
            if (PKCS7_type_is_data(safe)) {
                bags.reset(PKCS12_unpack_p7data(safe));
                checkCrypto<ZVTDBException>(bags != nullptr, ZVTError::badFormat, "Damaged PKCS#12 file");
            } else if (PKCS7_type_is_encrypted(safe)) {
                // A damaged file may lack the encrypted content.
                const X509_ALGOR* const scheme = safe->d.encrypted != nullptr ? safe->d.encrypted->enc_data->algorithm : nullptr;
                work.begin(scheme);
                bags.reset(PKCS12_unpack_p7encdata(safe, password.value(), password.length()));
                if (!bags)
                    refusePassword(scheme);
            }
            // A key bag without encryption of its own is acceptable under `strong` if its whole
            // safe is encrypted. A safe of another type leaves `bags` null, and walk then does
            // nothing.
            walk(bags.get(), password, work, !strong || PKCS7_type_is_encrypted(safe), contents, 0);
        }
        return contents;
    }

private:
    template <class Contents>
    static void walk(const STACK_OF(PKCS12_SAFEBAG) * bags, const Password& password, ZVTPasswordWork& work, bool takesPlainKeys, Contents& contents,
                     int depth) {
        // Bags may contain bags, and the file decides how deep. The outermost have depth 0, so
        // nine levels are read and a tenth is refused before the recursion can exhaust the stack.
        if (depth > 8)
            throwError<ZVTDBException>(ZVTError::badFormat, "Damaged PKCS#12 file");
        for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags); ++i) {
            PKCS12_SAFEBAG* const bag = sk_PKCS12_SAFEBAG_value(bags, i);
            typename Contents::Attributes attributes;
            const auto freeText = [](char* text) { OPENSSL_free(text); };
            // Without a friendly name the result is null and the label stays empty; take then
            // looks for another one.
            if (const std::unique_ptr<char, decltype(freeText)> name(PKCS12_get_friendlyname(bag), freeText); name)
                attributes.label = name.get();
            // Bags of other types, such as revocation lists, are passed over.
            switch (PKCS12_SAFEBAG_get_nid(bag)) {
                case NID_certBag:
                    if (PKCS12_SAFEBAG_get_bag_nid(bag) == NID_x509Certificate) {
                        const ZVTOwned<X509, X509_free> certificate(PKCS12_SAFEBAG_get1_cert(bag));
                        checkCrypto<ZVTASNException>(certificate != nullptr, ZVTError::badDER, "Damaged certificate");
                        contents.certificates.push_back({attributes, ZVTASNx509Certificate(encoded(certificate.get(), i2d_X509))});
                    }
                    break;
                case NID_keyBag:
                    if (!takesPlainKeys)
                        throwError<ZVTDBException>(ZVTError::wrongPassword, "A private key without a password is not allowed");
                    addKey(PKCS12_SAFEBAG_get0_p8inf(bag), attributes, contents);
                    break;
                // This key is encrypted by itself, so it is accepted whatever takesPlainKeys says.
                case NID_pkcs8ShroudedKeyBag: {
                    const X509_ALGOR* scheme = nullptr;
                    X509_SIG_get0(PKCS12_SAFEBAG_get0_pkcs8(bag), &scheme, nullptr);
                    // Each key has its own salt and rounds, so each one adds to the total.
                    work.begin(scheme);
                    const ZVTOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(
                        PKCS12_decrypt_skey_ex(bag, password.value(), password.length(), cryptoLibrary(), nullptr));
                    if (!info)
                        refusePassword(scheme);
                    addKey(info.get(), attributes, contents);
                    break;
                }
                case NID_safeContentsBag:
                    // Inner bags share the encryption of their safe, so takesPlainKeys is passed
                    // on unchanged.
                    walk(PKCS12_SAFEBAG_get0_safes(bag), password, work, takesPlainKeys, contents, depth + 1);
                    break;
            }
        }
    }

    template <class Contents, class Attributes>
    static void addKey(const PKCS8_PRIV_KEY_INFO* source, const Attributes& attributes, Contents& contents) {
        ZVTASNPrivateKeyInfo info;
        ZVTASNUtility::setDEREncoding(info, encoded(source, i2d_PKCS8_PRIV_KEY_INFO));
        const ZVTKRYKey key(info);
        if (key.getHandle() == nullptr)
            throwError<ZVTKRYException>(ZVTError::badKey, "Damaged or unknown private key");
        contents.keys.push_back({attributes, key});
    }
};
}  // namespace

// Returns without a word if the cipher is available or cannot be determined; the caller then
// reports its own error.
void zvtDemandCipher(const X509_ALGOR* scheme) {
    if (scheme == nullptr)
        return;
    int cipher = NID_undef;
    // Older schemes imply their cipher, and libcrypto's table gives it: 40-bit RC2 for
    // pbeWithSHA1And40BitRC2-CBC, for example. PBES2 names the cipher in its parameters instead.
    if (const int kind = OBJ_obj2nid(scheme->algorithm); kind != NID_pbes2) {
        if (EVP_PBE_find(EVP_PBE_TYPE_OUTER, kind, &cipher, nullptr, nullptr) != 1)
            return;
    } else if (const auto parts = unpack<PBE2PARAM>(scheme, ASN1_ITEM_rptr(PBE2PARAM))) {
        cipher = OBJ_obj2nid(parts->encryption->algorithm);
    }
    const char* const name = OBJ_nid2sn(cipher);
    // The test for an unknown cipher must come first, because there is no useful name to fetch
    // then. The fetch uses the same library context as the decryption, so it finds the same
    // providers.
    if (cipher <= NID_undef || ZVTOwned<EVP_CIPHER, EVP_CIPHER_free>(EVP_CIPHER_fetch(cryptoLibrary(), name, nullptr)))
        return;
    throwError<ZVTDBException>(ZVTError::badFormat, ZVTString("libcrypto, or its legacy provider, lacks the cipher of this key file: ") + name);
}

// Parameters that cannot be decoded here cost nothing, because libcrypto refuses them too.
void ZVTPasswordWork::begin(const X509_ALGOR* scheme) {
    if (scheme == nullptr || scheme->parameter == nullptr)
        return;
    // PBES2 and PBMAC1 wrap a separate derivation algorithm. In other schemes the salt and rounds
    // are the parameters themselves, so the scheme is its own derivation.
    const int kind = OBJ_obj2nid(scheme->algorithm);
    if (kind != NID_pbes2 && kind != NID_pbmac1)
        return derive(scheme);
    if (const auto parts = unpack<PBE2PARAM>(scheme, ASN1_ITEM_rptr(PBE2PARAM)))  // the parameters of both begin with the derivation
        derive(parts->keyfunc);
}

void ZVTPasswordWork::derive(const X509_ALGOR* derivation) {
    const int kind = OBJ_obj2nid(derivation->algorithm);
    if (derivation->parameter == nullptr)
        return;
    if (kind == NID_id_pbkdf2) {
        if (const auto found = unpack<PBKDF2PARAM>(derivation, ASN1_ITEM_rptr(PBKDF2PARAM)))
            begin({found->iter});
    } else if (kind == NID_id_scrypt) {
        // The cost of scrypt grows with all three numbers. For 16384, 8 and 1 it counts as 131072
        // rounds.
        if (const auto found = unpack<SCRYPT_PARAMS>(derivation, ASN1_ITEM_rptr(SCRYPT_PARAMS)))
            begin({found->costParameter, found->blockSize, found->parallelizationParameter});
    } else if (const auto found = unpack<PBEPARAM>(derivation, ASN1_ITEM_rptr(PBEPARAM))) {
        begin({found->iter});
    }
}

void ZVTPasswordWork::begin(std::initializer_list<const ASN1_INTEGER*> factors) {
    // A million rounds take a quarter of a second.
    constexpr std::uint64_t mostAtOnce = 10'000'000, mostInAll = 5 * mostAtOnce, tooMany = mostAtOnce + 1;
    std::uint64_t rounds = 1;
    for (const ASN1_INTEGER* factor : factors) {
        std::uint64_t value = 1;
        // A null factor counts as 1, which is the default when a MAC states no rounds. A negative
        // number, or one beyond 64 bits, cannot be read and counts as too many.
        if (factor != nullptr && ASN1_INTEGER_get_uint64(&value, factor) != 1)
            value = tooMany;
        // Neither operand exceeds 10,000,001, so the product is at most about 10^14 and cannot
        // overflow before it is capped.
        rounds = std::min(rounds * std::min(value, tooMany), tooMany);
    }
    d_rounds += rounds;
    // Exactly 10,000,000 rounds pass, one more does not. Five such derivations reach the total of
    // 50,000,000 and still pass; any further round is refused.
    if (rounds == tooMany || d_rounds > mostInAll)
        throwError<ZVTDBException>(ZVTError::badFormat, "The password of a key file takes too many rounds");
}

// The base constructor has already called retryOldCiphers, so this happens before the file is
// decrypted.
ZVTP12DataStore::ZVTP12DataStore(const ZVTString& fileName, const ZVTPasswordEncryptor& password, bool strong) {
    take(Reader::read<Contents>(zvtReadKeyFile(fileName), password, strong));
}
