// What each cipher suite demands of records and key exchange, SSLv3 to TLS 1.2.

#include <algorithm>
#include <iterator>

#include "catalogue/suites.h"
#include "handshake/versions.h"

namespace {

using enum CipherSpec::CipherAlg;
using enum CipherSpec::HashAlg;
using enum CipherSpec::PrfHash;
using enum CipherSpec::StrengthKind;
using enum CipherSpec::KeaKind;

// The defaults at the end keep the ordinary rows short; only export, null and FIPS suites state
// more.
struct OldSuite {
    std::uint32_t code;
    CipherSpec::CipherAlg cipher;
    CipherSpec::HashAlg hash;
    // Counted in bytes: 16 means 128 bits, 5 the 40 bits of an export suite. DES has 8 because its
    // key includes parity bits, although only 56 bits count.
    std::uint32_t keySize;
    CipherSpec::StrengthKind strength = full;
    bool fips = false;
};

// All of these use RSA key exchange. They work in every version, except the FIPS suites, which are only for SSLv3.
constexpr OldSuite oldSuites[] = {
    {0x0000, noCipher, noHash, 0, nullCipher},
    {0x0001, noCipher, MD5, 0, nullCipher},
    {0x0002, noCipher, SHA1, 0, nullCipher},
    {0x0003, RC4, MD5, 5, export40},
    {0x0004, RC4, MD5, 16},
    {0x0005, RC4, SHA1, 16},
    {0x0006, RC2, MD5, 5, export40},
    {0x0008, DES, SHA1, 5, export40},
    {0x0009, DES, SHA1, 8},
    {0x000A, TDEA, SHA1, 24},
    {0x002F, AES_CBC, SHA1, 16},
    {0x0035, AES_CBC, SHA1, 32},
    {0x0062, DES, SHA1, 8, export56},
    {0x0064, RC4, SHA1, 7, export56},
    {0xFEFE, DES, SHA1, 8, full, true},
    {0xFEFF, TDEA, SHA1, 24, full, true},
};

// Unlike the old suites, these differ in their key exchange and PRF, so each row names the
// exchange, and those with SHA-384 name the PRF.
struct NewSuite {
    std::uint32_t code;
    CipherSpec::KeaKind kea;
    CipherSpec::CipherAlg cipher;
    CipherSpec::HashAlg hash;  // none for AEAD ciphers, which need no record MAC
    std::uint32_t keySize;
    CipherSpec::PrfHash prf = prfSHA256;
    // In bytes. The default also stands in rows with a CBC or null cipher, where it has no
    // meaning; DecodeCipherSuite sets the tag size to 0 for them.
    std::uint32_t tagSize = 16;
};

// Only for TLS 1.2.
constexpr NewSuite newSuites[] = {
    {0x003B, RSA, noCipher, SHA256, 0},
    {0x003C, RSA, AES_CBC, SHA256, 16},
    {0x003D, RSA, AES_CBC, SHA256, 32},
    {0x0067, DHE_RSA, AES_CBC, SHA256, 16},
    {0x009C, RSA, AES_GCM, noHash, 16},
    {0x009D, RSA, AES_GCM, noHash, 32, prfSHA384},
    {0x009E, DHE_RSA, AES_GCM, noHash, 16},
    {0x009F, DHE_RSA, AES_GCM, noHash, 32, prfSHA384},
    {0x00A2, DHE_DSS, AES_GCM, noHash, 16},
    {0x00A3, DHE_DSS, AES_GCM, noHash, 32, prfSHA384},
    {0x00AA, DHE_PSK, AES_GCM, noHash, 16},
    {0x00AB, DHE_PSK, AES_GCM, noHash, 32, prfSHA384},
    {0x00AC, RSA_PSK, AES_GCM, noHash, 16},
    {0x00AD, RSA_PSK, AES_GCM, noHash, 32, prfSHA384},
    {0x00B2, DHE_PSK, AES_CBC, SHA256, 16},
    {0xC006, ECDHE_ECDSA, noCipher, SHA1, 0},
    {0xC007, ECDHE_ECDSA, RC4, SHA1, 16},
    {0xC008, ECDHE_ECDSA, TDEA, SHA1, 24},
    {0xC009, ECDHE_ECDSA, AES_CBC, SHA1, 16},
    {0xC00A, ECDHE_ECDSA, AES_CBC, SHA1, 32},
    {0xC010, ECDHE_RSA, noCipher, SHA1, 0},
    {0xC011, ECDHE_RSA, RC4, SHA1, 16},
    {0xC012, ECDHE_RSA, TDEA, SHA1, 24},
    {0xC013, ECDHE_RSA, AES_CBC, SHA1, 16},
    {0xC014, ECDHE_RSA, AES_CBC, SHA1, 32},
    {0xC023, ECDHE_ECDSA, AES_CBC, SHA256, 16},
    {0xC024, ECDHE_ECDSA, AES_CBC, SHA384, 32, prfSHA384},
    {0xC027, ECDHE_RSA, AES_CBC, SHA256, 16},
    {0xC028, ECDHE_RSA, AES_CBC, SHA384, 32, prfSHA384},
    {0xC02B, ECDHE_ECDSA, AES_GCM, noHash, 16},
    {0xC02C, ECDHE_ECDSA, AES_GCM, noHash, 32, prfSHA384},
    {0xC02F, ECDHE_RSA, AES_GCM, noHash, 16},
    {0xC030, ECDHE_RSA, AES_GCM, noHash, 32, prfSHA384},
    {0xC037, ECDHE_PSK, AES_CBC, SHA256, 16},
    {0xC09C, RSA, AES_CCM, noHash, 16},
    {0xC09D, RSA, AES_CCM, noHash, 32},
    {0xC09E, DHE_RSA, AES_CCM, noHash, 16},
    {0xC09F, DHE_RSA, AES_CCM, noHash, 32},
    {0xC0A0, RSA, AES_CCM, noHash, 16, prfSHA256, 8},
    {0xC0A1, RSA, AES_CCM, noHash, 32, prfSHA256, 8},
    {0xC0A2, DHE_RSA, AES_CCM, noHash, 16, prfSHA256, 8},
    {0xC0A3, DHE_RSA, AES_CCM, noHash, 32, prfSHA256, 8},
    {0xC0A4, PSK, AES_CCM, noHash, 16},
    {0xC0A5, PSK, AES_CCM, noHash, 32},
    {0xC0A6, DHE_PSK, AES_CCM, noHash, 16},
    {0xC0A7, DHE_PSK, AES_CCM, noHash, 32},
    {0xC0A8, PSK, AES_CCM, noHash, 16, prfSHA256, 8},
    {0xC0A9, PSK, AES_CCM, noHash, 32, prfSHA256, 8},
    {0xC0AA, DHE_PSK, AES_CCM, noHash, 16, prfSHA256, 8},
    {0xC0AB, DHE_PSK, AES_CCM, noHash, 32, prfSHA256, 8},
    {0xC0AE, ECDHE_ECDSA, AES_CCM, noHash, 16, prfSHA256, 8},
    {0xCCA8, ECDHE_RSA, ChaCha20Poly1305, noHash, 32},
    {0xCCA9, ECDHE_ECDSA, ChaCha20Poly1305, noHash, 32},
    {0xD001, ECDHE_PSK, AES_GCM, noHash, 16},
};

// Gives a pointer into the constant table, or null if the code is not there. It is constexpr
// because the static_assert below searches the tables while compiling.
template <class Suite, std::size_t Count>
constexpr const Suite* find(const Suite (&suites)[Count], std::uint32_t code) {
    const auto* found = std::find_if(std::begin(suites), std::end(suites), [code](const Suite& suite) { return suite.code == code; });
    return found != std::end(suites) ? found : nullptr;
}

// Whether a list of the catalogue names exactly the suites with this key exchange. A server uses the lists to find the suites that its key can serve.
// A suite missing there would be chosen with any key.
consteval bool isWhole(std::span<const std::uint32_t> listed, CipherSpec::KeaKind kea) {
    // The equality works in both directions: a suite with this key exchange must be listed, and
    // one with another must not. For DHE_DSS, the list must have 0x00A2 and 0x00A3 and no other
    // suite of this table. Codes in the list that the table does not know are not noticed.
    return std::ranges::all_of(newSuites, [&](const NewSuite& suite) { return contains(listed, suite.code) == (suite.kea == kea); });
}
// A suite added to the table but not to its list stops the build here instead of failing in a
// handshake.
static_assert(isWhole(Suites::ecdsa, ECDHE_ECDSA) && isWhole(Suites::ecrsa, ECDHE_RSA) && isWhole(Suites::ecdhePSK, ECDHE_PSK) &&
              isWhole(Suites::dss, DHE_DSS));
// Each code allowed for TLS 1.2 needs a row in one of the two tables, or the build stops.
static_assert(std::ranges::all_of(Suites::allowedTLSV12, [](std::uint32_t code) { return find(oldSuites, code) || find(newSuites, code); }));

// Properties of the algorithms, indexed by their numbers. The IV of an AEAD cipher is the fixed part of the nonce, which belongs to the keys.
CipherSpec makeSpec(CipherSpec::CipherAlg cipher, CipherSpec::HashAlg hash, std::uint32_t keySize) {
    // These arrays follow the numeric order of the enumerations, so a new or moved algorithm needs
    // its place in each of them. The hash sizes are those of no hash, MD5, SHA1, SHA256 and
    // SHA384.
    constexpr std::uint32_t hashSizes[] = {0, 16, 20, 32, 48};
    constexpr std::uint32_t ivSizes[] = {0, 0, 8, 8, 8, 16, 4, 4, 12};
    constexpr std::uint32_t blockSizes[] = {0, 0, 8, 8, 8, 16, 0, 0, 0};
    CipherSpec spec;
    spec.Cipher_Alg = cipher;
    spec.Hash_Alg = hash;
    // The AEAD ciphers must have the highest numbers, starting with AES_GCM. They have to be
    // tested first, since their block size is 0 and they would otherwise count as stream ciphers,
    // like RC4 and the null cipher.
    spec.Cipher_Type = cipher >= AES_GCM ? CipherSpec::aead : blockSizes[cipher] != 0 ? CipherSpec::block : CipherSpec::stream;
    // Export strengths cannot be seen from the cipher. SSLV3Protocol::DecodeCipherSuite replaces
    // this value with the one in the table.
    spec.Strength = cipher == noCipher ? nullCipher : full;
    spec.Hash_Size = hashSizes[hash];
    spec.Key_Size = keySize;
    spec.IV_Size = ivSizes[cipher];
    spec.Block_Size = blockSizes[cipher];
    return spec;
}

// Returned before anything is written, so the caller's spec keeps its old content if the suite is
// unknown.
constexpr int unknownSuite = -1;

}  // namespace

