#pragma once

#include <concepts>
#include <cstdint>
#include <string_view>

#include "cms/asn1/object.h"
#include "cms/asn1/time.h"
#include "cms/base/text.h"

class ZVTASNBoolean : public ZVTASNPrimitive {
public:
    ZVTASNBoolean() = default;
    ZVTASNBoolean(std::same_as<bool> auto value) { *this = value; }
    ZVTASNBoolean& operator=(std::same_as<bool> auto value) {
        setBool(value);
        return *this;
    }
    operator bool() const { return !d_value.empty() && d_value[0] != 0; }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    unsigned char identifier() const override { return 0x01; }

private:
    void setBool(bool value);
};

class ZVTASNInteger : public ZVTASNPrimitive {
public:
    ZVTASNInteger() = default;
    template <std::integral V>
    ZVTASNInteger(V value) {
        *this = value;
    }
    template <std::integral V>
    ZVTASNInteger& operator=(V value) {
        setNumber(static_cast<std::uint64_t>(value), value < V{});
        return *this;
    }
    // Creates a number from its big-endian octets, with a leading 00 if needed: `modulus = ZVTASNInteger::fromUnsigned(n);`
    [[nodiscard]] static ZVTASNInteger fromUnsigned(ZVTASNCBuffer bytes);

    std::int64_t getNumber() const;  // throws integerTooLarge if it does not fit into 64 bits, noValue without a value
    ZVTBuffer getUnsigned() const;   // big-endian octets without the sign byte

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    unsigned char identifier() const override { return 0x02; }

private:
    void setNumber(std::uint64_t bits, bool negative);
};

class ZVTASNEnumerated : public ZVTASNInteger {
public:
    using ZVTASNInteger::ZVTASNInteger;
    using ZVTASNInteger::operator=;
    unsigned char identifier() const override { return 0x0A; }
};

class ZVTASNOctetString : public ZVTASNPrimitive {
public:
    ZVTASNOctetString() = default;
    explicit ZVTASNOctetString(ZVTASNCBuffer bytes) { set(bytes); }
    ZVTASNOctetString& operator=(ZVTASNCBuffer bytes) {
        set(bytes);
        return *this;
    }
    ZVTASNOctetString& operator=(const ZVTBuffer& bytes) {
        set(bytes);
        return *this;
    }
    operator ZVTASNCBuffer() const { return d_value; }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    unsigned char identifier() const override { return 0x04; }
    Form form() const override { return Form::either; }
};

class ZVTASNCharString : public ZVTASNOctetString {
public:
    ZVTASNCharString() = default;
    explicit ZVTASNCharString(std::string_view text) { *this = text; }
    using ZVTASNOctetString::operator=;
    ZVTASNCharString& operator=(std::string_view text) {
        set(ZVTASNCBuffer(text));
        return *this;
    }
};

class ZVTASNIA5String : public ZVTASNCharString {
public:
    using ZVTASNCharString::ZVTASNCharString;
    using ZVTASNCharString::operator=;
    unsigned char identifier() const override { return 0x16; }
};

// Any of the string types that are used in names. Assigned text becomes a UTF8String, unless a type is given.
class ZVTASNDirectoryString : public ZVTASNCharString {
public:
    using ZVTASNCharString::ZVTASNCharString;
    using ZVTASNCharString::operator=;
    int getType() const { return d_type; }  // the universal tag
    void setType(int type) { d_type = static_cast<unsigned char>(type); }
    bool getText(ZVTString& text) const;  // as UTF-8; false if the octets are invalid for their type

    int read(ZVTASNCBuffer& cursor) override;
    unsigned char identifier() const override { return d_type; }
    bool accepts(unsigned char first) const override;

private:
    unsigned char d_type = 12;
};

class ZVTASNUTCTime : public ZVTASNOctetString {
public:
    using ZVTASNOctetString::ZVTASNOctetString;
    using ZVTASNOctetString::operator=;
    ZVTVariantTime getTime() const;  // throws badDER if the text is no date
    unsigned char identifier() const override { return 0x17; }
};

class ZVTASNGeneralizedTime : public ZVTASNOctetString {
public:
    using ZVTASNOctetString::ZVTASNOctetString;
    using ZVTASNOctetString::operator=;
    ZVTVariantTime getTime() const;  // throws badDER if the text is no date
    unsigned char identifier() const override { return 0x18; }
};

class ZVTASNBitString : public ZVTASNPrimitive {
public:
    ZVTASNBitString() = default;
    explicit ZVTASNBitString(ZVTASNCBuffer octets) { *this = octets; }
    ZVTASNBitString& operator=(ZVTASNCBuffer octets) {
        set(octets);
        d_unused = 0;
        return *this;
    }
    ZVTASNBitString& operator=(const ZVTBuffer& octets) {
        set(octets);
        d_unused = 0;
        return *this;
    }
    operator ZVTASNCBuffer() const { return d_value; }  // the octets that hold the bits
    unsigned getBits() const { return d_value.getLength() * 8 - d_unused; }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    unsigned char identifier() const override { return 0x03; }
    Form form() const override { return Form::either; }

protected:
    unsigned char d_unused = 0;  // unused bits at the end
};

class ZVTASNObjectID : public ZVTASNPrimitive {
public:
    ZVTASNObjectID() = default;
    ZVTASNObjectID(std::string_view dotted) { *this = dotted; }  // throws badDottedText
    ZVTASNObjectID& operator=(std::string_view dotted);          // throws badDottedText
    ZVTString display() const;                                   // dotted; "" without a value
    ZVTString display_name() const;                              // "sha256WithRSAEncryption", else dotted

    friend bool operator==(const ZVTASNObjectID& a, const ZVTASNObjectID& b) { return ZVTASNCBuffer(a.d_value) == ZVTASNCBuffer(b.d_value); }
    friend bool operator==(const ZVTASNObjectID& a, std::string_view dotted) { return a.is(dotted); }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    unsigned char identifier() const override { return 0x06; }

private:
    bool is(std::string_view dotted) const;
};

class ZVTASNNull : public ZVTASNPrimitive {
public:
    void set() { d_present = true; }
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    unsigned char identifier() const override { return 0x05; }
};

// One element of any type, stored unchanged. Assigning an empty buffer removes it.
class ZVTASNAny : public ZVTASNPrimitive {
public:
    ZVTASNAny() = default;
    explicit ZVTASNAny(ZVTASNCBuffer der) { *this = der; }
    ZVTASNAny& operator=(ZVTASNCBuffer der);
    ZVTASNAny& operator=(const ZVTBuffer& der);
    operator ZVTASNCBuffer() const { return d_value; }

    int read(ZVTASNCBuffer& cursor) override;
    int write(ZVTBuffer& out) const override;  // returns badDER if the value is not exactly one element
    bool is_polymorphic() const override { return true; }
    unsigned char identifier() const override { return d_value.empty() ? 0 : d_value[0] & 0xDF; }
    Form form() const override { return Form::either; }
    bool accepts(unsigned char) const override { return true; }
};
