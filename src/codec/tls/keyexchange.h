/*
 * Describes the messages that agree on keys and authenticate the handshake, as nested fields in
 * wire order. The parameter blocks for RSA, Diffie-Hellman and elliptic curves contain no
 * signature; SSLV3ServerKeyExchange holds at most one of them, next to the signature that follows.
 * The caller has to know the key exchange and the protocol version, because the bytes do not say
 * which block or form of signature they contain.
 */
#pragma once

#include <optional>

#include "cms/asn1/structures.h"
#include "codec/display/names.h"
#include "codec/stream/fields.h"
#include "codec/tls/records.h"

// Key exchange, signatures and Finished up to TLS 1.2. These codecs process bytes only: they compute and verify nothing.

// ---- ServerKeyExchange ----

class ServerRSAParams : public Message<ServerRSAParams> {
public:
    // A two-byte length precedes each number: a modulus of 256 bytes and an exponent of 3 take 2 +
    // 256 + 2 + 3 = 263 bytes.
    zvtsslDissector_Length2ByteVector rsa_modulus;
    zvtsslDissector_Length2ByteVector rsa_exponent;
    static constexpr auto fields = list(&ServerRSAParams::rsa_modulus, &ServerRSAParams::rsa_exponent);
};

// Holds the parameters only; the signature after them belongs to SSLV3ServerKeyExchange.
class RSAServerKeyExchange : public Message<RSAServerKeyExchange> {
public:
    ServerRSAParams params;
    static constexpr auto fields = list(&RSAServerKeyExchange::params);
};

// One number of a Diffie-Hellman exchange: p, g, or a public value.
class DHParamDissector : public zvtsslDissector_Length2ByteVector {
public:
    ZVT_KINDS("DHParamDissector", "zvtsslDissector_Length2ByteVector")
};

class DHParams : public Message<DHParams> {
public:
    ZVT_KINDS("DHParams", "zvtsslDissector_Composite")
    DHParamDissector dh_p;
    DHParamDissector dh_g;
    static constexpr auto fields = list(&DHParams::dh_p, &DHParams::dh_g);

    ZVTASNDHParms getDHParams() const;             // throws if a number is missing
    void setDHParams(const ZVTASNDHParms& parms);  // throws if a number is missing
};

class ServerRSADHParams : public Message<ServerRSADHParams> {
public:
    ZVT_KINDS("ServerRSADHParams", "zvtsslDissector_Composite")
    DHParams dh_params;
    DHParamDissector dh_Ys;
    static constexpr auto fields = list(&ServerRSADHParams::dh_params, &ServerRSADHParams::dh_Ys);

    // Group and public value as one key, whose subjectPublicKey holds the wire format.
    ZVTASNSubjectPublicKeyInfo getPublicKeyInfo() const;
    // Splits such a key again: the group comes from its algorithm parameters, the public value
    // from subjectPublicKey. Throws if the public value or a number of the group is missing.
    void setDHParams(const ZVTASNSubjectPublicKeyInfo& key);
};

class RSADHServerKeyExchange : public Message<RSADHServerKeyExchange> {
public:
    ZVT_KINDS("RSADHServerKeyExchange", "zvtsslDissector_Composite")
    ServerRSADHParams params;
    static constexpr auto fields = list(&RSADHServerKeyExchange::params);
};

class ECCurveType : public zvtsslDissector_8Bits {  // 3, named curve
public:
    ZVT_KINDS("ECCurveType", "zvtsslDissector_8Bits")
};

class ECCurve : public Message<ECCurve> {
public:
    ZVT_KINDS("ECCurve", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits curve_high;
    zvtsslDissector_8Bits curve_low;
    static constexpr auto fields = list(&ECCurve::curve_high, &ECCurve::curve_low);

    // The high byte comes first: 0x01 and 0x00 give 256, and group 0x001D is stored as 0x00 and
    // 0x1D.
    unsigned get() const { return curve_high.get() << 8 | curve_low.get(); }
    void set(unsigned group) {
        curve_high.set(group >> 8);
        curve_low.set(group);
    }
};

class ECParameters : public Message<ECParameters> {
public:
    ZVT_KINDS("ECParameters", "zvtsslDissector_Composite")
    ECCurveType curve_type;
    ECCurve namedcurve;
    static constexpr auto fields = list(&ECParameters::curve_type, &ECParameters::namedcurve);
};

// One length byte limits a point to 255 bytes. An uncompressed point on P-256 has 65: the byte 4
// and two coordinates of 32.
class ECPoint : public zvtsslDissector_Length1ByteVector {
public:
    ZVT_KINDS("ECPoint", "zvtsslDissector_Length1ByteVector")
};

class ServerECDHParams : public Message<ServerECDHParams> {
public:
    ZVT_KINDS("ServerECDHParams", "zvtsslDissector_Composite")
    ECParameters curve_params;
    ECPoint public_point;
    static constexpr auto fields = list(&ServerECDHParams::curve_params, &ServerECDHParams::public_point);
};

class ECDHServerKeyExchange : public Message<ECDHServerKeyExchange> {
public:
    ZVT_KINDS("ECDHServerKeyExchange", "zvtsslDissector_Composite")
    ServerECDHParams params;
    static constexpr auto fields = list(&ECDHServerKeyExchange::params);
};

// Kept raw: algorithm bytes or a length in front of the actual signature remain part of the value.
class SignatureData : public zvtsslDissector_Opaque {
public:
    ZVT_KINDS("SignatureData", "zvtsslDissector_Opaque")
};

// The message does not contain its kind, so the caller specifies it. The signature is everything after the parameters, in the form of the protocol
// version.
class SSLV3ServerKeyExchange : public zvtsslDissector_Composite {
public:
    ZVT_KINDS("SSLV3ServerKeyExchange", "zvtsslDissector_Composite")
    enum Kind { RSA = 0, DH = 1, ECDH = 3 };  // for all others, `params` gets all bytes