int SSLV3Protocol::DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) {
    const OldSuite* found = find(oldSuites, suite);
    if (found == nullptr)
        return unknownSuite;
    // Replaces the whole spec, so the strength and the FIPS mark must be set afterwards. For
    // 0x0003, makeSpec first says `full`, and the table then corrects it to export40.
    spec = makeSpec(found->cipher, found->hash, found->keySize);
    spec.Strength = found->strength;
    spec.Fips_Suite = found->fips;
    return 0;
}

int TLSV10Protocol::DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) {
    const OldSuite* found = find(oldSuites, suite);
    // A FIPS suite such as 0xFEFE is in the table but is refused here, before SSLv3 could accept
    // it. A code without a row goes on to the SSLv3 method, which reports it as unknown.
    return found != nullptr && found->fips ? unknownSuite : SSLV3Protocol::DecodeCipherSuite(suite, spec);
}

int TLSV12Protocol::DecodeCipherSuite(std::uint32_t suite, CipherSpec& spec) {
    // The old suites come first and get the SHA-256 PRF, since TLS 1.2 no longer uses the one of
    // MD5 and SHA-1. Codes that fail here, including the FIPS suites, are then looked for among
    // the new suites.
    if (TLSV10Protocol::DecodeCipherSuite(suite, spec) == 0) {
        spec.Prf_Hash = prfSHA256;
        return 0;
    }
    const NewSuite* found = find(newSuites, suite);
    if (found == nullptr)
        return unknownSuite;
    // 0x009D gives an AEAD cipher with a key of 32 bytes, an IV of 4 and no hash; the lines below
    // add the SHA-384 PRF and a tag of 16.
    spec = makeSpec(found->cipher, found->hash, found->keySize);
    spec.Kea = found->kea;
    spec.Prf_Hash = spec.Suite_Hash = found->prf;
    // 0xC0A8 gets a tag of 8 bytes from its row. 0x003C uses CBC and gets 0 instead of the default
    // 16.
    spec.Tag_Size = spec.Cipher_Type == CipherSpec::aead ? found->tagSize : 0;
    return 0;
}
