#include "codec/tls/handshake.h"
#include "codec/numbers.h"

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
    d_complete = true;
}

void SSLV3Handshake::decode(zvtsslData& data) {
    d_complete = false;
    if (data.getRemaining() < headerSize) {
        missingBytes = headerSize - data.getRemaining();
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    const unsigned start = data.getPosition();
    hs_msg_type.decode(data);
    length.decode(data);
    if (length.get() > data.getRemaining()) {
        missingBytes = length.get() - data.getRemaining();
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    }
    missingBytes = 0;
    hs_body.setExpectedLength(length.get());
    hs_body.decode(data);
    d_complete = true;
}

void SSLV3Handshake::encode(zvtsslData& data) {
    if (hs_body.expectedLength > 0xFFFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    length.set(hs_body.expectedLength);
    d_complete = true;
    data.expect(headerSize + length.get());
    Message::encode(data);
}

void SSLV3HandshakeDissector::decode(const SSLV3Record& record) {
    if (record.contentType.get() != ContentType::handshake)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "record type wrong");
    zvtsslData fragment(record.fragment.value);
    OwnedList::decode(fragment);
}

void SSLV3HandshakeDissector::encode(SSLV3Record& record) {
    zvtsslData fragment;
    OwnedList::encode(fragment);
    if (fragment.getLength() > 0xFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    record.contentType.set(ContentType::handshake);
    record.length.set(fragment.getLength());
    record.fragment.setValue(fragment.takeBuffer());
}
