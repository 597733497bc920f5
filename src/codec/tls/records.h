#pragma once

#include "codec/display/names.h"
#include "codec/stream/fields.h"

// Records of SSLv3 to TLS 1.2, and the small bodies that are no handshake messages. DTLS records: dtls.h. TLS 1.3 records: tls13.h.

class SSLV3ContentType : public zvtsslDissector_8Bits {
public:
    ZVT_KINDS("SSLV3ContentType", "zvtsslDissector_8Bits")
    using zvtsslDissector_8Bits::zvtsslDissector_8Bits;

    bool isValid() const { return get() >= 20 && get() <= 24; }
    ZVTString getTypeString() const { return nameOf(NameTable::contentTypes, get()); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// A number of two digits on one line and its name on the next, as all named 8-bit fields print.
std::ostream& displayNamed(const zvtsslDissector& field, std::ostream& out, int indent, unsigned value, const ZVTString& name);

class SSLVersion : public zvtsslDissector {
public:
    ZVT_KINDS("SSLVersion")
    SSLVersion() = default;
    SSLVersion(unsigned majorByte, unsigned minorByte) { set(majorByte, minorByte); }

    zvtsslDissector_8Bits major;
    zvtsslDissector_8Bits minor;

    void set(unsigned majorByte, unsigned minorByte) {
        major.set(majorByte);
        minor.set(minorByte);
    }
    unsigned getValue() const { return major.get() << 8 | minor.get(); }  // as on the wire: for DTLS the newer one is smaller
    bool operator<(const SSLVersion& other) const { return getValue() < other.getValue(); }
    virtual ZVTString getTypeString() const { return nameOf(NameTable::versions, getValue()); }

    void decode(zvtsslData& data) override;  // 300000 when it is short
    void encode(zvtsslData& data) override;
    unsigned size() const override { return 2; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// For a version that was decrypted: no comparison branches on the values.
class SensitiveSSLVersion : public SSLVersion {
public:
    using SSLVersion::SSLVersion;

    bool isLessThan(const SSLVersion& other) const { return sign(getValue() - other.getValue()) != 0; }
    bool isGreaterThan(const SSLVersion& other) const { return sign(other.getValue() - getValue()) != 0; }
    bool isGreaterOrEqual(const SSLVersion& other) const { return (sign(getValue() - other.getValue()) ^ 1) != 0; }
    bool isLessOrEqual(const SSLVersion& other) const { return (sign(other.getValue() - getValue()) ^ 1) != 0; }
    bool isEqual(const SSLVersion& other) const { return sign((getValue() ^ other.getValue()) - 1) != 0; }
    bool isNotEqual(const SSLVersion& other) const { return (sign((getValue() ^ other.getValue()) - 1) ^ 1) != 0; }

private:
    static unsigned sign(unsigned difference) {
        const volatile unsigned kept = difference;  // hides the comparison behind it from the compiler
        return kept >> 31;
    }
};

// The 64-bit number of a record. It enters the MAC and is never sent.
class SSLV3SequenceNumber : public Message<SSLV3SequenceNumber> {
public:
    ZVT_KINDS("SSLV3SequenceNumber")
    zvtsslDissector_32Bits high;
    zvtsslDissector_32Bits low;
    static constexpr auto fields = list(&SSLV3SequenceNumber::high, &SSLV3SequenceNumber::low);

    void set(unsigned highPart, unsigned lowPart);
    void reset() { set(0, 0); }
    bool isZero() const { return (high.get() | low.get()) == 0; }
    void decode(zvtsslData& data) override;  // 300000 when it is short
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class SSLV3RecordHeader : public Message<SSLV3RecordHeader> {
public:
    ZVT_KINDS("SSLV3RecordHeader", "zvtsslDissector_Composite")
    static constexpr unsigned headerSize = 5;

    std::uint32_t missingBytes = headerSize;  // after 300000: how many more are needed to go on
    SSLV3SequenceNumber sequenceNumber;
    SSLV3ContentType contentType;
    SSLVersion version;
    zvtsslDissector_16Bits length;
    static constexpr auto fields = list(&SSLV3RecordHeader::contentType, &SSLV3RecordHeader::version, &SSLV3RecordHeader::length);

    // 300000 when it is short, 300002 when it is no record of these versions, as an SSLv2-format hello. Both leave the position in front.
    void decode(zvtsslData& data) override;
    ZVTString getTypeString() const { return contentType.getTypeString(); }
    void encodeMacHeader(zvtsslData& data);  // replaces the content of the stream, like the next one
    virtual void encodeMacInput(zvtsslData& data) { encodeMacHeader(data); }
};

class SSLV3Record : public SSLV3RecordHeader {
public:
    ZVT_KINDS("SSLV3Record", "zvtsslDissector_Composite")

    zvtsslDissector_Opaque fragment;

    void decode(zvtsslData& data) override;  // 300000 as above; decode the same object again once more bytes are there
    void encode(zvtsslData& data) override;
    void encodeMacInput(zvtsslData& data) override;  // header and fragment
};

// An encoded record as header and rest. Set the header to its exact length first.
class SSLshpData : public Message<SSLshpData> {
public:
    ZVT_KINDS("SSLshpData")
    zvtsslDissector_Opaque header;
    zvtsslDissector_Opaque body;
    static constexpr auto fields = list(&SSLshpData::header, &SSLshpData::body);
};

// ---- Bodies. Each is decoded from a stream that holds one fragment and nothing else. ----

class SSLV3ChangeCipherSpec : public Message<SSLV3ChangeCipherSpec> {
public:
    ZVT_KINDS("SSLV3ChangeCipherSpec", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits type{1};
    static constexpr auto fields = list(&SSLV3ChangeCipherSpec::type);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
};

class SSLV3Alert : public Message<SSLV3Alert> {
public:
    ZVT_KINDS("SSLV3Alert", "zvtsslDissector_Composite")
    using AlertLevel = zvtsslDissector_8Bits;  // 1 warning, 2 fatal
    class AlertDescription : public zvtsslDissector_8Bits {
    public:
        using zvtsslDissector_8Bits::zvtsslDissector_8Bits;
        static ZVTString getTypeString(unsigned code) { return nameOf(NameTable::alertDescriptions, code); }
    };

    SSLV3Alert() = default;
    SSLV3Alert(unsigned levelCode, unsigned descriptionCode) : level(levelCode), description(descriptionCode) {}

    AlertLevel level;
    AlertDescription description;
    static constexpr auto fields = list(&SSLV3Alert::level, &SSLV3Alert::description);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    ZVTString getLevelString() const { return nameOf(NameTable::alertLevels, level.get()); }
    ZVTString getDescriptionString() const { return AlertDescription::getTypeString(description.get()); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

class SSLV3HeartBeat : public Message<SSLV3HeartBeat> {
public:
    ZVT_KINDS("SSLV3HeartBeat", "zvtsslDissector_Composite")
    zvtsslDissector_8Bits type;  // 1 request, 2 response
    zvtsslDissector_Length2ByteVector payload;
    zvtsslDissector_Opaque padding;  // at least 16 bytes
    static constexpr auto fields = list(&SSLV3HeartBeat::type, &SSLV3HeartBeat::payload, &SSLV3HeartBeat::padding);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    ZVTString getTypeString() const { return nameOf(NameTable::heartbeatTypes, type.get()); }
};

class Random16Bytes : public zvtsslDissector_Opaque {  // fresh random bytes, for the padding of a heartbeat
public:
    Random16Bytes();
};

class SSLV3ApplicationData : public zvtsslDissector_Opaque {
public:
    ZVT_KINDS("SSLV3ApplicationData", "zvtsslDissector_Opaque")
};
