// Private keys that never leave their token. Data is hashed here, and only the digest is sent, because that is what every token can sign.

#include "cms/token/key.h"

#include <optional>

#include "cms/asn1/utility.h"
#include "cms/crypto/algorithms.h"
#include "cms/crypto/libcrypto.h"
#include "cms/crypto/privatekey.h"
#include "cms/token/hashes.h"
#include "cms/token/session.h"

namespace {

// What an RSA signature with PKCS#1 v1.5 padding really signs: the digest together with the
// identifier of its hash. The order in fields() is the order of the encoding.
class DigestInfo : public ZVTASNSequence {
public:
    ZVTASNAlgorithmID algorithm;
    ZVTASNOctetString digest;

protected:
    Fields fields() const override { return {&algorithm, &digest}; }
};

// The form in which X.509 and CMS carry ECDSA signatures, unlike the bare numbers that a token
// returns.
class ECDSASignature : public ZVTASNSequence {
public:
    ZVTASNInteger r, s;

protected:
    Fields fields() const override { return {&r, &s}; }
};

// Lets libcrypto compare the names, so that aliases such as "SHA2-256" find the row of SHA256.
// Rows whose digest cannot be fetched are skipped. The token is not asked. The reference points
// into the constant table and stays valid.
const ZVTPKCS11Hash& findTokenHash(const char* name, bool fips) {
    for (const ZVTPKCS11Hash& hash : tokenHashes) {
        if (const EVP_MD* const digest = fetchedDigest(hash.number, fips); digest != nullptr && EVP_MD_is_a(digest, name) == 1)
            return hash;
    }
    throwError<ZVTKRYException>(ZVTError::notOffered, "No provider offers this hash");
}

ZVTBuffer digestOf(const ZVTPKCS11Hash& hash, ZVTASNCBuffer data, bool fips) {
    ZVTErrorQueueGuard guard;
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    checkCrypto<ZVTKRYException>(EVP_Digest(data.getValue(), data.getLength(), digest, &length, ownDigest(hash.number, fips), nullptr) == 1,
                                 ZVTError::cryptoFailed, "Digest");
    return ZVTBuffer(length, digest);
}

// CKM_RSA_PKCS only adds the padding, so the DigestInfo has to be made here. The algorithm gets an
// explicit NULL as its parameters. A SHA256 digest of 32 bytes becomes 51 bytes.
ZVTBuffer encodeDigestInfo(const ZVTPKCS11Hash& hash, ZVTASNCBuffer digest) {
    ZVTASNNull null;
    null.set();
    DigestInfo info;
    info.algorithm = ZVTASNAlgorithmID(hash.oid, ZVTASNUtility::getDEREncoding(null));
    info.digest = digest;
    return ZVTASNUtility::getDEREncoding(info);
}

// A token returns the two numbers one after the other, in equal lengths.
ZVTBuffer encodeECDSASignature(ZVTASNCBuffer numbers) {
    // A P-256 signature has 64 bytes, so r and s take 32 each.
    const unsigned half = numbers.getLength() / 2;
    ECDSASignature signature;
    // The halves are unsigned, whereas a DER integer has a sign: a first byte of 0x80 or more
    // needs a zero in front of it.
    signature.r = ZVTASNInteger::fromUnsigned(numbers.sub(0, half));
    signature.s = ZVTASNInteger::fromUnsigned(numbers.sub(half, half));
    return ZVTASNUtility::getDEREncoding(signature);
}

// Certificates that are only for RSA-PSS may also prescribe a hash and a salt.
std::optional<ZVTKRYPrivateKey::Pss> demandedPss(const ZVTKRYKey& publicKey) {
    // Ordinary RSA keys also end here, so they are tested with PKCS#1 v1.5 padding.
    if (EVP_PKEY_is_a(publicKey.getHandle(), "RSA-PSS") != 1)
        return {};
    ZVTASNSubjectPublicKeyInfo spki;
    ZVTASNUtility::setDEREncoding(spki, publicKey.getKeyBlob());
    // These values stand if the key has no parameters, because then it does not restrict the hash
    // or the salt.
    ZVTKRYPrivateKey::Pss pss{"SHA256", "SHA256", 32};
    if (const ZVTASNCBuffer demands = spki.algorithm.parameters; !demands.empty())
        ZVTASNUtility::decodePSSParams(demands, pss.hash, pss.maskHash, pss.saltLength);
    return pss;
}

// Opens a session for each operation, finds the private key in it and lets the token compute. The
// public key serves to recognise the right object and gives the lengths.
class TokenKey final : public ZVTKRYPrivateKey {
public:
    TokenKey(std::shared_ptr<const ZVTPKCS11Token> token, const ZVTPKCS11ObjectName& name, const ZVTKRYKey& publicKey)
        : d_token(std::move(token)),
          d_name(name),
          d_publicKey(publicKey),
          d_isRSA(publicKey.getAlgorithm() == ZVTKRYKey::RSA),
          d_length(static_cast<unsigned>(EVP_PKEY_get_bits(publicKey.getHandle()) + 7) / 8) {}

