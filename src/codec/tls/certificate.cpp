#include "codec/tls/certificate.h"

#include "cms/asn1/utility.h"
#include "codec/display/names.h"

namespace {
// Prints the parts of a certificate that are useful in a trace.
void describe(const ZVTASNx509Certificate& certificate, std::ostream& out) {
    const ZVTASNTBSCertificate& body = certificate.tbsCertificate();
    out << "Version ";
    try {
        out << (*body.version).getNumber() + 1 << '\n';
    } catch (const ZVTException&) {
        out << "Parse Error\n";
    }
    out << "Subject[" << ZVTASNUtility::getRFC2253String(certificate.subject()) << "]\n"
        << "Issuer[" << ZVTASNUtility::getRFC2253String(certificate.issuer()) << "]\n"
        << "Serial# ";
    try {
        const std::int64_t serial = body.serialNumber.getNumber();
        out << "0x" << std::hex << serial << std::dec << '\n';
    } catch (const ZVTException&) {  // most serial numbers are longer than 64 bits
        out << toHex(
                   std::string_view(reinterpret_cast<const char*>(body.serialNumber.getValue().getValue()), body.serialNumber.getValue().getLength()))
            << '\n';
    }
    out << "Public Key " << certificate.subjectPublicKeyInfo().algorithm.algorithm.display_name() << '\n'
        << "Signature Algorithm " << certificate.signatureAlgorithm().algorithm.display_name() << '\n'
        << "NotBefore " << certificate.notBefore().get_value() << '\n'
        << "NotAfter " << certificate.notAfter().get_value() << '\n';
    const ZVTASNx509Extensions& extensions = certificate.extensions();
    if (extensions.begin() == extensions.end())
        out << "No Extensions\n";
    for (const ZVTASNx509Extension& extension : extensions) {
        out << "extnID: " << extension.extnID.display_name() << (extension.critical ? " " : " ~") << "critical:  extnValue: ";
        zvtsslData::display(out, -1, " ", extension.extnValue);
    }
}
}  // namespace

std::ostream& SSLV3ASN1Cert::display(std::ostream& out, int indent, const ZVTString& label) const {
    LengthVector::display(out, indent, label);
    ZVTTextStream text;
    describe(ZVTASNx509Certificate(value), text);
    return out << '\n' << indentLines(text);
}

std::ostream& displayCertificate(std::ostream& out, int indent, const ZVTString& label, ZVTASNCBuffer der) {
    SSLV3ASN1Cert certificate;
    certificate.setValue(der);
    return certificate.display(out, indent, label);
}

void SSLV3Certificate::decode(zvtsslData& data) {
    certificate_list.clear();
    LengthVector::decode(data);
    zvtsslInnerData entries(value);
    certificate_list.decode(entries);
}

void SSLV3Certificate::encode(zvtsslData& data) {
    zvtsslData entries;
    certificate_list.encode(entries);
    setValue(entries.takeBuffer());
    LengthVector::encode(data);
}

std::ostream& SSLV3Certificate::display(std::ostream& out, int indent, const ZVTString& label) const {
    LengthVector::display(out, indent, label);
    return certificate_list.display(out, indent, label);
}

void TLSV10CertificateStatus::OCSPResponseList::decode(zvtsslData& data) {
    clear();
    const unsigned start = data.getPosition();
    zvtsslDissector_Length3ByteVector list;
    list.decode(data);
    const unsigned end = data.getPosition();
    const auto decodeList = [&] {
        zvtsslInnerData elements(list.value);
        OwnedList::decode(elements);
    };
    if (data.getRemaining() == 0) {
        try {
            return decodeList();
        } catch (const zvtsslDissectorException&) {
        }
    }
    // This is not a list that fills the input. So it is either a sequence of bare responses, or a list that is malformed or followed by other data.
    data.setPosition(start);
    try {
        OwnedList::decode(data);
    } catch (const zvtsslDissectorException&) {
        data.setPosition(end);
        decodeList();
    }
}

void TLSV10CertificateStatus::OCSPResponseList::encode(zvtsslData& data) {
    zvtsslData elements;
    OwnedList::encode(elements);
    zvtsslDissector_Length3ByteVector list;
    list.setValue(elements.takeBuffer());
    list.encode(data);
}

const zvtsslDissector* TLSV10CertificateStatus::selected() const {
    if (status_type.get() == 1)
        return &response;
    return status_type.get() == 2 ? &responses : nullptr;
}

zvtsslDissector& TLSV10CertificateStatus::checkedSelection(unsigned type) {
    if (type != 1 && type != 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "wrong status_type");
    return type == 1 ? static_cast<zvtsslDissector&>(response) : responses;
}

void TLSV10CertificateStatus::decode(zvtsslData& data) {
    zvtsslDissector& content = checkedSelection(peekNumber(data, 1));
    status_type.decode(data);
    content.decode(data);
}

void TLSV10CertificateStatus::encode(zvtsslData& data) {
    zvtsslDissector& content = checkedSelection(status_type.get());
    status_type.encode(data);
    content.encode(data);
}

const zvtsslDissector& TLSV10CertificateStatus::at(unsigned index) const {
    if (index >= count())
        throwOutOfRange();
    return index == 0 ? status_type : *selected();
}
