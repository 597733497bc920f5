#include "codec/dtls/messages.h"
#include "codec/numbers.h"

namespace {
constexpr int needMore = ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE;
}  // namespace

void DTLSVersion::decode(zvtsslData& data) {
    SSLVersion::decode(data);
    dtlsMajor.set(~major.get());
    dtlsMinor.set(~minor.get());
}

void DTLSVersion::encode(zvtsslData& data) {
    syncWireVersion();
    SSLVersion::encode(data);
}

void DTLSSequenceNumber::set(unsigned highPart, unsigned lowPart) {
    high.set(highPart);
    low.set(lowPart);
}

std::ostream& DTLSSequenceNumber::display(std::ostream& out, int indent, const ZVTString&) const {
    const StreamStateGuard guard(out);
    return out << indentString(out, indent) << std::dec << high.get() << ':' << low.get();
}

void DTLSV10Record::decode(zvtsslData& data) {
    if (data.getRemaining() < headerSize)
        throwDissector(needMore, "more data is required");
    const unsigned start = data.getPosition();
    contentType.decode(data);
    version.decode(data);
    epoch.decode(data);
    sequenceNumber.decode(data);
    length.decode(data);
    if (length.get() > data.getRemaining()) {
        data.setPosition(start);
        throwDissector(needMore, "more data is required");
    }
    fragment.setExpectedLength(length.get());
    fragment.decode(data);
    if (contentType.get() == 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "record type zero");
}

void DTLSV10Record::encode(zvtsslData& data) {
    if (fragment.expectedLength > 0xFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    length.set(fragment.expectedLength);
    Message::encode(data);
}

void DTLSV10Record::encodeMacHeader(zvtsslData& data, unsigned macLength) {
    data.clear();
    epoch.encode(data);
    sequenceNumber.encode(data);
    contentType.encode(data);
    version.encode(data);
    writeLength(data, 2, macLength);
}

void DTLSV10Record::encodeMacInput(zvtsslData& data, unsigned lengthOverride) {
    encodeMacHeader(data, lengthOverride != 0 ? lengthOverride : length.get());
    fragment.encode(data);
}

std::ostream& DTLSV10HandshakeFragment::hs_msg_type::display(std::ostream& out, int indent, const ZVTString&) const {
    return displayNamed(*this, out, indent, get(), nameOf(NameTable::dtlsHandshakeTypes, get()));
}

void DTLSV10HandshakeFragment::decode(zvtsslData& data) {
    d_complete = false;
    if (data.getRemaining() < headerSize)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "more data is required");
    const unsigned start = data.getPosition();
    msg_type.decode(data);
    length.decode(data);
    message_seq.decode(data);
    fragment_offset.decode(data);
    fragment_length.decode(data);
    if (fragment_length.get() > data.getRemaining()) {
        data.setPosition(start);
        throwDissector(needMore, "more data is required");
    }
    body.setExpectedLength(fragment_length.get());
    body.decode(data);
    d_complete = true;
}

void DTLSV10HandshakeFragment::encode(zvtsslData& data) {
    if (body.expectedLength > 0xFFFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    fragment_length.set(body.expectedLength);
    d_complete = true;
    Message::encode(data);
}

DTLSV10Handshake::DTLSV10Handshake(const SSLV3Handshake& message) {
    msg_type.set(message.hs_msg_type.get());
    setBody(message.hs_body.value);
}

void DTLSV10Handshake::getSSLV3Handshake(SSLV3Handshake& message) const {
    message.hs_msg_type.set(msg_type.get());
    message.setBody(body.value);
}

void DTLSV10Handshake::setBody(ZVTFastBuffer bytes) {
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

void DTLSV10HandshakeDissector::decode(const DTLSV10Record& record) {
    if (record.contentType.get() != ContentType::handshake)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "record type wrong");
    zvtsslData fragment(record.fragment.value);
    OwnedList::decode(fragment);
}

void DTLSV10HandshakeDissector::encode(DTLSV10Record& record) {
    zvtsslData fragment;
    OwnedList::encode(fragment);
    record.fragment.setValue(fragment.takeBuffer());
}

void DTLSV10ClientHello::encodeForCookie(zvtsslData& data) {
    data.clear();
    client_version.encode(data);
    random.encode(data);
    session_id.encode(data);
    cipher_suites.encode(data);
    compression_methods.encode(data);
    data.rewind();
}
