/*
 * Converts DTLS handshake messages between fields and bytes. A fragment is decoded only if its
 * header and its body are completely present, so a caller can try again with more data. A complete
 * message is a fragment whose two lengths are equal, which setBody() ensures.
 */
#include "codec/dtls/messages.h"

#include "cms/base/trace.h"

void DTLSVersion::decode(zvtsslData& data) {
    // The base class reads the wire bytes first, then the engine's numbers are derived from them:
    // FD becomes 02.
    SSLVersion::decode(data);
    dtlsMajor.set(~major.get());
    dtlsMinor.set(~minor.get());
}

void DTLSVersion::encode(zvtsslData& data) {
    // The engine's numbers are public and may have been changed since the last synchronisation, so
    // the wire bytes are computed again before they are written.
    syncWireVersion();
    SSLVersion::encode(data);
}

std::ostream& DTLSV10HandshakeFragment::hs_msg_type::display(std::ostream& out, int indent, const ZVTString&) const {
    return displayNamed(*this, out, indent, get(), nameOf(NameTable::dtlsHandshakeTypes, get()));
}

void DTLSV10HandshakeFragment::decode(zvtsslData& data) {
    if (data.getRemaining() < headerSize)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "more data is required");
    const unsigned start = data.getPosition();
    msg_type.decode(data);
    length.decode(data);
    message_seq.decode(data);
    fragment_offset.decode(data);
    fragment_length.decode(data);
    if (fragment_length.get() > data.getRemaining()) {
        // The header has been read by now, so the position goes back to its start. The fields keep
        // the new values.
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    // The body has no length of its own on the wire, and further fragments may follow in the same
    // record, so it must be told where to end.
    body.setExpectedLength(fragment_length.get());
    body.decode(data);
}

void DTLSV10HandshakeFragment::encode(zvtsslData& data) {
    // The length field has 24 bits.
    if (body.expectedLength > 0xFFFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    fragment_length.set(body.expectedLength);
    Message::encode(data);
}

// The sequence number is not set here, because the source message has none; it is left to the
// caller.
DTLSV10Handshake::DTLSV10Handshake(const SSLV3Handshake& message) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "DTLSV10Handshake::DTLSV10Handshake( const SSLV3Handshake & sslHandshake)");
    msg_type.set(message.hs_msg_type.get());
    setBody(message.hs_body.value);
}

void DTLSV10Handshake::setBody(ZVTFastBuffer bytes) {
    // Must come first, since both lengths are taken from the body's new expected length.
    body.setValue(std::move(bytes));
    length.set(body.expectedLength);
    fragment_length.set(body.expectedLength);
}

std::ostream& DTLSV10Handshake::display(std::ostream& out, int indent, const ZVTString& label) const {
    const auto number = [&](const char* name, unsigned value, int digits) {
        out << '\n' << indentString(out, indent) << name << '\n' << getIndentString() << std::nouppercase;
        printHex(out, value, digits);
        out << '\n';
    };
    out << indentString(out, indent) << "msg_type \n";
    msg_type.display(out, indent, label);
    number("length ", length.get(), 8);
    number("message_seq ", message_seq.get(), 4);
    number("fragment_offset ", fragment_offset.get(), 8);
    number("fragment_length ", fragment_length.get(), 8);
    out << '\n' << indentString(out, indent) << "body \n";
    return body.display(out, indent, label);
}

void DTLSV10ClientHello::encodeForCookie(zvtsslData& data) {
    data.clear();
    client_version.encode(data);
    random.encode(data);
    session_id.encode(data);
    cipher_suites.encode(data);
    compression_methods.encode(data);
    // Back to the start, so that the caller can read what was just written.
    data.rewind();
}
