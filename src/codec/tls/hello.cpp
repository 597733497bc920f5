/*
 * Decodes, encodes and prints the parts of the hellos that need more than a plain list of fields.
 * Cipher lists are read in two passes: first the raw bytes, then the single codes out of them. The
 * SSLv2 hello has its three lengths ahead of the three values, so decode hands the lengths over
 * before it reads the values. Its encode, count and at share one list of the parts that are
 * present.
 */
#include "codec/tls/hello.h"

namespace {
// A label line and the field below it.
template <class Field>
void displayLabelled(const zvtsslDissector& owner, std::ostream& out, int indent, const ZVTString& label, const char* name, const Field& field) {
    out << owner.indentString(out, indent) << name << '\n';
    field.display(out, indent, label);
}

void displayNumberLine(const zvtsslDissector& owner, std::ostream& out, int indent, unsigned value, int digits) {
    out << owner.indentString(out, indent) << std::nouppercase;
    printHex(out, value, digits);
    out << '\n';
}
}  // namespace

void SSLV3CipherSuites::decode(zvtsslData& data) {
    LengthVector::decode(data);
    // Two bytes per suite: a length of 6 makes room for 3.
    d_suites.reserve(length / 2);
    decodeElements(value, d_suites);
}

std::ostream& SSLV3ClientHello::display(std::ostream& out, int indent, const ZVTString& label) const {
    displayLabelled(*this, out, indent, label, "client_version ", client_version);
    displayLabelled(*this, out, indent, label, "random ", random);
    displayLabelled(*this, out, indent, label, "session_id ", session_id);
    displayLabelled(*this, out, indent, label, "cipher_suites ", cipher_suites);
    displayLabelled(*this, out, indent, label, "compression_methods ", compression_methods);
    displayLabelled(*this, out, indent, label, "extensions ", extensions);
    return out;
}

std::ostream& SSLV3ServerHello::display(std::ostream& out, int indent, const ZVTString& label) const {
    displayLabelled(*this, out, indent, label, "server_version ", server_version);
    displayLabelled(*this, out, indent, label, "random ", random);
    displayLabelled(*this, out, indent, label, "session_id ", session_id);
    // The suite is printed as a bare four-digit number without its name, unlike the fields around
    // it, which go through their own display.
    out << indentString(out, indent) << "cipher_suite \n";
    displayNumberLine(*this, out, indent, cipher_suite.get(), 4);
    out << '\n';
    displayLabelled(*this, out, indent, label, "compression_method ", compression_method);
    out << '\n';
    displayLabelled(*this, out, indent, label, "extensions ", extensions);
    return out;
}

// The raw bytes must be in value before they can be split. Each spec takes three of them, so 9
// bytes give 3 specs.
void SSLV2CipherSpecs::decode(zvtsslData& data) {
    zvtsslDissector_Opaque::decode(data);
    decodeElements(value, d_specs);
}

// Returns the parts in wire order, without the values whose length field is 0. If only
// session_ID_length is 0, the list has 7 entries instead of 8 and challenge moves from index 7 to
// 6. The pointers lead into this object and must not outlive it.
std::vector<const zvtsslDissector*> SSLV2ClientHello::children() const {
    std::vector<const zvtsslDissector*> present = {&msg_type, &client_version, &cipher_specs_length, &session_ID_length, &challenge_length};
    if (cipher_specs_length.get() != 0)
        present.push_back(&cipher_specs);
    if (session_ID_length.get() != 0)
        present.push_back(&session_ID);
    if (challenge_length.get() != 0)
        present.push_back(&challenge);
    return present;
}

unsigned SSLV2ClientHello::count() const {
    return static_cast<unsigned>(children().size());
}

const zvtsslDissector& SSLV2ClientHello::at(unsigned index) const {
    const auto present = children();
    if (index >= present.size())
        throwOutOfRange();
    return *present[index];
}

void SSLV2ClientHello::decode(zvtsslData& data) {
    msg_type.decode(data);
    client_version.decode(data);
    cipher_specs_length.decode(data);
    session_ID_length.decode(data);
    challenge_length.decode(data);
    // The values carry no lengths of their own in the stream, so these must be set before the
    // three decode calls below.
    cipher_specs.setExpectedLength(cipher_specs_length.get());
    session_ID.setExpectedLength(session_ID_length.get());
    challenge.setExpectedLength(challenge_length.get());
    cipher_specs.decode(data);
    session_ID.decode(data);
    challenge.decode(data);
}

void SSLV2ClientHello::encode(zvtsslData& data) {
    // The cast is legal because the pointers lead to members of this non-const object. A value
    // whose length field is 0 is left out even if it holds bytes.
    for (const zvtsslDissector* child : children())
        const_cast<zvtsslDissector*>(child)->encode(data);
}

std::ostream& SSLV2ClientHello::display(std::ostream& out, int indent, const ZVTString& label) const {
    const auto line = [&](std::string_view text) { out << indentString(out, indent) << text << '\n'; };
    const auto number = [&](unsigned value, int digits) { displayNumberLine(*this, out, indent, value, digits); };

    line("msg ");
    number(msg_type.get(), 2);
    line("SSLV2ClientHello");
    line("client_version ");
    number(client_version.major.get(), 2);
    number(client_version.minor.get(), 2);
    line(client_version.getTypeString());
    line("cipher_specs_length ");
    number(cipher_specs_length.get(), 4);
    line("session_ID_length ");
    number(session_ID_length.get(), 4);
    line("challenge_length ");
    number(challenge_length.get(), 4);
    line("cipher_specs ");
    cipher_specs.display(out, indent, label);
    // The names come from the list that decode filled, not from the raw bytes printed just before.
    line(joinNames(cipher_specs.specs(), [](const auto& spec) { return spec.getTypeString(); }));
    line("session_ID ");
    session_ID.display(out, indent, label);
    line("challenge ");
    challenge.display(out, indent, label);
    return out;
}
