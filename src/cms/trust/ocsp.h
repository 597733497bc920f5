#pragma once

#include "cms/asn1/certificate.h"
#include "cms/crypto/factory.h"
#include "cms/trust/revocation.h"

// The responders named in a certificate, in its order. An entry that is no URI has an empty text.
std::vector<ZVTString> zvtGetResponderAddresses(const ZVTASNx509Certificate& certificate);

class ZVTASNOcspRequestCertID : public ZVTASNSequence {
public:
    ZVTASNAlgorithmID hashAlgorithm;
    ZVTASNOctetString issuerNameHash;
    ZVTASNOctetString issuerKeyHash;
    ZVTASNInteger serialNumber;

protected:
    Fields fields() const override { return {&hashAlgorithm, &issuerNameHash, &issuerKeyHash, &serialNumber}; }
};

class ZVTASNOcspRequestItem : public ZVTASNSequence {
public:
    ZVTASNOcspRequestCertID reqCert;
    ZVTASNExplicit<ZVTASNx509Extensions, 2, 0> singleRequestExtensions = OPTIONAL;

protected:
    Fields fields() const override { return {&reqCert, &singleRequestExtensions}; }
};

using ZVTASNOcspVersion = ZVTASNExplicit<ZVTASNInteger, 2, 0>;
using ZVTASNOcspRequestItemList = ZVTASNSequenceOf<ZVTASNOcspRequestItem>;
using ZVTASNOcspCertList = ZVTASNSequenceOf<ZVTASNx509Certificate>;

class ZVTASNOcspTBSRequest : public ZVTASNSequence {
public:
    ZVTASNOcspVersion version = DEFAULT(0);
    ZVTASNExplicit<ZVTASNGeneralName, 2, 1> requestorName = OPTIONAL;
    ZVTASNOcspRequestItemList requestList;
    ZVTASNExplicit<ZVTASNx509Extensions, 2, 2> requestExtensions = OPTIONAL;

protected:
    Fields fields() const override { return {&version, &requestorName, &requestList, &requestExtensions}; }
};

class ZVTASNOcspSignature : public ZVTASNSequence {
public:
    ZVTASNAlgorithmID signatureAlgorithm;
    ZVTASNBitString signature;
    ZVTASNExplicit<ZVTASNOcspCertList, 2, 0> certs = OPTIONAL;

protected:
    Fields fields() const override { return {&signatureAlgorithm, &signature, &certs}; }
};

class ZVTASNOcspRequest : public ZVTASNSequence {
public:
    ZVTASNOcspTBSRequest tbsRequest;
    ZVTASNExplicit<ZVTASNOcspSignature, 2, 0> optionalSignature = OPTIONAL;

    bool generateNonce = false;  // like nonceSize, only for generateRequestExtensions, and not encoded
    int nonceSize = 8;
    ZVTASNx509Extensions generateRequestExtensions(const ZVTKRYAlgorithmFactory* f = nullptr) const;  // empty, or a single nonce

protected:
    Fields fields() const override { return {&tbsRequest, &optionalSignature}; }
};

class ZVTASNOcspResponseBytes : public ZVTASNSequence {
public:
    ZVTASNObjectID responseType;
    ZVTASNOctetString response;

protected:
    Fields fields() const override { return {&responseType, &response}; }
};

class ZVTASNOcspResponse : public ZVTASNSequence {
public:
    ZVTASNEnumerated responseStatus;
    ZVTASNExplicit<ZVTASNOcspResponseBytes, 2, 0> responseBytes = OPTIONAL;

    // sent: the extensions of the request, if there was one. requireNonce: the answer must contain the request's nonce. Do not demand this of
    // staples, which may have been created in advance.
    [[nodiscard]] ZVTRevocationAnswer getAnswer(const ZVTASNx509Certificate& certificate, const ZVTASNx509Certificate& issuer,
                                                const ZVTASNx509Extensions* sent, bool requireNonce) const;

protected:
    Fields fields() const override { return {&responseStatus, &responseBytes}; }
};
