/*
 * Declares ASN.1 structures as classes with one data member for each field. The base classes for
 * sequences and choices reach these members through fields(), which lists their addresses in the
 * order of the standard, so a new member has to be added there too. The list is built anew on each
 * call, so a copied object lists its own members and not those of its source. OPTIONAL and DEFAULT
 * are given where a member is declared, and apply unless a constructor initializes that member
 * differently.
 */
#pragma once

#include "cms/asn1/templates.h"
#include "cms/asn1/values.h"

// The structures of certificates, names and keys, written like in their standards: [n] is ZVTASNImplicit<.., 2, n>, [n] EXPLICIT is
// ZVTASNExplicit<.., 2, n>.

class ZVTASNAlgorithmID : public ZVTASNSequence {
public:
    ZVTASNObjectID algorithm;
    // Kept as an undecoded element because its type depends on the algorithm: a curve for EC keys,
    // ZVTASNRSASSAPssParms for RSASSA-PSS.
    ZVTASNAny parameters = OPTIONAL;

    ZVTASNAlgorithmID() = default;
    // Assigns parameters in the body because an entry in the initializer list would replace the
    // initializer OPTIONAL above.
    explicit ZVTASNAlgorithmID(std::string_view oid, ZVTASNCBuffer parametersDER = {}) : algorithm(oid) { parameters = parametersDER; }

protected:
    Fields fields() const override { return {&algorithm, &parameters}; }
};

class ZVTASNSubjectPublicKeyInfo : public ZVTASNSequence {
public:
    ZVTASNAlgorithmID algorithm;
    // What the bits contain depends on the algorithm. For RSA they are the DER encoding of a
    // ZVTASNRSAPublicKey.
    ZVTASNBitString subjectPublicKey;

protected:
    Fields fields() const override { return {&algorithm, &subjectPublicKey}; }
};

// Names and attributes

class ZVTASNAttribute : public ZVTASNSequence {
public:
    ZVTASNObjectID type;
    ZVTASNAny values;  // in a name the single value, elsewhere the whole SET OF values

protected:
    Fields fields() const override { return {&type, &values}; }
};
using ZVTASNAttributes = ZVTASNSetOf<ZVTASNAttribute>;
using ZVTASNx500Name = ZVTASNSequenceOf<ZVTASNAttributes>;  // one set for each RDN

bool operator==(const ZVTASNx500Name& a, const ZVTASNx500Name& b);  // ignores case, spacing and string type, like path building

class ZVTASNOtherName : public ZVTASNSequence {
public:
    ZVTASNObjectID typeID;
    ZVTASNExplicit<ZVTASNAny, 2, 0> value;

protected:
    Fields fields() const override { return {&typeID, &value}; }
};

class ZVTASNEDIPartyName : public ZVTASNSequence {
public:
    // A DirectoryString is a CHOICE, so its tag has to be explicit; ZVTASNImplicit throws for such
    // elements.
    ZVTASNExplicit<ZVTASNDirectoryString, 2, 0> nameAssigner = OPTIONAL;
    ZVTASNExplicit<ZVTASNDirectoryString, 2, 1> partyName;

protected:
    Fields fields() const override { return {&nameAssigner, &partyName}; }
};

class ZVTASNGeneralName : public ZVTASNChoice {
public:
    ZVTASNImplicit<ZVTASNOtherName, 2, 0> otherName;
    ZVTASNImplicit<ZVTASNIA5String, 2, 1> rfc822Name;
    ZVTASNImplicit<ZVTASNIA5String, 2, 2> dNSName;
    // Explicit because Name is a CHOICE in the standard, although the class here is a plain list.
    // An implicit tag would compile, but give a different encoding.
    ZVTASNExplicit<ZVTASNx500Name, 2, 4> directoryName;
    ZVTASNImplicit<ZVTASNEDIPartyName, 2, 5> ediPartyName;
    ZVTASNImplicit<ZVTASNIA5String, 2, 6> uniformResourceIdentifier;
    ZVTASNImplicit<ZVTASNOctetString, 2, 7> iPAddress;
    ZVTASNImplicit<ZVTASNObjectID, 2, 8> registeredID;

protected:
    // Positions in this list are not tag numbers. There is no alternative for [3], so
    // directoryName with tag 4 is at position 3 and registeredID with tag 8 at position 7.
    Fields fields() const override {
        return {&otherName, &rfc822Name, &dNSName, &directoryName, &ediPartyName, &uniformResourceIdentifier, &iPAddress, &registeredID};
    }
};

