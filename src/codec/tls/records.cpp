#include "codec/tls/records.h"

#include "cms/crypto/utility.h"

namespace {
constexpr int needMore = ZVTSSLPROTOCOLDISSECTOR_ERROR_NEEDMORE;
constexpr unsigned leastHeartbeatPadding = 16;
}  // namespace

std::ostream& displayNamed(const zvtsslDissector& field, std::ostream& out, int indent, unsigned value, const ZVTString& name) {
    out << field.indentString(out, indent) << std::nouppercase;
    printHex(out, value, 2);
    return out << '\n' << field.getIndentString() << name << '\n';
}

std::ostream& SSLV3ContentType::display(std::ostream& out, int indent, const ZVTString&) const {
    return displayNamed(*this, out, indent, get(), getTypeString());
}

void SSLVersion::decode(zvtsslData& data) {
    if (data.getRemaining() < 2)
        throwDissector(needMore, "more data is required");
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

void SSLV3SequenceNumber::set(unsigned highPart, unsigned lowPart) {
    high.set(highPart);
    low.set(lowPart);
}

void SSLV3SequenceNumber::decode(zvtsslData& data) {
    if (data.getRemaining() < 8)
        throwDissector(needMore, "more data is required");
    Message::decode(data);
}

std::ostream& SSLV3SequenceNumber::display(std::ostream& out, int indent, const ZVTString&) const {
    const StreamStateGuard guard(out);
    return out << indentString(out, indent) << std::dec << high.get() << ':' << low.get();
}

void SSLV3RecordHeader::decode(zvtsslData& data) {
    missingBytes = 0;
    if (data.getRemaining() < headerSize) {
        missingBytes = headerSize - data.getRemaining();
        throwDissector(needMore, "more data is required");
    }
    const unsigned start = data.getPosition();
    Message::decode(data);
    if (version.major.get() != 3 || !contentType.isValid()) {
        data.setPosition(start);
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "TLS_VERSION_MAJOR_V1 != version.major.get()");
    }
}

void SSLV3RecordHeader::encodeMacHeader(zvtsslData& data) {
    data.clear();
    sequenceNumber.encode(data);
    Message::encode(data);
}

void SSLV3Record::decode(zvtsslData& data) {
    const unsigned start = data.getPosition();
    SSLV3RecordHeader::decode(data);
    if (length.get() > data.getRemaining()) {
        missingBytes = length.get() - data.getRemaining();
        data.setPosition(start);
        throwDissector(needMore, "more data is required");
    }
    fragment.setExpectedLength(length.get());
    fragment.decode(data);
}

void SSLV3Record::encode(zvtsslData& data) {
    if (fragment.expectedLength > 0xFFFF)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    length.set(fragment.expectedLength);
    Message::encode(data);
    fragment.encode(data);
}

void SSLV3Record::encodeMacInput(zvtsslData& data) {
    encodeMacHeader(data);
    fragment.encode(data);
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
    if (level.get() != 1 && level.get() != 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "level wrong");
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
}

void SSLV3Alert::encode(zvtsslData& data) {
    if (level.get() != 1 && level.get() != 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "level wrong");
    Message::encode(data);
}

std::ostream& SSLV3Alert::display(std::ostream& out, int indent, const ZVTString& label) const {
    Message::display(out, indent, label);
    return out << indentString(out, indent) << getLevelString() << " : " << getDescriptionString() << '\n';
}

void SSLV3HeartBeat::decode(zvtsslData& data) {
    Message::decode(data);
    if (type.get() != 1 && type.get() != 2)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "type wrong");
    if (padding.expectedLength < leastHeartbeatPadding)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad padding length");
    if (data.getRemaining() != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "incorrect length");
}

void SSLV3HeartBeat::encode(zvtsslData& data) {
    if (padding.expectedLength < leastHeartbeatPadding)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_VALUE, "bad padding length");
    Message::encode(data);
}

Random16Bytes::Random16Bytes() {
    setValue(ZVTKRYUtility::generateRandomData(16));
}