    ZVTBuffer sign(const char* hashName, const Pss* pss, ZVTASNCBuffer data, bool fips) const override {
        return signData(hashName, pss, data, fips, [&](CK_MECHANISM mechanism, ZVTASNCBuffer input) { return signWith(mechanism, input); });
    }
    // The caller supplies the complete input, including any DigestInfo. The token only pads and
    // signs it.
    ZVTBuffer signUnhashed(ZVTASNCBuffer data, bool) const override { return signWith({CKM_RSA_PKCS, nullptr, 0}, data); }

    ZVTBuffer decrypt(ZVTASNCBuffer data, bool) const override { return decryptWith(CKM_RSA_PKCS, data); }
    // Needs both the option of the token and its support for RSA without padding.
    bool offersWholeBlock() const override { return d_token->getOptions().rsaSafeGuard && d_token->askFor(CKM_RSA_X_509, CKF_DECRYPT); }
    // A PKCS#1 block begins with a zero byte. If the driver dropped it, everything behind it would
    // be shifted, so the full length is restored.
    ZVTBuffer decryptWholeBlock(ZVTASNCBuffer data, bool) const override { return widened(decryptWith(CKM_RSA_X_509, data)); }

    // The private key cannot be read, but its signatures show whether it belongs to the public one.
    bool belongsTo(const ZVTKRYKey& publicKey, bool fips) const override {
        return signsFor(publicKey, fips, [&](CK_MECHANISM mechanism, ZVTASNCBuffer input) { return signWith(mechanism, input); });
    }

private:
    const std::shared_ptr<const ZVTPKCS11Token> d_token;
    const ZVTPKCS11ObjectName d_name;
    // Its key blob is also the key under which sessions remember the handle.
    const ZVTKRYKey d_publicKey;
    const bool d_isRSA;
    // Rounded up: 2048 bits give 256 bytes, and P-521 gives (521 + 7) / 8 = 66.
    const unsigned d_length;  // in bytes, of the modulus or of the order of the curve

    // Hashes the data and prepares mechanism and input for PSS, PKCS#1 v1.5 or ECDSA. The actual
    // signing is a parameter, so that findKey can test a certain object in an open session by the
    // same path that real signatures take.
    template <class Sign>
    ZVTBuffer signData(const char* hashName, const Pss* pss, ZVTASNCBuffer data, bool fips, Sign sign) const {
        const ZVTPKCS11Hash& hash = findTokenHash(hashName, fips);
        ZVTBuffer digest = digestOf(hash, data, fips);
        if (pss != nullptr) {
            // The mechanism points to this local variable, so sign must have finished with it when
            // it returns.
            CK_RSA_PKCS_PSS_PARAMS padding{hash.mechanism, findTokenHash(pss->maskHash.c_str(), fips).maskFunction,
                                           static_cast<CK_ULONG>(pss->saltLength)};
            return sign({CKM_RSA_PKCS_PSS, &padding, sizeof padding}, digest);
        }
        if (d_isRSA)
            return sign({CKM_RSA_PKCS, nullptr, 0}, encodeDigestInfo(hash, digest));
        // With P-256, a SHA512 digest shrinks from 64 to 32 bytes. With P-521 the limit is 66, so
        // nothing is cut.
        digest.truncate(std::min(digest.getLength(), d_length));  // ECDSA uses no more, and some cards refuse more
        return encodeECDSASignature(sign({CKM_ECDSA, nullptr, 0}, digest));
    }

