/*
 * Converts the protocol version and the small fixed-form record bodies between streams and
 * objects, and prints them. A body's decode first lets Message::decode fill the members in
 * `fields`, then tests the values and the end of the stream. The object has therefore already
 * changed when such a test throws. The encoders of the bodies run their tests first, so an object
 * they refuse adds nothing to the stream.
 */
#include "codec/tls/records.h"

std::ostream& displayNamed(const zvtsslDissector& field, std::ostream& out, int indent, unsigned value, const ZVTString& name) {
    out << field.indentString(out, indent) << std::nouppercase;
    printHex(out, value, 2);
    return out << '\n' << field.getIndentString() << name << '\n';
}

std::ostream& SSLV3ContentType::display(std::ostream& out, int indent, const ZVTString&) const {
    return displayNamed(*this, out, indent, get(), getTypeString());
}

void SSLVersion::decode(zvtsslData& data) {
    // Tests for both bytes at once: with one byte left it throws before `major` is touched, so no
    // half-read version results.
    if (data.getRemaining() < 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE, "more data is required");
    major.decode(data);
    minor.decode(data);
}

void SSLVersion::encode(zvtsslData& data) {
    major.encode(data);
    minor.encode(data);
}

std::ostream& SSLVersion::display(std::ostream& out, int indent, const ZVTString& label) const {
    major.display(out, indent, label);
    minor.display(out, indent, label);
    return out << indentString(out, indent) << getTypeString() << '\n';
}

void SSLV3ChangeCipherSpec::decode(zvtsslData& data) {
    Message::decode(data);
    if (type.get() != 1)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "type wrong");
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
}

void SSLV3ChangeCipherSpec::encode(zvtsslData& data) {
    if (type.get() != 1)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "type wrong");
    Message::encode(data);
}

void SSLV3Alert::decode(zvtsslData& data) {
    Message::decode(data);
    // Only the level is restricted. An unknown description passes, and is left to the name lookup
    // in display.
    if (level.get() != Alert::warning && level.get() != Alert::fatal)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "level wrong");
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
}

void SSLV3Alert::encode(zvtsslData& data) {
    if (level.get() != Alert::warning && level.get() != Alert::fatal)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "level wrong");
    Message::encode(data);
}

std::ostream& SSLV3Alert::display(std::ostream& out, int indent, const ZVTString& label) const {
    Message::display(out, indent, label);
    return out << indentString(out, indent) << getLevelString() << " : " << getDescriptionString() << '\n';
}

void SSLV3HeartBeat::decode(zvtsslData& data) {
    Message::decode(data);
    if (type.get() != HeartbeatType::request && type.get() != HeartbeatType::response)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "type wrong");
    // Type and payload length take 3 bytes. With a payload of 5, a body of 24 bytes leaves 16 for
    // the padding and passes, while 23 leaves 15 and is refused.
    if (padding.size() < leastPadding)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad padding length");
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
}

void SSLV3HeartBeat::encode(zvtsslData& data) {
    if (padding.size() < leastPadding)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad padding length");
    Message::encode(data);
}
