/*
 * Decodes ML-DSA keys from DER. Both readers parse the outer structure, let findSet pick the
 * parameter set by object identifier, and pass on the inner bytes: to PublicKey::decode, or to
 * readPrivateKey, which tells three forms apart. Input that does not fit gives an empty result.
 */
#include "cms/crypto/lattice/keyformats.h"

#include "cms/asn1/structures.h"

namespace mldsa {
namespace {
class SeedAndExpandedKey : public ZVTASNSequence {
public:
    ZVTASNOctetString seed, expandedKey;

    SeedAndExpandedKey() {
        seed.set_secure();
        expandedKey.set_secure();
    }

protected:
    Fields fields() const override { return {&seed, &expandedKey}; }
};

bool readWhole(ZVTASNObject& object, ZVTASNCBuffer der) {
    return object.read(der) == 0 && der.empty();
}

const Parameters* findSet(const ZVTASNAlgorithmID& identifier) {
    for (const Parameters& set : parameterSets) {
        if (identifier.algorithm == set.oid && ZVTASNCBuffer(identifier.parameters).empty())
            return &set;
    }
    return nullptr;
}

std::optional<PrivateKey> readPrivateKey(const Parameters& set, ZVTASNCBuffer der) {
    // With a 32-byte seed the header is 80 20 and der has 34 bytes; the one-byte length works only
    // up to 127.
    constexpr unsigned char seedHeader[] = {0x80, seedLength};  // [0] IMPLICIT OCTET STRING
    if (der.getLength() == sizeof seedHeader + seedLength && der.sub(0, sizeof seedHeader) == ZVTASNCBuffer(seedHeader, sizeof seedHeader))
        return PrivateKey::fromSeed(set, der.sub(sizeof seedHeader, seedLength));
    SeedAndExpandedKey both;
    // readWhole takes der by value, so a failed attempt leaves it intact for the next form.
    if (readWhole(both.expandedKey, der))
        return PrivateKey::decode(set, both.expandedKey);
    if (!readWhole(both, der))
        return std::nullopt;
    std::optional<PrivateKey> key = PrivateKey::fromSeed(set, both.seed);
    // The seed and the expanded key must describe the same key; both are secret, hence the
    // constant-time comparison.
    if (!key || !equalInConstantTime(key->encode(), both.expandedKey))
        return std::nullopt;
    return key;
}
}  // namespace

std::optional<PublicKey> readSubjectPublicKeyInfo(ZVTASNCBuffer der) {
    ZVTASNSubjectPublicKeyInfo info;
    const Parameters* const set = readWhole(info, der) ? findSet(info.algorithm) : nullptr;
    if (set == nullptr || info.subjectPublicKey.getBits() % 8 != 0)
        return std::nullopt;
    return PublicKey::decode(*set, info.subjectPublicKey);
}

std::optional<PrivateKey> readPrivateKeyInfo(ZVTASNCBuffer der) {
    ZVTASNPrivateKeyInfo info;
    const Parameters* const set = readWhole(info, der) ? findSet(info.privateKeyAlgorithm) : nullptr;
    return set != nullptr ? readPrivateKey(*set, info.privateKey) : std::nullopt;
}

}  // namespace mldsa
