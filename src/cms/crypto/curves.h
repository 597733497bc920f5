#pragma once

#include <string_view>

#include "cms/asn1/oid.h"
#include "cms/asn1/structures.h"
#include "cms/crypto/handles.h"

// The curves for key agreement. This library encodes their keys as id-ecPublicKey with the curve's identifier, even those of X25519 and X448.
struct ZVTCurve {
    std::string_view oid;
    std::string_view kind;  // identifier of the key type
    const char* group;      // null if the key type implies the curve
    unsigned publicLength;
    bool fips;
};
inline constexpr ZVTCurve zvtCurves[] = {
    {ZVTASNOID::VALUE_EC_NamedCurve_secp256r1, ZVTASNOID::VALUE_EC_ecPublicKey, "P-256", 65, true},
    {ZVTASNOID::VALUE_EC_NamedCurve_secp384r1, ZVTASNOID::VALUE_EC_ecPublicKey, "P-384", 97, true},
    {ZVTASNOID::VALUE_EC_NamedCurve_secp521r1, ZVTASNOID::VALUE_EC_ecPublicKey, "P-521", 133, true},
    {ZVTASNOID::VALUE_EC_NamedCurve_x25519, ZVTASNOID::VALUE_EC_NamedCurve_x25519, nullptr, 32, false},
    {ZVTASNOID::VALUE_EC_NamedCurve_x448, ZVTASNOID::VALUE_EC_NamedCurve_x448, nullptr, 56, false},
};

// Return null for a curve that is not in the table, and for parameters that name none.
const ZVTCurve* findCurve(const ZVTASNECParameters& parameters);
const ZVTCurve* findCurve(const ZVTASNAlgorithmID& algorithm);  // of a key under id-ecPublicKey
const ZVTCurve* findCurve(EVP_PKEY* key);

// Encodes a key as PKCS#8. If the public value is omitted, libcrypto computes it when it reads the key.
ZVTBuffer encodePrivateKey(const ZVTCurve& curve, ZVTASNCBuffer value, ZVTASNCBuffer publicValue = {});
