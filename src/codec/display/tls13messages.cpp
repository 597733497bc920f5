/*
 * Writes the decoded fields of each message to a stream. Most display methods only pair names with
 * fields, in the order of output, and leave the printing to displayFields; those that need a
 * heading, an empty line or the output of a base class write that themselves. Nothing is decoded
 * here, so decode must have filled the object before. The transcript does this in printBody, while
 * its hellos are printed by the visitors in tls13hellos.cpp with rows of their own.
 */
#include "codec/tls13/messages.h"

// Prints the messages of TLS 1.3 into traces and transcripts: a line with the name of each field, then the field. The names are part of the text that
// applications parse, including blanks at their ends.

namespace {

// Holds a reference to the common base class, so that one list can mix fields of different types.
// The lists are built within the call and refer to members of the message, which outlive it.
struct NamedField {
    const char* name;
    const zvtsslDissector& field;
};

// The message serves only to produce the indentation. The name and the field get the same indent,
// and a negative one is passed on as it is, unlike in HelloText::line.
std::ostream& displayFields(const zvtsslDissector& message, std::ostream& out, int indent, const ZVTString& label,
                            std::initializer_list<NamedField> fields) {
    for (const NamedField& named : fields) {
        out << message.indentString(out, indent) << named.name << '\n';
        named.field.display(out, indent, label);
    }
    return out;
}

}  // namespace

std::ostream& TLSV13ClientHello::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label,
                         {{"legacy_version ", legacy_version},
                          {"random ", random},
                          {"legacy_session_id ", legacy_session_id},
                          {"cipher_suites ", cipher_suites},
                          {"legacy_compression_methods ", legacy_compression_methods},
                          {"extensions ", extensions}});
}

std::ostream& TLSV13ServerHello::display(std::ostream& out, int indent, const ZVTString& label) const {
    displayFields(*this, out, indent, label,
                  {{"legacy_version ", legacy_version},
                   {"random ", random},
                   {"legacy_session_id_echo ", legacy_session_id_echo},
                   {"cipher_suite ", cipher_suite}});
    // The empty line separates the extensions from the fields before them, which is why the fields
    // are printed in two calls.
    out << '\n';
    return displayFields(*this, out, indent, label, {{"extensions ", extensions}});
}

std::ostream& TLSV13EncryptedExtensions::display(std::ostream& out, int indent, const ZVTString& label) const {
    out << indentString(out, indent) << "encrypted extensions\n";
    // The qualified name calls the base class directly. An unqualified call would come back to
    // this method and never end.
    return TLSV13HelloExtensions::display(out, indent, label);
}

std::ostream& TLSV13CertificateRequest::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label, {{"certificate_request_context", certificate_request_context}, {"extensions ", extensions}});
}

std::ostream& TLSV13Certificate::display(std::ostream& out, int indent, const ZVTString& label) const {
    // The spelling of the second name belongs to the parsed text, so it has to stay.
    // CertificateEntries::display then adds a heading of its own below it.
    return displayFields(*this, out, indent, label,
                         {{"certificate_request_context", certificate_request_context}, {"certificate_Enrties ", certificate_entries}});
}

std::ostream& TLSV13Certificate::CertificateEntries::display(std::ostream& out, int indent, const ZVTString& label) const {
    out << indentString(out, indent) << "certificate_entries\n";
    // Qualified for the same reason as above: the base class prints the vector, then the list
    // prints the single entries.
    zvtsslDissector_Length3ByteVector::display(out, indent, label);
    return list.display(out, indent, label);
}

std::ostream& TLSV13Certificate::CertificateEntry::display(std::ostream& out, int indent, const ZVTString& label) const {
    // Passes on only the bytes of the certificate and writes no heading for the entry.
    return displayCertificate(out, indent, label, cert_data.value);
}

std::ostream& TLSV13CertificateVerify::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label, {{"algorithm", algorithm}, {"signature ", signature}});
}

std::ostream& TLSV13PQCCertificate::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label, {{"PQCcertificate", PQCcertificate}, {"certificate ", certificate}});
}

std::ostream& TLSV13PQCCertificateVerify::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label, {{"PQCverifyData", PQCverifyData}, {"verifyData ", verifyData}});
}

std::ostream& TLSV13Finished::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label, {{"verify_data", verify_data}});
}

std::ostream& TLSV13NewSessionTicket::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayFields(*this, out, indent, label,
                         {{"ticket_lifetime", ticket_lifetime},
                          {"ticket_age_add", ticket_age_add},
                          {"ticket_nonce", ticket_nonce},
                          {"ticket", ticket},
                          {"extensions", extensions}});
}

std::ostream& TLSV13KeyUpdate::display(std::ostream& out, int indent, const ZVTString& label) const {
    // The name stands on the heading line, and the field follows with its own display, so the text
    // shows both.
    out << indentString(out, indent) << "request_update: " << getTypeString() << '\n';
    return request_update.display(out, indent, label);
}
