// What the provider of a context does not support, because it cannot, or because its installation forbids it.

#include <numeric>

#include "catalogue/suites.h"
#include "cms/base/memory.h"
#include "cms/crypto/fips.h"
#include "context/steps.h"
#include "state/cipherspec.h"

namespace {

using Factory = ZVTKRYAlgorithmFactory;

bool forbids(const Factory& factory, const char* switchOfModule) {
    return factory.isFips() && isFipsSwitchOn(switchOfModule);
}

template <int algorithm, unsigned keyLength>
bool seals(const Factory& factory) {
    unsigned char bytes[keyLength];
    std::iota(std::begin(bytes), std::end(bytes), 1);  // triple DES needs different parts
    const ZVTKRYKey key(ZVTKRYKey::secretKey, algorithm, ZVTKRYKey::raw, {bytes, keyLength});
    if constexpr (algorithm == ZVTKRYKey::ChaCha20)
        return factory.make_CHACHA20POLY1305_EncryptionAlgorithm(key) != nullptr;
    else
        return factory.make_EncryptionAlgorithm(key) != nullptr;
}
bool sealsWithTripleDES(const Factory& factory) {
    return !forbids(factory, "tdes-encrypt-disabled") && seals<ZVTKRYKey::TDEA, 24>(factory);
}
bool encryptsForRSA(const Factory& factory) {  // the secret of a key exchange
    return !forbids(factory, "rsa-pkcs15-pad-disabled");
}
bool hashesWithMD5(const Factory& factory) {
    return factory.make_MD5_DigestAlgorithm() != nullptr;
}

// The name of a suite shows which algorithms it uses.
constexpr struct {
    std::string_view part;
    bool (*serves)(const Factory&);
} suiteParts[] = {
    {"TLS_RSA_", encryptsForRSA},          {"_CHACHA20_", seals<ZVTKRYKey::ChaCha20, 32>},
    {"_3DES_", sealsWithTripleDES},        {"_DES_CBC", seals<ZVTKRYKey::DES, 8>},
    {"_DES_64", seals<ZVTKRYKey::DES, 8>}, {"_RC2_", seals<ZVTKRYKey::RC2, 16>},
    {"_RC4_", seals<ZVTKRYKey::RC4, 16>},  {"_MD5", hashesWithMD5},
};

}  // namespace

ProviderLimits findProviderLimits(const ZVTKRYAlgorithmFactory& factory) {
    using namespace ProtocolMask;
    ProviderLimits limits;
    if (!hashesWithMD5(factory))  // all versions before TLS 1.2 use it to derive their keys
        limits.missingVersions = SSLV2 | SSLV3 | TLSV10 | TLSV11 | DTLSV10;
    limits.demandsExtendedMasterSecret = forbids(factory, "tls1-prf-ems-check");
    for (const auto& [part, serves] : suiteParts) {
        if (zvtTryTwice([&, serves = serves] { return serves(factory); }))
            continue;
        for (const NamedCode& suite : Suites::catalogue) {
            if (suite.name.find(part) != std::string_view::npos)
                limits.missingSuites.push_back(suite.code);
        }
    }
    return limits;
}
