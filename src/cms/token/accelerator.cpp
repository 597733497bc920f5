// Uses a token for ciphers, digests, random bytes and the ephemeral keys of handshakes.

#include <algorithm>
#include <functional>

#include "cms/asn1/utility.h"
#include "cms/base/trace.h"
#include "cms/token/hashes.h"
#include "cms/token/session.h"
#include "cms/token/token.h"

namespace {

using Cipher = ZVTKRYAccelerator::Cipher;
using KeyNumbers = ZVTKRYAccelerator::KeyNumbers;

// The name is the key that describe() looks up in the caller's map, and the key type goes into the
// template of the temporary key.
struct TokenCipher {
    Cipher cipher;
    const char* name;
    CK_MECHANISM_TYPE mechanism;
    CK_KEY_TYPE keyType;
};
constexpr TokenCipher tokenCiphers[] = {
    {Cipher::AES_CBC, "AES-CBC", CKM_AES_CBC, CKK_AES},
    {Cipher::TDEA_CBC, "3DES", CKM_DES3_CBC, CKK_DES3},
    {Cipher::AES_GCM, "AES-GCM", CKM_AES_GCM, CKK_AES},
};

// The cipher must have a row in tokenCiphers, because the search result is dereferenced at once. A
// new Cipher value therefore needs its row first.
const TokenCipher& rowOf(Cipher cipher) {
    return *std::ranges::find(tokenCiphers, cipher, &TokenCipher::cipher);
}
// As with rowOf, the number must be in the table, so 1 to 6.
CK_MECHANISM_TYPE mechanismOf(int hash) {
    return std::ranges::find(tokenHashes, hash, &ZVTPKCS11Hash::number)->mechanism;
}

// An object that exists on the token for one operation only.
struct PassingObject {
    // Only a reference, so the session must outlive this object.
    const ZVTPKCS11Session& session;
    CK_OBJECT_HANDLE handle = CK_INVALID_HANDLE;
    // Runs on exceptions too, so a failed operation leaves no key behind. The handle stays invalid
    // when creation failed, and then there is nothing to destroy.
    ~PassingObject() {
        if (handle != CK_INVALID_HANDLE)
            session->C_DestroyObject(session.handle(), handle);
    }
};

// Compares the lengths before it writes, so out must have room for the expected bytes but may be
// longer. After a decryption with a tag, the bytes behind the text keep their old content.
void copyResult(const ZVTBuffer& result, std::size_t expected, std::span<unsigned char> out) {
    if (result.getLength() != expected)
        throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The token's answer has a wrong length");
    std::copy_n(result.getValue(), expected, out.begin());
}

// Imports the job's key as a temporary object, runs the cipher in one piece and writes the result
// over data. On encryption, data holds the text followed by room for the tag; on decryption, the
// text followed by the tag.
void cryptIn(const ZVTPKCS11Session& session, const ZVTKRYAccelerator::CipherJob& job, std::span<unsigned char> data) {
    // A copy, because the template needs a pointer to a key type that is not const.
    TokenCipher row = rowOf(job.cipher);
    CK_ATTRIBUTE description[] = {numberAttribute<CKO_SECRET_KEY>(CKA_CLASS),
                                  {CKA_KEY_TYPE, &row.keyType, sizeof row.keyType},
                                  flagAttribute(CKA_TOKEN, false),
                                  flagAttribute(CKA_PRIVATE, false),
                                  flagAttribute(CKA_SENSITIVE, true),
                                  flagAttribute(job.decrypts ? CKA_DECRYPT : CKA_ENCRYPT, true),
                                  bytesAttribute(CKA_VALUE, job.key)};
    // PKCS#11 wants the lengths of the IV and the tag in bits here: an IV of 12 bytes gives 96, a
    // tag of 16 bytes gives 128.
    CK_GCM_PARAMS gcm{driverInput(job.iv), job.iv.getLength(), job.iv.getLength() * 8, driverInput(job.aad), job.aad.getLength(), job.tagLength * 8};
    CK_MECHANISM mechanism{row.mechanism, driverInput(job.iv), job.iv.getLength()};
    // CBC takes the bare IV as its parameter, GCM a structure. The mechanism only points to gcm,
    // which therefore has to live until the cipher is initialised.
    if (job.cipher == Cipher::AES_GCM)
        mechanism = {row.mechanism, &gcm, sizeof gcm};
    const auto initialise = job.decrypts ? session->C_DecryptInit : session->C_EncryptInit;
    PassingObject key{session};
    // Creating the key and initialising the cipher form one step, so that a repetition by the
    // session makes a new key instead of using a stale handle.
    const auto begin = [&] {
        key.handle = CK_INVALID_HANDLE;  // on a second call, the first key is gone, and its handle may be another key's
        const CK_RV result = session->C_CreateObject(session.handle(), description, std::size(description), &key.handle);
        return result == CKR_OK ? initialise(session.handle(), &mechanism, key.handle) : result;
    };
    checkDriver(session.begin(begin), "Starting a cipher");

    // Data must be at least as long as the tag. With 100 bytes and a tag of 16, encryption reads
    // 84 and yields 100, while decryption reads 100 and yields 84.
    const auto whole = static_cast<unsigned>(data.size()), text = whole - job.tagLength;
    ZVTBuffer result;
    // Set before the driver fills the buffer, since it receives the clear text on decryption.
    result.setSensitiveData();
    checkDriver(session.finish(job.decrypts ? session->C_Decrypt : session->C_Encrypt, {data.data(), job.decrypts ? whole : text}, result),
                "A cipher");
    // Data is overwritten only here, after the driver has succeeded. If an earlier step throws,
    // the caller's bytes are unchanged.
    copyResult(result, job.decrypts ? text : whole, data);
}

// The key pair serves one handshake. It is read out of the token, so that libcrypto can check the peer's value and compute the shared secret.
KeyNumbers generateIn(const ZVTPKCS11Session& session, CK_MECHANISM_TYPE type, std::vector<CK_ATTRIBUTE> group, CK_ATTRIBUTE_TYPE publicValue) {
    CK_MECHANISM mechanism{type, nullptr, 0};
    // The group was passed by value, so the template of the public key can grow here. Both halves
    // are session objects and vanish with the session at the latest.
    group.push_back(flagAttribute(CKA_TOKEN, false));
    // For the private half. It must be neither private nor sensitive, because the session has no
    // login and CKA_VALUE is read below.
    CK_ATTRIBUTE readable[] = {flagAttribute(CKA_TOKEN, false), flagAttribute(CKA_PRIVATE, false), flagAttribute(CKA_SENSITIVE, false),
                               flagAttribute(CKA_EXTRACTABLE, true)};
    PassingObject publicKey{session}, privateKey{session};
    checkDriver(session->C_GenerateKeyPair(session.handle(), &mechanism, group.data(), group.size(), readable, std::size(readable), &publicKey.handle,
                                           &privateKey.handle),
                "C_GenerateKeyPair");
    KeyNumbers numbers{session.read(publicKey.handle, publicValue), session.read(privateKey.handle, CKA_VALUE)};
    // A token may create the pair and still withhold a value. Half a pair is useless for a
    // handshake, so this counts as a failure.
    if (numbers.publicValue.empty() || numbers.privateValue.empty())
        throwError<ZVTPKCS11Exception>(ZVTError::tokenFailed, "The token does not give out its keys");
    return numbers;
}

// Gives each operation to the first token in the list that offers it. False or an empty optional
// means that no token has done the work, be it for want of a suitable one or because the attempt
// failed.
class TokenAccelerator final : public ZVTKRYAccelerator {
public:
    TokenAccelerator(std::vector<std::shared_ptr<ZVTPKCS11Token>> tokens, ZVTPKCS11Work work) : d_tokens(std::move(tokens)), d_work(work) {}

