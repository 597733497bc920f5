#pragma once

#include "codec/stream/fields.h"

// The Certificate message up to TLS 1.2, its lists of entries, and CertificateStatus.

// One certificate in DER after its length. Only the length is checked.
class SSLV3ASN1Cert : public zvtsslDissector_Length3ByteVector {
public:
    ZVT_KINDS("SSLV3ASN1Cert", "zvtsslDissector_Length3ByteVector")
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;  // throws if it is no certificate
};

// Displays a certificate in DER as SSLV3ASN1Cert::display does.
std::ostream& displayCertificate(std::ostream& out, int indent, const ZVTString& label, ZVTASNCBuffer der);

// A certificate chain in the library's format: entries up to the end of the input, the sender's own first.
class SSLV3ASN1CertificateList : public OwnedList<SSLV3ASN1Cert> {
public:
    ZVT_KINDS("SSLV3ASN1CertificateList", "zvtsslDissector_Composite")
};

// The message body: the chain after its total length. encode writes the list.
class SSLV3Certificate : public zvtsslDissector_Length3ByteVector {
public:
    ZVT_KINDS("SSLV3Certificate", "zvtsslDissector_Length3ByteVector")

    SSLV3ASN1CertificateList certificate_list;

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// One OCSP response (type 1), or one for each certificate of the chain, some of which may be empty (type 2).
class TLSV10CertificateStatus : public zvtsslDissector_Composite {
public:
    class OCSPResponseList : public OwnedList<zvtsslDissector_Length3ByteVector> {
    public:
        ZVT_KINDS("OCSPResponseList", "zvtsslDissector_Composite")
        void decode(zvtsslData& data) override;  // with or without a total length: peers send both
        void encode(zvtsslData& data) override;  // with a total length
    };

    zvtsslDissector_8Bits status_type;
    zvtsslDissector_Length3ByteVector response;
    OCSPResponseList responses;

    void decode(zvtsslData& data) override;  // throws ERROR_VALUE for another type; the position is then before it
    void encode(zvtsslData& data) override;
    unsigned count() const override { return selected() != nullptr ? 2 : 1; }
    using zvtsslDissector_Composite::at;
    const zvtsslDissector& at(unsigned index) const override;

private:
    const zvtsslDissector* selected() const;
    zvtsslDissector& checkedSelection(unsigned type);
};
