/*
 * Computes digests, HMACs, HKDF keys, Base64 and AES messages in one call each, and converts keys
 * to their ASN.1 types. A null factory stands for one shared default. Digests, HMACs and HKDF
 * normally go straight to the engine's plain functions, and a factory in FIPS mode takes them off
 * that path. AES always runs on an algorithm object made by the factory. The self-test sends a
 * given factory through these same calls.
 */
#include "cms/crypto/utility.h"

#include <openssl/sha.h>

#include <bit>

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"
#include "cms/crypto/digest.h"
#include "cms/crypto/libcrypto.h"

namespace {
using Factory = ZVTKRYUtility::Factory;
using View = ZVTASNCBuffer;
using ZVTKRYUtility::orDefault;
using DigestEngine = ZVTKRYDigestAlgorithm::Engine;

// The engine and the factory take these values as they are, so they cannot be renumbered here
// alone.
enum HashNumber { hashMD5 = 1, hashSHA1 = 2, hashSHA256 = 4, hashSHA384 = 5 };

ZVTBuffer digest(HashNumber hash, View data, Factory f) {
    const ZVTKRYAlgorithmFactory& factory = orDefault(f);
    // An accelerator is reached only through an algorithm object, so its presence also rules out
    // the plain path.
    if (factory.isFips() || factory.getAccelerator() != nullptr) {
        const Made<ZVTKRYDigestAlgorithm> algorithm = factory.make_DigestAlgorithm(hash);
        return algorithm ? algorithm->process(data) : ZVTBuffer();
    }
    ZVTBuffer value;
    // The engine writes through a bare pointer, so the buffer must have its full size before the
    // call.
    value.resize(DigestEngine::plainLength(hash));
    DigestEngine::plainDigest(hash, data, value.getValue());
    return value;
}

// Data derived from a key is as secret as the key.
ZVTBuffer hmac(HashNumber hash, View key, View data, Factory f) {
    ZVTBuffer value;
    value.setSensitiveData();
    value.resize(DigestEngine::plainLength(hash));
    // Unlike for digests, an accelerator makes no difference here: only FIPS mode decides.
    if (orDefault(f).isFips()) {
        ZVTKRYDigestAlgorithm algorithm(DigestEngine::hmac(hash, key, true));
        algorithm.update(data);
        algorithm.finish(value.getValue());
    } else {
        DigestEngine::plainHMAC(hash, key, {data}, value.getValue());
    }
    return value;
}

// Each block is the HMAC of the previous block, the info and a counter that starts at 1. For 42
// bytes with SHA-256, the buffer gets 64 bytes, two rounds fill it at 0 and 32, and the end is cut
// off. A length of 0 gives an empty result.
ZVTBuffer expand(HashNumber hash, View prk, View info, unsigned length) {
    const unsigned step = DigestEngine::plainLength(hash);
    // The counter is a single byte, and a block 256 would wrap it to 0. With SHA-256 the limit is
    // 255 * 32 = 8160 bytes. The check also keeps the rounding below from overflowing.
    if (length > 255 * step)
        throwError<ZVTKRYException>(ZVTError::badArgument, "HKDF gives at most 255 blocks");
    ZVTBuffer output;
    output.setSensitiveData();
    output.resize((length + step - 1) / step * step);
    View previous;
    unsigned char counter = 0;
    for (unsigned at = 0; at < length; at += step) {
        ++counter;
        DigestEngine::plainHMAC(hash, prk, {previous, info, View(&counter, 1)}, output.getValue() + at);
        // This view points into the output, so the buffer must not be resized before the loop
        // ends.
        previous = View(output.getValue() + at, step);
    }
    output.truncate(length);
    return output;
}

// The reference lives only as long as the owner passed in. Callers pass a temporary, so they must
// finish using the algorithm within the same statement.
template <class Algorithm>
Algorithm& offered(const Made<Algorithm>& algorithm) {
    if (!algorithm)
        throwError<ZVTKRYException>(ZVTError::notOffered, "No provider offers this cipher");
    return *algorithm;
}

constexpr unsigned blockSize = 16;
}  // namespace

