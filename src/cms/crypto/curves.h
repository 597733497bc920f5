#pragma once

#include <string_view>

#include "cms/asn1/oid.h"
#include "cms/asn1/structures.h"
#include "cms/crypto/handles.h"

// The curves on which keys are agreed. Their keys travel as id-ecPublicKey with the curve's identifier, X25519 and X448 included.
struct ZVTCurve {
    std::string_view oid;
    const char* type;   // as libcrypto calls the kind of key
    const char* group;  // null when the kind is the curve
    unsigned publicLength;
    bool fips;
};
inline constexpr ZVTCurve zvtCurves[] = {
    {ZVTASNOID::VALUE_EC_NamedCurve_secp256r1, "EC", "P-256", 65, true},  {ZVTASNOID::VALUE_EC_NamedCurve_secp384r1, "EC", "P-384", 97, true},
    {ZVTASNOID::VALUE_EC_NamedCurve_secp521r1, "EC", "P-521", 133, true}, {ZVTASNOID::VALUE_EC_NamedCurve_x25519, "X25519", nullptr, 32, false},
    {ZVTASNOID::VALUE_EC_NamedCurve_x448, "X448", nullptr, 56, false},
};

// Null for any other curve, and for parameters that are none.
const ZVTCurve* findCurve(const ZVTASNECParameters& parameters);
const ZVTCurve* findCurve(const ZVTASNAlgorithmID& algorithm);  // of a key under id-ecPublicKey
const ZVTCurve* findCurve(EVP_PKEY* key);
