/*
 * Frames a handshake message as a type byte, a 24-bit length and a body: the body is taken from
 * the stream only once all of it is there, and the length is derived from it when writing.
 */
#include "codec/tls/handshake.h"

std::ostream& SSLV3Handshake::hs_msg_type::display(std::ostream& out, int indent, const ZVTString&) const {
    return displayNamed(*this, out, indent, get(), nameOf(NameTable::handshakeTypes, get()));
}

std::ostream& SSLV3Handshake::hs_body::display(std::ostream& out, int indent, const ZVTString& label) const {
    out << indentString(out, indent);  // the length line is indented twice
    return zvtsslDissector_Opaque::display(out, indent, label);
}

void SSLV3Handshake::setBody(ZVTFastBuffer body) {
    hs_body.setValue(std::move(body));
    length.set(hs_body.expectedLength);
}

void SSLV3Handshake::decode(zvtsslData& data) {
    if (data.getRemaining() < headerSize)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    const unsigned start = data.getPosition();
    hs_msg_type.decode(data);
    length.decode(data);
    if (length.get() > data.getRemaining()) {
        // The header is consumed by now; without this step back, a retry would read body bytes as
        // a type and length.
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    hs_body.setExpectedLength(length.get());
    hs_body.decode(data);
}

void SSLV3Handshake::encode(zvtsslData& data) {
    // Three length bytes hold at most 16,777,215.
    if (hs_body.expectedLength > 0xFFFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    length.set(hs_body.expectedLength);
    // The total counts the header too: a body of 100 bytes gives 104.
    data.expect(headerSize + length.get());
    Message::encode(data);
}