    // Takes an int, so a kind outside the enumeration is accepted. The choice must match the
    // message before decode is called, since decode does not change it.
    explicit SSLV3ServerKeyExchange(int kind);

    // Serves as part 0 when none of the three optionals is set; otherwise it is neither decoded
    // nor encoded.
    zvtsslDissector_Opaque params;
    std::optional<RSAServerKeyExchange> rsa_exchange;
    std::optional<RSADHServerKeyExchange> dh_exchange;
    std::optional<ECDHServerKeyExchange> ecdh_exchange;
    SignatureData signature;

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    // Part 0 is the parameters, part 1 the signature, even when that is empty.
    unsigned count() const override { return 2; }
    using zvtsslDissector_Composite::at;
    const zvtsslDissector& at(unsigned index) const override;
};

// ---- ClientKeyExchange ----

class EncryptedExchangeKeys : public zvtsslDissector_Opaque {
public:
    ZVT_KINDS("EncryptedExchangeKeys", "zvtsslDissector_Opaque")
};

// The content depends on the key exchange and is not split: for RSA in TLS, the two length bytes
// before the encrypted secret stay in exchange_keys.
class SSLV3ClientKeyExchange : public Message<SSLV3ClientKeyExchange> {
public:
    ZVT_KINDS("SSLV3ClientKeyExchange", "zvtsslDissector_Composite")
    EncryptedExchangeKeys exchange_keys;  // the whole body
    static constexpr auto fields = list(&SSLV3ClientKeyExchange::exchange_keys);
};

// ---- Signatures and Finished ----

class SSLV3Signature : public zvtsslDissector_Opaque {
public:
    ZVT_KINDS("SSLV3Signature", "zvtsslDissector_Opaque")
};

class SSLV3CertificateVerify : public zvtsslDissector_Length2ByteVector {  // up to TLS 1.1
public:
    ZVT_KINDS("SSLV3CertificateVerify", "zvtsslDissector_Length2ByteVector")

    SSLV3Signature signature;  // encode writes this

    // Also fills signature with the bytes behind the length.
    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

// Two separate bytes, hash first: in TLS 1.2, 04 01 is SHA-256 with RSA.
class TLSV12SignatureAndHashAlgorithm : public Message<TLSV12SignatureAndHashAlgorithm> {
public:
    ZVT_KINDS("TLSV12SignatureAndHashAlgorithm", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits hash;
    zvtsslDissector_8Bits signature;
    static constexpr auto fields = list(&TLSV12SignatureAndHashAlgorithm::hash, &TLSV12SignatureAndHashAlgorithm::signature);
};

// Algorithm pair, two-byte length, signature: 256 signature bytes make 2 + 2 + 256 = 260.
class TLSV12DigitallySignedStruct : public Message<TLSV12DigitallySignedStruct> {
public:
    ZVT_KINDS("TLSV12DigitallySignedStruct", "zvtsslDissector_Composite")
    TLSV12SignatureAndHashAlgorithm algorithm;
    zvtsslDissector_Length2ByteVector signature;
    static constexpr auto fields = list(&TLSV12DigitallySignedStruct::algorithm, &TLSV12DigitallySignedStruct::signature);
};

// Inherits the fields unchanged and adds its own kind name. Unlike the message up to TLS 1.1, it
// names its algorithm.
class TLSV12CertificateVerify : public TLSV12DigitallySignedStruct {
public:
    ZVT_KINDS("TLSV12CertificateVerify", "TLSV12DigitallySignedStruct", "zvtsslDissector_Composite")
};

// TLS up to 1.2 sends 12 bytes here without a length, so the size must be known beforehand. The
// Finished of SSL 3.0 has 36 bytes and does not fit this default.
class TLSV10Finished : public Message<TLSV10Finished> {
public:
    ZVT_KINDS("TLSV10Finished", "zvtsslDissector_Composite")
    zvtsslDissector_Opaque verify_data{12};
    static constexpr auto fields = list(&TLSV10Finished::verify_data);
};