// Certificates

class ZVTASNTime : public ZVTASNChoice {
public:
    ZVTASNUTCTime utcTime;
    ZVTASNGeneralizedTime generalTime;

    ZVTVariantTime getTime() const;  // throws badDER if the text is no date, noValue without a value

protected:
    // getTime() relies on this order: 0 is utcTime, 1 is generalTime.
    Fields fields() const override { return {&utcTime, &generalTime}; }
};

class ZVTASNValidity : public ZVTASNSequence {
public:
    ZVTASNTime notBefore;
    ZVTASNTime notAfter;

protected:
    Fields fields() const override { return {&notBefore, &notAfter}; }
};

class ZVTASNx509Extension : public ZVTASNSequence {
public:
    ZVTASNObjectID extnID;
    ZVTASNBoolean critical = DEFAULT(false);
    // Wraps a further DER element whose type follows from extnID, for example
    // ZVTASNXBasicConstraints. It must be decoded separately.
    ZVTASNOctetString extnValue;

protected:
    Fields fields() const override { return {&extnID, &critical, &extnValue}; }
};
using ZVTASNx509Extensions = ZVTASNSequenceOf<ZVTASNx509Extension>;

class ZVTASNTBSCertificate : public ZVTASNSequence {
public:
    // Counts from zero: version 1 is 0, which DER leaves out as the default, and version 3 is 2.
    ZVTASNExplicit<ZVTASNInteger, 2, 0> version = DEFAULT(0);
    ZVTASNInteger serialNumber;
    // RFC 5280 requires the same algorithm here as beside the signature, outside this structure.
    ZVTASNAlgorithmID signature;
    ZVTASNx500Name issuer;
    ZVTASNValidity validity;
    ZVTASNx500Name subject;
    ZVTASNSubjectPublicKeyInfo subjectPublicKeyInfo;
    ZVTASNImplicit<ZVTASNBitString, 2, 1> issuerUniqueID = OPTIONAL;
    ZVTASNImplicit<ZVTASNBitString, 2, 2> subjectUniqueID = OPTIONAL;
    ZVTASNExplicit<ZVTASNx509Extensions, 2, 3> extensions = OPTIONAL;

protected:
    // The last three fields are optional and follow each other, so it is their tags [1], [2] and
    // [3] that tell which of them are there.
    Fields fields() const override {
        return {&version, &serialNumber,         &signature,      &issuer,          &validity,
                &subject, &subjectPublicKeyInfo, &issuerUniqueID, &subjectUniqueID, &extensions};
    }
};

// The contents of extensions

class ZVTASNXKeyUsage : public ZVTASNBitString {
public:
    // Bits from 32 on are ignored, and missing ones count as zero. For example, keyCertSign is bit
    // 5 in RFC 5280 and yields 32.
    unsigned getNumber() const;  // bit n is 1 << n
};

class ZVTASNXBasicConstraints : public ZVTASNSequence {
public:
    ZVTASNBoolean cA = DEFAULT(false);
    // Absence means that the path length has no limit, whereas 0 allows no further intermediate
    // certificate below this one. Check for presence before using the number.
    ZVTASNInteger pathLenConstraint = OPTIONAL;

protected:
    Fields fields() const override { return {&cA, &pathLenConstraint}; }
};

class ZVTASNPolicyInformation : public ZVTASNSequence {
public:
    ZVTASNObjectID policyIdentifier;
    ZVTASNAny policyQualifiers = OPTIONAL;

protected:
    Fields fields() const override { return {&policyIdentifier, &policyQualifiers}; }
};

class ZVTASNDistributionPointName : public ZVTASNChoice {
public:
    // The tag replaces that of the SEQUENCE, while the names inside keep their own tags.
    ZVTASNImplicit<ZVTASNSequenceOf<ZVTASNGeneralName>, 2, 0> fullName;
    ZVTASNImplicit<ZVTASNAttributes, 2, 1> nameRelativeToCRLIssuer;

protected:
    Fields fields() const override { return {&fullName, &nameRelativeToCRLIssuer}; }
};