namespace ZVTKRYUtility {
Factory getDefaultAlgorithmFactory() {
    // Built on the first call, exactly once even if several threads arrive together.
    static const ZVTKRYAlgorithmFactory factory;
    return &factory;
}

// Passes the factory to each operation that takes one, since leaving it out would test the default
// instead. ECDSA signatures normally differ from run to run, so they are checked by verifying with
// a fresh key pair, not against a fixed answer.
bool selftestKRY(const ZVTKRYAlgorithmFactory& factory) {
    const auto is = [](View value, View expected) { return value == expected; };
    static constexpr unsigned char abcDigest[] = {0xba, 0x78, 0x16, 0xbf, 0x8f, 0x01, 0xcf, 0xea, 0x41, 0x41, 0x40, 0xde, 0x5d, 0xae, 0x22, 0x23,
                                                  0xb0, 0x03, 0x61, 0xa3, 0x96, 0x17, 0x7a, 0x9c, 0xb4, 0x10, 0xff, 0x61, 0xf2, 0x00, 0x15, 0xad};
    // AES-128-GCM of 16 zero bytes under a zero key and nonce
    static constexpr unsigned char zeros[16] = {};
    // 16 bytes of ciphertext, then the 16 bytes of the tag.
    static constexpr unsigned char zerosSealed[] = {0x03, 0x88, 0xda, 0xce, 0x60, 0xb6, 0xa3, 0x92, 0xf3, 0x28, 0xc2, 0xb9, 0x71, 0xb2, 0xfe, 0x78,
                                                    0xab, 0x6e, 0x47, 0xd4, 0x2c, 0xec, 0x13, 0xbd, 0xf5, 0x3a, 0x67, 0xb2, 0x12, 0x57, 0xbd, 0xdf};
    const ZVTKRYKey key(ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, View(zeros, 16));
    const ZVTBuffer sealed = encryptData_AESGCM(key, View(zeros, 12), {}, View(zeros, 16), &factory);
    const ZVTKRYKeyPair pair = generateKeyPair_ECDHE(ZVTASNECParameters(ZVTASNOID::VALUE_EC_NamedCurve_secp256r1), &factory);
    const View text(std::string_view("abc"));
    return is(digestData_SHA256(text, &factory), View(abcDigest, sizeof abcDigest)) && is(sealed, View(zerosSealed, sizeof zerosSealed)) &&
           is(decryptData_AESGCM(key, View(zeros, 12), {}, sealed, &factory), View(zeros, 16)) &&
           verifyData_ECDSAWithSHA256(pair.getPublicKey(), text, signData_ECDSAWithSHA256(pair.getPrivateKey(), text, &factory), &factory);
}

ZVTBuffer getPasswordAsBuffer(View text) {
    ZVTBuffer password;
    password.setSensitiveData();
    password.append(text);
    return password;
}

ZVTBuffer encodeData_BASE64(View data, Factory) {
    if (data.empty())
        return {};
    // Counted in 64 bits so that long data cannot overflow. 4 bytes give (4 + 2) / 3 * 4 = 8
    // characters.
    const std::uint64_t length = (std::uint64_t{data.getLength()} + 2) / 3 * 4;
    ZVTBuffer text;
    text.resize(static_cast<unsigned>(cryptoLength(length)) + 1);  // a NUL is written after it
    EVP_EncodeBlock(text.getValue(), data.getValue(), static_cast<int>(data.getLength()));
    text.truncate(text.getLength() - 1);
    return text;
}

ZVTBuffer decodeData_BASE64(View text, Factory) {
    const auto fail = [] { throwError<ZVTKRYException>(ZVTError::cryptoFailed, "Not Base64"); };
    ZVTBuffer characters, data;
    for (ZVTBuffer* buffer : {&characters, &data})
        buffer->setSensitiveData();
    characters.reserve(text.getLength());
    unsigned padding = 0;
    for (unsigned char c : text) {
        if (c == '\r' || c == '\n' || c == ' ' || c == '\t')
            continue;
        // Padding is counted but also kept, because the decoder needs whole groups of four. Once
        // one '=' was seen, only more of them or white space may follow.
        if (c == '=')
            ++padding;
        else if (padding != 0 || c == '-')  // libcrypto's decoder treats '-' as the end
            fail();
        characters.append(c);
    }
    if (characters.getLength() % 4 != 0 || padding > 2)
        fail();
    if (characters.empty())
        return data;
    data.resize(characters.getLength() / 4 * 3);
    // The decoder counts three bytes for each group, padding included, and returns -1 for a bad
    // character. "QUI=" gives 3 here, and removing one byte for the '=' leaves "AB".
    if (EVP_DecodeBlock(data.getValue(), characters.getValue(), cryptoLength(characters.getLength())) != static_cast<int>(data.getLength()))
        fail();
    data.truncate(data.getLength() - padding);
    return data;
}

ZVTBuffer digestData_MD5(View data, Factory f) {
    return digest(hashMD5, data, f);
}
ZVTBuffer digestData_SHA1(View data, Factory f) {
    return digest(hashSHA1, data, f);
}
ZVTBuffer digestData_SHA256(View data, Factory f) {
    return digest(hashSHA256, data, f);
}
ZVTBuffer digestData_SHA384(View data, Factory f) {
    return digest(hashSHA384, data, f);
}
ZVTBuffer hmacData_SHA1(View key, View data, Factory f) {
    return hmac(hashSHA1, key, data, f);
}
ZVTBuffer hmacData_SHA256(View key, View data, Factory f) {
    return hmac(hashSHA256, key, data, f);
}
ZVTBuffer hmacData_SHA384(View key, View data, Factory f) {
    return hmac(hashSHA384, key, data, f);
}

// Extraction is a single HMAC with the salt as its key, so the result is as long as the digest.
ZVTBuffer HKDF_Extract_HMACSHA256(View salt, View ikm, Factory f) {
    return orDefault(f).isFips() ? fipsExtractHKDF("SHA256", salt, ikm, SHA256_DIGEST_LENGTH) : hmacData_SHA256(salt, ikm, f);
}
ZVTBuffer HKDF_Extract_HMACSHA384(View salt, View ikm, Factory f) {
    return orDefault(f).isFips() ? fipsExtractHKDF("SHA384", salt, ikm, SHA384_DIGEST_LENGTH) : hmacData_SHA384(salt, ikm, f);
}
ZVTBuffer HKDF_Expand_HMACSHA256(View prk, View info, unsigned length, Factory f) {
    if (orDefault(f).isFips())
        return fipsExpandHKDF("SHA256", prk, info, length);
    return expand(hashSHA256, prk, info, length);
}
ZVTBuffer HKDF_Expand_HMACSHA384(View prk, View info, unsigned length, Factory f) {
    if (orDefault(f).isFips())
        return fipsExpandHKDF("SHA384", prk, info, length);
    return expand(hashSHA384, prk, info, length);
}

ZVTBuffer encryptData_AESCBC(const ZVTKRYKey& key, View iv, View data, Factory f) {
    if (iv.getLength() != blockSize || key.getAlgorithm() != ZVTKRYKey::AES)
        throwError<ZVTKRYException>(ZVTError::badArgument, "AES-CBC needs an AES key and an IV of 16 bytes");
    // Between 1 and 16, never 0, so that decryption always finds a padding byte: 20 bytes get 12
    // more, and 16 bytes get a whole block.
    const unsigned char padding = static_cast<unsigned char>(blockSize - data.getLength() % blockSize);
    ZVTBuffer text;
    text.setSensitiveData();
    text.reserve(data.getLength() + padding);
    text.append(data);
    for (unsigned char i = 0; i < padding; ++i)
        text.append(padding);
    // The plaintext is overwritten by the ciphertext. The padded text is a whole number of blocks,
    // so nothing is left over to finish.
    offered(orDefault(f).make_EncryptionAlgorithm(key, iv)).updateInPlace(text.span());
    return text;
}

ZVTBuffer decryptData_AESCBC(const ZVTKRYKey& key, View iv, View data, Factory f) {
    if (iv.getLength() != blockSize || key.getAlgorithm() != ZVTKRYKey::AES)
        throwError<ZVTKRYException>(ZVTError::badArgument, "AES-CBC needs an AES key and an IV of 16 bytes");
    // Even an empty message encrypts to one block. This also guarantees that the last block read
    // below exists.
    if (data.empty() || data.getLength() % blockSize != 0)
        throwError<ZVTKRYException>(ZVTError::badPadding, "Not a whole number of cipher blocks");
    ZVTBuffer text = offered(orDefault(f).make_DecryptionAlgorithm(key, iv)).update(data);
    // Always goes over the whole last block, so that the time does not tell how long the padding is.
    const unsigned padding = text[text.getLength() - 1];
    unsigned wrong = padding == 0 || padding > blockSize;
    // The bitwise operators avoid a branch on the secret length. If the last byte is 3, positions
    // 1 to 3 from the end must hold 3, and the mask is 0 for positions 4 to 16.
    for (unsigned i = 1; i <= blockSize; ++i)
        wrong |= (i <= padding) & (text[text.getLength() - i] != padding);
    if (wrong != 0)
        throwError<ZVTKRYException>(ZVTError::badPadding, "Decryption failed");
    text.truncate(text.getLength() - padding);
    return text;
}

// The algorithm takes the data before the additional data, the reverse of the order here. Both are
// views, so the compiler would not notice a swap.
ZVTBuffer encryptData_AESGCM(const ZVTKRYKey& key, View iv, View aad, View data, Factory f) {
    return offered(orDefault(f).make_AESGCM_EncryptionAlgorithm(key)).process(iv, data, aad);
}
ZVTBuffer decryptData_AESGCM(const ZVTKRYKey& key, View iv, View aad, View data, Factory f) {
    return offered(orDefault(f).make_AESGCM_DecryptionAlgorithm(key)).process(iv, data, aad);
}

ZVTASNSubjectPublicKeyInfo convertPublicKey(const ZVTKRYKey& key) {
    if (key.getFormat() != ZVTKRYKey::spki)
        throwError<ZVTKRYException>(ZVTError::badKey, "Not a public key");
    ZVTASNSubjectPublicKeyInfo spki;
    ZVTASNUtility::setDEREncoding(spki, key.getKeyBlob());
    return spki;
}
// Only a PKCS#8 blob can be parsed here, so a key in another format is refused. The result
// contains the private key and is as secret as the key.
ZVTASNPrivateKeyInfo convertPrivateKey(const ZVTKRYKey& key) {
    if (key.getFormat() != ZVTKRYKey::pkcs8)
        throwError<ZVTKRYException>(ZVTError::badKey, "Not a private key in software");
    ZVTASNPrivateKeyInfo info;
    ZVTASNUtility::setDEREncoding(info, key.getKeyBlob());
    return info;
}
int getZVTASNIntegerBits(const ZVTASNInteger& number) {
    const ZVTBuffer bytes = number.getUnsigned();
    unsigned first = 0;
    while (first < bytes.getLength() && bytes[first] == 0)
        ++first;
    // Whole bytes after the leading zeros, less the zero bits at the top of the first one. For
    // 65537, the bytes 01 00 01 give 24 - 7 = 17, and zero has 0 bits.
    return first == bytes.getLength() ? 0 : static_cast<int>((bytes.getLength() - first) * 8) - std::countl_zero(bytes[first]);
}
}  // namespace ZVTKRYUtility
