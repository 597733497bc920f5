/*
 * Turns recorded messages into text by walking the transcript's children in order and choosing a
 * layout by message type. Hellos go to a visitor that runs over the whole transcript and writes
 * field by field through HelloWriter. The other supported messages get a heading with the
 * message's own display, then their decoded body. Bodies are decoded at display time, so an
 * invalid one is noticed only after the messages before it have been written.
 */
#include "codec/display/transcript.h"

namespace {
// Writes the lines of one hello. Those about its extensions are indented further.
class HelloWriter {
public:
    // The heading is written on construction, before decode() is called, so a hello with an
    // invalid body still leaves its type in the output. The writer keeps references to the
    // message, the stream and the label, which must outlive it.
    HelloWriter(const SSLV3Handshake& message, std::ostream& out, int indent, const ZVTString& label)
        : d_message(message), d_out(out), d_indent(indent), d_label(label) {
        d_out << '\n';
        line('<' + message.getTypeString() + '>');
    }

    // Reads through a stream of its own, so the const message is not advanced or changed. The
    // caller must name the hello type, because there is no argument from which it could be
    // deduced.
    template <class Hello>
    Hello decode() const {
        zvtsslData body(d_message.hs_body.value);
        Hello hello;
        hello.decode(body);
        return hello;
    }

    void line(const ZVTString& text) { d_out << d_message.indentString(d_out, d_indent) << text << '\n'; }
    void blank() { d_out << '\n'; }
    void field(const char* name, const zvtsslDissector& value) {
        line(name);
        value.display(d_out, d_indent, d_label);
    }
    // The digits are the width handed to printHex, 4 for a cipher suite of two bytes.
    void number(unsigned value, int digits) {
        d_out << d_message.indentString(d_out, d_indent) << std::nouppercase;
        printHex(d_out, value, digits);
        d_out << '\n';
    }

    void extensions(const SSLV3HelloExtensions& block, bool withNumbers) {
        field("Extensions", block);
        // A negative indent counts as 0 here, so that the nested lines are still set off: with -1,
        // deeper(1) asks for 1 and not for 0.
        const int base = std::max(d_indent, 0);
        const auto deeper = [&](int by) { return d_message.indentString(d_out, base + by); };
        // std::dec stays in force on the stream, and the type numbers in the loop depend on it
        // too, since hex output may have come before.
        d_out << deeper(1) << "Extension Count: " << std::dec << block.list.count() << '\n';
        for (unsigned i = 0; i < block.list.count(); ++i) {
            // A copy, because the block is const and detail() takes a modifiable extension.
            SSLV3SingleExtension extension = block.list.at(i);
            d_out << deeper(1) << extension.getTypeString();
            if (withNumbers)
                d_out << ' ' << extension.extension_type.get();
            d_out << '\n';
            // Computed before its line is begun: if decoding a known extension throws, the type
            // line is complete and no partial line follows it.
            const ZVTString text = detail(extension);
            d_out << deeper(2) << text << '\n';
        }
        deeper(1);
    }

private:
    const SSLV3Handshake& d_message;
    std::ostream& d_out;
    int d_indent;
    const ZVTString& d_label;

    // Decodes a generic extension as the given kind. detail() picks the kind by the type number,
    // so each case label and its template argument must match.
    template <class Typed>
    static Typed as(SSLV3SingleExtension& extension) {
        Typed typed;
        typed.assign(extension);
        return typed;
    }

    // Returns the text for one line: joined names for the kinds listed, and hex for any other,
    // which therefore needs no decoding.
    static ZVTString detail(SSLV3SingleExtension& extension) {
        const auto itself = [](const ZVTString& text) { return text; };
        const auto name = [](const auto& element) { return element.getTypeString(); };
        switch (extension.extension_type.get()) {
            case SSLV3Extension_SNI::type:
                // Tested before the conversion, because an empty acknowledgement has no name list
                // to decode.
                if (extension.extension_data.value.empty())  // a server's acknowledgement
                    return {};
                return joinNames(as<SSLV3Extension_SNI>(extension).serverNameList.hostNames, itself);
            case SSLV3Extension_ECURVES::type:
                return joinNames(as<SSLV3Extension_ECURVES>(extension).namedCurves, name);
            case SSLV3Extension_EPOINTS::type:
                return joinNames(as<SSLV3Extension_EPOINTS>(extension).ecPointFormats, name);
            case SSLV3Extension_SA::type:
                // TLS 1.2 sends the hash byte before the signature byte; the text names the
                // signature first.
                return joinNames(as<SSLV3Extension_SA>(extension).signatureAndHashAlgorithms,
                                 [](const auto& pair) { return pair.getSignatureTypeString() + ":" + pair.getHashTypeString(); });
            case SSLV3Extension_ALPN::type:
                return joinNames(as<SSLV3Extension_ALPN>(extension).protocolNames, itself);
            default:
                return toHex(ZVTString(ZVTASNCBuffer(extension.extension_data.value)));
        }
    }
};

// The filter for the visitors, which are handed nodes of every kind: nullptr for a node that is
// not a handshake message or has another type, and then they print nothing.
const SSLV3Handshake* asMessage(const zvtsslDissector& node, unsigned type) {
    const auto* message = dynamic_cast<const SSLV3Handshake*>(&node);
    return message != nullptr && message->hs_msg_type.get() == type ? message : nullptr;
}

template <class Body>
void decodeBody(const SSLV3Handshake& message, Body& body) {
    zvtsslData data(message.hs_body.value);
    body.decode(data);
}

// The body is taken by value, so a caller passes an empty object that only selects the layout.
// Decoding comes first: if it throws, nothing of the body has been printed.
template <class Body>
void displayBody(const SSLV3Handshake& message, Body body, std::ostream& out, int indent, const ZVTString& label) {
    decodeBody(message, body);
    body.display(out, indent, label);
}

// The message does not contain its kind, so the first layout that fits is used. A short PSK hint fits none, and is shown as bytes.
void displayServerKeyExchange(const SSLV3Handshake& message, std::ostream& out, int indent, const ZVTString& label) {
    for (const int kind : {SSLV3ServerKeyExchange::ECDH, SSLV3ServerKeyExchange::DH, SSLV3ServerKeyExchange::RSA}) {
        // A new object for each attempt, so that fields filled by a failed decode do not carry
        // over to the next kind.
        SSLV3ServerKeyExchange body(kind);
        // Only the decoding is guarded. An exception from display() must not be taken for a wrong
        // layout, because part of the text would already be written.
        try {
            decodeBody(message, body);
        } catch (const ZVTException&) {
            continue;
        }
        body.display(out, indent, label);
        return;
    }
    displayBody(message, zvtsslDissector_Opaque(), out, indent, label);
}

// Tries the layout without an algorithm first. A TLS 1.2 body starts with two algorithm bytes,
// which the older layout takes for the signature's length: 04 01 would mean 1025 bytes, more than
// an RSA signature of 256 bytes provides, so that attempt fails and the second layout is used.
void displayCertificateVerify(const SSLV3Handshake& message, std::ostream& out, int indent, const ZVTString& label) {
    try {
        displayBody(message, SSLV3CertificateVerify(), out, indent, label);
    } catch (const ZVTException&) {
        try {
            displayBody(message, TLSV12CertificateVerify(), out, indent, label);
        } catch (const ZVTException&) {
            // A body that fits neither layout is shown undecoded and does not end the transcript,
            // unlike an invalid certificate, whose exception leaves display().
            out << "Indecipherable...\n";
            message.display(out, indent, label);
        }
    }
}
}  // namespace