    // Signs a fixed text and verifies the result with the public key. A key restricted to PSS must
    // be tested with the hash and salt it demands.
    template <class Sign>
    bool signsFor(const ZVTKRYKey& publicKey, bool fips, Sign sign) const {
        const ZVTASNCBuffer probe(std::string_view("Does this key belong to its certificate?"));
        const std::optional<Pss> pss = demandedPss(publicKey);
        const ZVTString hashName = pss ? pss->hash : "SHA256";
        const ZVTBuffer signature = signData(hashName.c_str(), pss ? &*pss : nullptr, probe, fips, sign);
        const EVP_MD* const hash = fetchedDigest(findTokenHash(hashName.c_str(), fips).number, fips);
        return ZVTKRYVerificationAlgorithm(hash, publicKey, fips).verify(probe, signature);
    }

    ZVTBuffer signWith(CK_MECHANISM mechanism, ZVTASNCBuffer input) const {
        const ZVTPKCS11Session session(d_token->getSessions(), ZVTPKCS11Session::Login::needed);
        checkDriver(begin(session, session->C_SignInit, mechanism), "C_SignInit");
        ZVTBuffer signature;
        checkDriver(session.finish(session->C_Sign, input, signature), "C_Sign");
        return padded(signature);
    }

    // Only RSA signatures are widened, to the length of the modulus. Zeros in front of an ECDSA
    // signature would move the border between its two numbers.
    ZVTBuffer padded(const ZVTBuffer& signature) const { return d_isRSA ? ZVTBuffer(ZVTASNCBuffer(widened(signature))) : signature; }

    // Drivers report bad padding with many different codes. Once the token has seen the input, all failures must look the same and take the same
    // path.
    ZVTBuffer decryptWith(CK_MECHANISM_TYPE type, ZVTASNCBuffer data) const {
        // Input that is too long is refused here, before a session is opened.
        const ZVTBuffer input = widened(data);
        const ZVTPKCS11Session session(d_token->getSessions(), ZVTPKCS11Session::Login::needed);
        // The token has not seen the input yet, so the driver's own code may still be reported.
        checkDriver(begin(session, session->C_DecryptInit, {type, nullptr, 0}), "C_DecryptInit");
        ZVTBuffer clear;
        clear.setSensitiveData();
        // Does not use checkDriver, because its message would contain the driver's code and so
        // tell one failure from another.
        if (session.finish(session->C_Decrypt, input, clear) != CKR_OK)
            throwError<ZVTKRYException>(ZVTError::badPadding, "RSA operation failed");
        return clear;
    }

    // Peers and drivers may omit leading zeros.
    ZVTBuffer widened(ZVTASNCBuffer number) const {
        if (number.getLength() > d_length)
            throwError<ZVTKRYException>(ZVTError::badPadding, "Longer than the RSA key");
        ZVTBuffer wide;
        wide.setSensitiveData();
        // Puts the zeros in front: a number of 254 bytes for a key of 256 gets two of them.
        wide.resize(d_length - number.getLength());
        wide.append(number);
        return wide;
    }

    // C_SignInit and C_DecryptInit have the same signature, so one type serves both. The search
    // for the key is part of the step, so a repetition by the session also looks up the handle
    // again.
    CK_RV begin(const ZVTPKCS11Session& session, CK_C_SignInit initialise, CK_MECHANISM mechanism) const {
        return session.begin([&] { return beginOnce(session, initialise, mechanism); });
    }

    // The session remembers the handle of the key. A new login or a replaced key may have made it invalid.
    CK_RV beginOnce(const ZVTPKCS11Session& session, CK_C_SignInit initialise, CK_MECHANISM mechanism) const {
        const ZVTBuffer& name = d_publicKey.getKeyBlob();
        if (const auto known = session.knownKeys().find(name); known != session.knownKeys().end()) {
            const CK_RV result = initialise(session.handle(), &mechanism, known->second);
            // Only a stale handle leads to a new search. Success and all other errors go straight
            // back to the session.
            if (result != CKR_KEY_HANDLE_INVALID && result != CKR_OBJECT_HANDLE_INVALID)
                return result;
            session.knownKeys().erase(known);
        }
        // May make test signatures in this same session, so the real operation must not be
        // initialised before the search is over.
        const auto [object, isCertain] = findKey(session);
        // A guess is used once but not remembered.
        if (isCertain)
            session.knownKeys()[name] = object;
        return initialise(session.handle(), &mechanism, object);
    }