    // Only says that a token offers the cipher. crypt() can still return false afterwards.
    bool takes(Cipher cipher) const override { return forCipher(cipher) != nullptr; }
    bool takesDigest(int hash) const override { return forDigest(hash) != nullptr; }

    void describe(std::map<ZVTString, ZVTString>& handlers) const override {
        const auto enter = [&](const char* algorithm, const ZVTPKCS11Token* token) {
            // Changes existing entries only. Without the test, operator[] would add algorithms
            // that the caller did not list.
            if (token != nullptr && handlers.contains(algorithm))
                handlers[algorithm] = "PKCS11:" + token->getLabel();
        };
        for (const TokenCipher& row : tokenCiphers)
            enter(row.name, forCipher(row.cipher));
        for (const ZVTPKCS11Hash& hash : tokenHashes)
            enter(hash.name, forDigest(hash.number));
        enter("RANDOM", forRandom());
        enter("EC-KEYGEN", forKeys(CKM_EC_KEY_PAIR_GEN));
        enter("DH-KEYGEN", forKeys(CKM_DH_PKCS_KEY_PAIR_GEN));
    }

    // Nothing may escape from here, because of noexcept. attempt() handles the library's own
    // exceptions but lets bad_alloc through, so it is caught here.
    bool crypt(const CipherJob& job, std::span<unsigned char> data) const noexcept override {
        try {
            return attempt(forCipher(job.cipher), [&](const ZVTPKCS11Session& session) { cryptIn(session, job, data); });
        } catch (const std::bad_alloc&) {
            return false;
        }
    }

    // The size of out is the length demanded of the token: for SHA256 it must be 32, otherwise
    // copyResult throws and the result is false.
    bool digest(int hash, ZVTASNCBuffer data, std::span<unsigned char> out) const override {
        return attempt(forDigest(hash), [&](const ZVTPKCS11Session& session) {
            CK_MECHANISM mechanism{mechanismOf(hash), nullptr, 0};
            checkDriver(session.begin([&] { return session->C_DigestInit(session.handle(), &mechanism); }), "C_DigestInit");
            ZVTBuffer result;
            result.setSensitiveData();
            checkDriver(session.finish(session->C_Digest, data, result), "C_Digest");
            copyResult(result, out.size(), out);
        });
    }