void clienthellodisplayer::visit(const zvtsslDissector& node) {
    const SSLV3Handshake* message = asMessage(node, HandshakeType::clientHello);
    if (message == nullptr)
        return;
    HelloWriter writer(*message, out, indent, label);
    const auto hello = writer.decode<SSLV3ClientHello>();
    writer.field("client_version ", hello.client_version);
    writer.line(hello.client_version.getTypeString());
    writer.field("random ", hello.random);
    writer.field("session_id ", hello.session_id);
    writer.blank();
    writer.field("cipher_suites ", hello.cipher_suites);
    writer.line(joinNames(hello.cipher_suites.suites(), [](const auto& suite) { return suite.getTypeString(); }));
    writer.blank();
    writer.field("compression_methods ", hello.compression_methods);
    writer.blank();
    writer.extensions(hello.extensions, true);
}

void serverhellodisplayer::visit(const zvtsslDissector& node) {
    const SSLV3Handshake* message = asMessage(node, HandshakeType::serverHello);
    if (message == nullptr)
        return;
    HelloWriter writer(*message, out, indent, label);
    const auto hello = writer.decode<SSLV3ServerHello>();
    writer.field("server_version ", hello.server_version);
    writer.line(hello.server_version.getTypeString());
    writer.field("random ", hello.random);
    writer.blank();
    writer.field("session_id ", hello.session_id);
    writer.blank();
    writer.line("cipher_suite ");
    writer.number(hello.cipher_suite.get(), 4);
    writer.line(hello.cipher_suite.getTypeString());
    writer.blank();
    writer.field("compression_method ", hello.compression_method);
    writer.blank();
    writer.extensions(hello.extensions, false);
}

std::ostream& SSLV3HandshakeTransscriptDissector::display(std::ostream& out, int indent, const ZVTString& label) const {
    for (unsigned i = 0; i < count(); ++i) {
        const zvtsslDissector& child = at(i);
        const auto* message = dynamic_cast<const SSLV3Handshake*>(&child);
        if (message == nullptr) {
            // Only undecodable data gets this note; another child that is not a handshake message
            // is displayed without it.
            if (child.isKindOf("zvtsslDissector_Opaque"))
                out << "Indecipherable...\n";
            child.display(out, indent, label);
            continue;
        }
        // Called before the body is decoded, so that the message itself is in the output even if
        // its body then throws.
        const auto header = [&] {
            out << '\n' << indentString(out, indent) << '<' << message->getTypeString() << ">\n";
            message->display(out, indent, label);
        };
        switch (message->hs_msg_type.get()) {
            case HandshakeType::clientHello: {
                clienthellodisplayer displayer(out, indent, label);
                accept(displayer);
                break;
            }
            case HandshakeType::serverHello: {
                serverhellodisplayer displayer(out, indent, label);
                accept(displayer);
                break;
            }
            // These two have no content, so the heading is all there is to show.
            case HandshakeType::helloRequest:
            case HandshakeType::serverHelloDone:
                header();
                break;
            case HandshakeType::certificate:
                header();
                displayBody(*message, SSLV3Certificate(), out, indent, label);
                break;
            case HandshakeType::serverKeyExchange:
                header();
                displayServerKeyExchange(*message, out, indent, label);
                break;
            case HandshakeType::certificateVerify:
                header();
                displayCertificateVerify(*message, out, indent, label);
                break;
            case HandshakeType::clientKeyExchange:
                header();
                displayBody(*message, SSLV3ClientKeyExchange(), out, indent, label);
                break;
            case HandshakeType::finished:
                header();
                displayBody(*message, TLSV10Finished(), out, indent, label);
                break;
            // certificateRequest is among them; it does not even get a heading.
            default:  // others are omitted
                break;
        }
    }
    return out;
}