class ZVTASNDistributionPoint : public ZVTASNSequence {
public:
    // Explicit because the element is a CHOICE, which leads to two nested tags. A full name
    // consisting of one URI is A0 { A0 { 86 .. } }: distributionPoint, fullName,
    // uniformResourceIdentifier.
    ZVTASNExplicit<ZVTASNDistributionPointName, 2, 0> distributionPoint = OPTIONAL;
    ZVTASNImplicit<ZVTASNBitString, 2, 1> reasons = OPTIONAL;
    ZVTASNImplicit<ZVTASNSequenceOf<ZVTASNGeneralName>, 2, 2> cRLIssuer = OPTIONAL;

protected:
    Fields fields() const override { return {&distributionPoint, &reasons, &cRLIssuer}; }
};

class ZVTASNAccessDescription : public ZVTASNSequence {
public:
    ZVTASNObjectID accessMethod;
    ZVTASNGeneralName accessLocation = OPTIONAL;

protected:
    Fields fields() const override { return {&accessMethod, &accessLocation}; }
};

// Keys and their parameters

class ZVTASNPrivateKeyInfo : public ZVTASNSequence {
public:
    ZVTASNInteger version;
    ZVTASNAlgorithmID privateKeyAlgorithm;
    // Contains the key in a format that depends on privateKeyAlgorithm.
    ZVTASNOctetString privateKey;
    ZVTASNImplicit<ZVTASNAttributes, 2, 0> attributes = OPTIONAL;

    // Sets the mark in the constructor so that it is there before the first octet of a key
    // arrives.
    ZVTASNPrivateKeyInfo() { privateKey.set_secure(); }

protected:
    Fields fields() const override { return {&version, &privateKeyAlgorithm, &privateKey, &attributes}; }
};

class ZVTASNRSAPublicKey : public ZVTASNSequence {
public:
    ZVTASNInteger modulus;
    ZVTASNInteger publicExponent;

protected:
    Fields fields() const override { return {&modulus, &publicExponent}; }
};

class ZVTASNDHParms : public ZVTASNSequence {
public:
    ZVTASNInteger prime;
    ZVTASNInteger base;

    // Reads the fields like any sequence, then empties d_privateValueLength, so the object keeps
    // just prime and base.
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;

protected:
    // The third field must be listed although nobody can access it, since a peer may send it as
    // part of the SEQUENCE.
    Fields fields() const override { return {&prime, &base, &d_privateValueLength}; }

private:
    ZVTASNInteger d_privateValueLength = OPTIONAL;  // read and ignored
};

class ZVTASNDssParms : public ZVTASNSequence {
public:
    ZVTASNInteger p;
    ZVTASNInteger q;
    ZVTASNInteger g;

protected:
    Fields fields() const override { return {&p, &q, &g}; }
};

class ZVTASNECParameters : public ZVTASNChoice {
public:
    ZVTASNObjectID namedCurve;
    ZVTASNNull implicitlyCA;
    // An ANY has no tag of its own to know it by, so it comes after the alternatives that have
    // one.
    ZVTASNAny specifiedCurve;

    ZVTASNECParameters() = default;
    explicit ZVTASNECParameters(std::string_view curve) : namedCurve(curve) {}

protected:
    Fields fields() const override { return {&namedCurve, &implicitlyCA, &specifiedCurve}; }
};

class ZVTASNRSASSAPssParms : public ZVTASNSequence {
public:
    // The four defaults are those of the standard, so an empty SEQUENCE means SHA-1, MGF1 with
    // SHA-1, a salt of 20 octets and trailer field 1. Changing one would change the meaning of
    // parameters in which the field is left out.
    ZVTASNExplicit<ZVTASNAlgorithmID, 2, 0> hashAlgorithm = DEFAULT(hash({}));
    ZVTASNExplicit<ZVTASNAlgorithmID, 2, 1> maskGenAlgorithm = DEFAULT(mask({}));
    ZVTASNExplicit<ZVTASNInteger, 2, 2> saltLength = DEFAULT(20);
    ZVTASNExplicit<ZVTASNInteger, 2, 3> trailerField = DEFAULT(1);

    ZVTASNRSASSAPssParms() = default;
    // The salt length is not derived from the hash. For a salt as long as a SHA-256 digest, the
    // caller has to pass 32.
    ZVTASNRSASSAPssParms(std::string_view hashOID, int salt);  // uses the same hash for the mask

protected:
    Fields fields() const override { return {&hashAlgorithm, &maskGenAlgorithm, &saltLength, &trailerField}; }

private:
    static ZVTASNAlgorithmID hash(std::string_view oid);  // "" means SHA-1
    static ZVTASNAlgorithmID mask(std::string_view hashOID);
};

using ZVTASNKyberParms = ZVTASNInteger;