    bool random(std::span<unsigned char> bytes) const override {
        return attempt(forRandom(), [&](const ZVTPKCS11Session& session) {
            checkDriver(session->C_GenerateRandom(session.handle(), bytes.data(), bytes.size()), "C_GenerateRandom");
        });
    }

    // The outcome of attempt() can be ignored, because made stays empty unless the work has run to
    // its end.
    std::optional<KeyNumbers> generate(const ZVTASNECParameters& curve) const override {
        std::optional<KeyNumbers> made;
        attempt(forKeys(CKM_EC_KEY_PAIR_GEN), [&](const ZVTPKCS11Session& session) {
            // Needs a variable of its own, since the attribute only points to these bytes while
            // the token generates the key.
            const ZVTBuffer name = ZVTASNUtility::getDEREncoding(curve);
            const KeyNumbers numbers = generateIn(session, CKM_EC_KEY_PAIR_GEN, {bytesAttribute(CKA_EC_PARAMS, name)}, CKA_EC_POINT);
            // CKA_EC_POINT is wrapped in a DER octet string. An uncompressed P-256 point arrives
            // as 67 bytes, of which the last 65 are the point itself.
            ZVTASNOctetString point;
            ZVTASNUtility::setDEREncoding(point, numbers.publicValue);
            made = {ZVTBuffer(ZVTASNCBuffer(point)), numbers.privateValue};
        });
        return made;
    }

    std::optional<KeyNumbers> generate(const ZVTASNDHParms& group) const override {
        std::optional<KeyNumbers> made;
        attempt(forKeys(CKM_DH_PKCS_KEY_PAIR_GEN), [&](const ZVTPKCS11Session& session) {
            // Both must live until generateIn returns, because the attributes point into them.
            const ZVTBuffer prime = group.prime.getUnsigned(), base = group.base.getUnsigned();
            // A Diffie-Hellman public key keeps its number in CKA_VALUE, just like the private
            // one, and without a wrapping.
            made = generateIn(session, CKM_DH_PKCS_KEY_PAIR_GEN, {bytesAttribute(CKA_PRIME, prime), bytesAttribute(CKA_BASE, base)}, CKA_VALUE);
        });
        return made;
    }

private:
    // Shared ownership keeps the tokens alive, so the plain pointers that first() returns stay
    // valid as long as this object. The order decides which token is preferred.
    const std::vector<std::shared_ptr<ZVTPKCS11Token>> d_tokens;
    const ZVTPKCS11Work d_work;

    template <class Test>
    const ZVTPKCS11Token* first(bool wanted, Test test) const {
        // If this kind of work is switched off, no token is even asked.
        const auto found = wanted ? std::ranges::find_if(d_tokens, [&](const auto& token) { return test(*token); }) : d_tokens.end();
        return found != d_tokens.end() ? found->get() : nullptr;
    }
    const ZVTPKCS11Token* firstWith(bool wanted, CK_MECHANISM_TYPE mechanism, CK_FLAGS purpose) const {
        return first(wanted, [&](const ZVTPKCS11Token& token) { return token.offers(mechanism, purpose); });
    }
    // Passes both purposes, because takes() is not told the direction.
    const ZVTPKCS11Token* forCipher(Cipher cipher) const { return firstWith(d_work.ciphers, rowOf(cipher).mechanism, CKF_ENCRYPT | CKF_DECRYPT); }
    const ZVTPKCS11Token* forDigest(int hash) const { return firstWith(d_work.digests, mechanismOf(hash), CKF_DIGEST); }
    const ZVTPKCS11Token* forKeys(CK_MECHANISM_TYPE mechanism) const { return firstWith(d_work.keyGeneration, mechanism, CKF_GENERATE_KEY_PAIR); }
    const ZVTPKCS11Token* forRandom() const { return first(d_work.random, std::mem_fn(&ZVTPKCS11Token::offersRandom)); }

    // Runs the work in a session without login, which lasts until the work returns. An exception
    // of the library is traced and becomes false, so a failing token does not end the caller's
    // operation.
    template <class Work>
    static bool attempt(const ZVTPKCS11Token* token, Work work) {
        if (token == nullptr)
            return false;
        try {
            work(ZVTPKCS11Session(token->getSessions(), ZVTPKCS11Session::Login::unneeded));
            return true;
        } catch (const ZVTException& exception) {
            exception.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
            return false;
        }
    }
};

}  // namespace

std::shared_ptr<const ZVTKRYAccelerator> makeTokenAccelerator(std::vector<std::shared_ptr<ZVTPKCS11Token>> tokens, ZVTPKCS11Work work) {
    return std::make_shared<TokenAccelerator>(std::move(tokens), work);
}