    // Several keys may have the same identifier. Then a test signature shows which of them belongs to the public key.
    std::pair<CK_OBJECT_HANDLE, bool> findKey(const ZVTPKCS11Session& session) const {
        // The identifier takes precedence; the label is searched for only if there is none.
        const CK_ATTRIBUTE name = d_name.id.empty() ? bytesAttribute(CKA_LABEL, d_name.label) : bytesAttribute(CKA_ID, d_name.id);
        std::vector<CK_OBJECT_HANDLE> found =
            session.find({numberAttribute<CKO_PRIVATE_KEY>(CKA_CLASS), tokenKeyType(d_publicKey.getAlgorithm()), name});
        if (found.empty())
            throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The key is no longer on the token");
        // A single match is taken without a test signature.
        if (found.size() == 1)
            return {found.front(), true};
        // Objects with the right label come first, so they are tested first and one of them is the
        // fallback. The others keep their order.
        std::stable_partition(found.begin(), found.end(), [&](CK_OBJECT_HANDLE each) { return session.read(each, CKA_LABEL) == d_name.label; });
        bool isCertain = true;
        const auto fitting = std::ranges::find_if(found, [&](CK_OBJECT_HANDLE each) { return signsForPublicKey(session, each, isCertain); });
        // If no candidate fits, the first one is used all the same, and the token or the verifier
        // has the last word.
        return {fitting != found.end() ? *fitting : found.front(), isCertain};
    }

    // Also returns true if this cannot be determined. If a passing problem of the token is the reason, isCertain becomes false, so that the next
    // operation searches again.
    bool signsForPublicKey(const ZVTPKCS11Session& session, CK_OBJECT_HANDLE object, bool& isCertain) const {
        // Declared outside the try block, because the handler below needs the driver's own code.
        CK_RV result = CKR_OK;
        try {
            return signsFor(d_publicKey, false, [&](CK_MECHANISM mechanism, ZVTASNCBuffer input) {
                ZVTBuffer signature;
                result = session.begin([&] { return session->C_SignInit(session.handle(), &mechanism, object); });
                if (result == CKR_OK)
                    result = session.finish(session->C_Sign, input, signature);
                // Throws before signsFor can verify an empty signature, which would wrongly count
                // as proof against this key.
                checkDriver(result, "C_Sign");
                return padded(signature);
            });
        } catch (const ZVTKRYException&) {  // the signature is too long for this public key
            return false;
        } catch (const ZVTPKCS11Exception&) {
            // CKR_DEVICE_ERROR may pass, so it makes the choice uncertain. A code such as
            // CKR_KEY_FUNCTION_NOT_PERMITTED would come again, so the choice may be remembered.
            isCertain = isCertain && !isAboutToken(result);
            return true;
        }
    }
};

}  // namespace

// Everything but RSA counts as EC, which is enough because makeTokenKey admits only these two.
CK_ATTRIBUTE tokenKeyType(int algorithm) {
    return algorithm == ZVTKRYKey::RSA ? numberAttribute<CKK_RSA>(CKA_KEY_TYPE) : numberAttribute<CKK_EC>(CKA_KEY_TYPE);
}

// Returns an empty key for other algorithms or without a libcrypto handle, which TokenKey needs
// for its length. Otherwise the result combines the public key with a private part that works
// through the token.
ZVTKRYKey makeTokenKey(std::shared_ptr<const ZVTPKCS11Token> token, const ZVTPKCS11ObjectName& name, const ZVTKRYKey& publicKey) {
    const int algorithm = publicKey.getAlgorithm();
    if ((algorithm != ZVTKRYKey::RSA && algorithm != ZVTKRYKey::EC) || publicKey.getHandle() == nullptr)
        return {};
    return ZVTKRYKey(publicKey, std::make_shared<TokenKey>(std::move(token), name, publicKey));
}
