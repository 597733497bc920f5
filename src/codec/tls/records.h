#pragma once

#include "codec/display/names.h"
#include "codec/numbers.h"
#include "codec/stream/fields.h"

// The protocol version, and the small bodies of records that contain no handshake messages.

class SSLV3ContentType : public zvtsslDissector_8Bits {
public:
    ZVT_KINDS("SSLV3ContentType", "zvtsslDissector_8Bits")
    using zvtsslDissector_8Bits::zvtsslDissector_8Bits;

    bool isValid() const { return get() >= ContentType::changeCipherSpec && get() <= ContentType::heartbeat; }
    ZVTString getTypeString() const { return nameOf(NameTable::contentTypes, get()); }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Prints a number of two digits on one line and its name on the next, like all named 8-bit fields.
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
    unsigned getValue() const { return major.get() << 8 | minor.get(); }  // as on the wire: for DTLS, the newer version is smaller
    bool operator<(const SSLVersion& other) const { return getValue() < other.getValue(); }
    virtual ZVTString getTypeString() const { return nameOf(NameTable::versions, getValue()); }

    void decode(zvtsslData& data) override;  // throws ERROR_NEEDMORE if it is incomplete
    void encode(zvtsslData& data) override;
    unsigned size() const override { return 2; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// ---- Bodies. Each one is decoded from a stream that contains only one fragment. ----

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

// Whatever follows the payload is padding, unless `padding` has an exact length.
class SSLV3HeartBeat : public Message<SSLV3HeartBeat> {
public:
    ZVT_KINDS("SSLV3HeartBeat", "zvtsslDissector_Composite")
    static constexpr unsigned leastPadding = 16;

    zvtsslDissector_8Bits type;
    zvtsslDissector_Length2ByteVector payload;
    zvtsslDissector_Opaque padding;
    static constexpr auto fields = list(&SSLV3HeartBeat::type, &SSLV3HeartBeat::payload, &SSLV3HeartBeat::padding);

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    ZVTString getTypeString() const { return nameOf(NameTable::heartbeatTypes, type.get()); }
};
