/*
 * Prints a whole handshake transcript. The display method goes through the children in order and
 * looks up the type of each handshake message in rows, which decides between a visitor from
 * tls13hellos.cpp and a body printed here. Children of other kinds print themselves.
 */
#include "codec/display/tls13transcript.h"

#include <algorithm>

namespace {

// Body must be able to decode itself from the message's bytes, and has to do so before it is
// displayed. ExtraIndent moves the body to the right of its header; certificate requests and key
// updates use 1.
template <class Body, int ExtraIndent = 0>
void printBody(const TLSV13Handshake& message, std::ostream& out, int indent, const ZVTString& label) {
    zvtsslData data(message.hs_body.value);
    Body body;
    body.decode(data);
    body.display(out, indent + ExtraIndent, label);
}

// Stands in for a body, so that display can call row->body without testing it.
void printNoBody(const TLSV13Handshake&, std::ostream&, int, const ZVTString&) {}

template <class Displayer>
void walk(const TLSV13HandshakeTransscriptDissector& transcript, std::ostream& out, int indent, const ZVTString& label) {
    Displayer displayer(out, indent, label);
    transcript.accept(displayer);
}

// A message either starts a visitor, which prints every hello of its kind in the whole transcript, or prints itself and then its body.
struct Row {
    unsigned type;
    // Each row sets either walk or body and leaves the other null. The display method tests only
    // walk, so a row with neither would call a null pointer.
    void (*walk)(const TLSV13HandshakeTransscriptDissector&, std::ostream&, int, const ZVTString&);
    const char* mark;
    void (*body)(const TLSV13Handshake&, std::ostream&, int, const ZVTString&);
};

constexpr const char* decrypted = " [DecryptedHandshake]";

// Other types print nothing.
constexpr Row rows[] = {
    {HandshakeType::helloRequest, nullptr, "", printNoBody},
    {HandshakeType::clientHello, walk<tlsv13clienthellodisplayer>, "", nullptr},
    {HandshakeType::serverHello, walk<tlsv13serverhellodisplayer>, "", nullptr},
    {HandshakeType::newSessionTicket, nullptr, decrypted, printBody<TLSV13NewSessionTicket>},
    {HandshakeType::draftHelloRetryRequest, walk<tlsv13serverhellodisplayer>, "", nullptr},
    {HandshakeType::encryptedExtensions, walk<tlsv13encryptedextensionsdisplayer>, "", nullptr},
    {HandshakeType::certificate, nullptr, decrypted, printBody<TLSV13Certificate>},
    {HandshakeType::certificateRequest, nullptr, decrypted, printBody<TLSV13CertificateRequest, 1>},
    {HandshakeType::serverHelloDone, nullptr, decrypted, printNoBody},
    {HandshakeType::certificateVerify, nullptr, decrypted, printBody<TLSV13CertificateVerify>},
    {HandshakeType::finished, nullptr, decrypted, printBody<TLSV13Finished>},
    {HandshakeType::keyUpdate, nullptr, decrypted, printBody<TLSV13KeyUpdate, 1>},
};

}  // namespace

std::ostream& TLSV13HandshakeTransscriptDissector::display(std::ostream& out, int indent, const ZVTString& label) const {
    for (unsigned i = 0; i < count(); ++i) {
        const zvtsslDissector& child = at(i);
        // There is no continue here: an opaque child goes on to the next test and, not being a
        // handshake message, also prints itself.
        if (child.isKindOf("zvtsslDissector_Opaque"))
            out << "Indecipherable...\n";
        if (!child.isKindOf("TLSV13Handshake")) {
            child.display(out, indent, label);
            continue;
        }
        const auto& message = static_cast<const TLSV13Handshake&>(child);
        // A linear search, so the rows need no particular order.
        const auto row = std::ranges::find(rows, message.hs_msg_type.get(), &Row::type);
        if (row == std::end(rows))
            continue;
        if (row->walk != nullptr) {
            // The visitor gets the whole transcript, not this message, and writes its own headers.
            row->walk(*this, out, indent, label);
            continue;
        }
        out << '\n' << message.indentString(out, indent) << '<' << message.getTypeString() << '>' << row->mark << '\n';
        message.display(out, indent, label);
        row->body(message, out, indent, label);
    }
    return out;
}
