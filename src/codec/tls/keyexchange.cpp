/*
 * Converts Diffie-Hellman parameters between wire numbers and ASN.1 structures, and handles two
 * messages that a fixed field list does not cover. ServerKeyExchange passes its first part to the
 * parameter object chosen at construction and the rest to the signature. CertificateVerify keeps
 * its signature and its length-prefixed bytes in step.
 */
#include "codec/tls/keyexchange.h"

#include "cms/asn1/oid.h"
#include "cms/asn1/utility.h"

namespace {
// Wire numbers have no sign: a single byte FF means 255, not -1. An empty number is refused rather
// than read as 0.
ZVTASNInteger toInteger(const DHParamDissector& number) {
    if (number.value.empty())
        throwError<ZVTASNException>(ZVTError::noValue, "Diffie-Hellman parameter without a value");
    return ZVTASNInteger::fromUnsigned(number.value);
}

void fromInteger(DHParamDissector& number, const ZVTASNInteger& value) {
    if (!value.is_present())
        throwError<ZVTASNException>(ZVTError::noValue, "Diffie-Hellman parameter without a value");
    number.setValue(value.getUnsigned());
}
}  // namespace

ZVTASNDHParms DHParams::getDHParams() const {
    ZVTASNDHParms parms;
    parms.prime = toInteger(dh_p);
    parms.base = toInteger(dh_g);
    return parms;
}

void DHParams::setDHParams(const ZVTASNDHParms& parms) {
    fromInteger(dh_p, parms.prime);
    fromInteger(dh_g, parms.base);
}

ZVTASNSubjectPublicKeyInfo ServerRSADHParams::getPublicKeyInfo() const {
    ZVTASNSubjectPublicKeyInfo key;
    key.algorithm.algorithm = ZVTASNOID::VALUE_DiffieHellman;
    key.algorithm.parameters = ZVTASNUtility::getDEREncoding(dh_params.getDHParams());
    key.subjectPublicKey = dh_Ys.value;
    return key;
}

void ServerRSADHParams::setDHParams(const ZVTASNSubjectPublicKeyInfo& key) {
    ZVTASNDHParms parms;
    ZVTASNUtility::setDEREncoding(parms, key.algorithm.parameters);
    // Tested before the first write, so a key without a public value leaves this object as it was.
    if (!key.subjectPublicKey.is_present())
        throwError<ZVTASNException>(ZVTError::noValue, "Diffie-Hellman key without a public value");
    dh_params.setDHParams(parms);
    dh_Ys.setValue(ZVTASNCBuffer(key.subjectPublicKey));
}

// Any other kind, such as 2, leaves the three optionals empty; at(0) then yields params.
SSLV3ServerKeyExchange::SSLV3ServerKeyExchange(int kind) {
    if (kind == RSA)
        rsa_exchange.emplace();
    else if (kind == DH)
        dh_exchange.emplace();
    else if (kind == ECDH)
        ecdh_exchange.emplace();
}

const zvtsslDissector& SSLV3ServerKeyExchange::at(unsigned index) const {
    if (index >= count())
        throwOutOfRange();
    if (index == 1)
        return signature;
    if (rsa_exchange)
        return *rsa_exchange;
    if (dh_exchange)
        return *dh_exchange;
    if (ecdh_exchange)
        return *ecdh_exchange;
    return params;
}

void SSLV3ServerKeyExchange::decode(zvtsslData& data) {
    // The parameters must be read first: no marker precedes the signature, it begins where they
    // end.
    at(0).decode(data);
    signature.decode(data);
}

void SSLV3ServerKeyExchange::encode(zvtsslData& data) {
    at(0).encode(data);
    signature.encode(data);
}

void SSLV3CertificateVerify::decode(zvtsslData& data) {
    LengthVector::decode(data);
    signature.setValue(value);
}

void SSLV3CertificateVerify::encode(zvtsslData& data) {
    // The signature goes through a scratch stream to become the value, so the length prefix
    // matches it and a value set earlier is replaced.
    zvtsslData bytes;
    signature.encode(bytes);
    setValue(bytes.takeBuffer());
    LengthVector::encode(data);
}
