#pragma once

#include <concepts>
#include <memory>
#include <span>
#include <stdexcept>
#include <string_view>
#include <tuple>
#include <typeinfo>
#include <utility>
#include <vector>

#include "codec/exceptions.h"
#include "codec/stream/data.h"

// The framework of all message codecs: integer fields, byte strings, and messages that list their fields once.
//
// A message is a class with public members, and one list of them in wire order:
//
//     class Example : public Message<Example> {
//     public:
//         ZVT_KINDS("Example", "zvtsslDissector_Composite")
//         zvtsslDissector_16Bits type;
//         zvtsslDissector_Length2ByteVector body;
//         static constexpr auto fields = list(&Example::type, &Example::body);
//     };
//
// Decoding, encoding, size, text form and visiting are derived from that list. Codecs are ordinary values. Decode into a new object: fields that a
// message omits keep their old values.

class zvtsslDissectorSnoop;

// The names that isKindOf accepts, starting with the class's own. This is constant data, because it differs from the C++ inheritance in places.
#define ZVT_KINDS(...)                                             \
    std::span<const std::string_view> kinds() const override {     \
        static constexpr std::string_view names[] = {__VA_ARGS__}; \
        return names;                                              \
    }

class zvtsslDissector {
public:
    virtual ~zvtsslDissector() = default;

    virtual void decode(zvtsslData& data) = 0;  // throws zvtsslDissectorException
    virtual void encode(zvtsslData& data) = 0;  // throws it too; may update lengths and raw bytes of the object
    virtual unsigned size() const = 0;          // of the content, without its length prefix

    virtual std::span<const std::string_view> kinds() const { return {}; }
    bool isKindOf(std::string_view name) const;
    ZVTString getClassName() const;

    // Text for traces. A negative indent prints none; the label is printed as a frame around dumps, " " means no frame.
    virtual std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const;
    virtual void accept(zvtsslDissectorSnoop& visitor) const;

    // The object stores the indentation, because its later lines may use it again.
    ZVTString indentString(std::ostream& out, int count) const;
    ZVTString getIndentString() const { return ZVTString(indentation, ' '); }
    std::ostream& printIndent(std::ostream& out) const { return out << getIndentString(); }
    ZVTString indentLines(std::istream& in) const;

    void assign(zvtsslDissector& source);  // encodes the source and decodes this object from it, for conversions between different types

protected:
    mutable unsigned indentation = 0;
};

// Visits all fields below the object that accepts it, and every composite among them before its children.
class zvtsslDissectorSnoop {
public:
    virtual ~zvtsslDissectorSnoop() = default;
    virtual void visit(const zvtsslDissector&) {}
};

ZVTString toHex(std::string_view bytes);  // upper-case digits, no separators

// Restores fill, width and number base at the end. Does not restore the upper-case flag: a dump sets it for the following lines.
class StreamStateGuard {
public:
    explicit StreamStateGuard(std::ostream& out) : d_out(out), d_fill(out.fill()), d_width(out.width()), d_base(out.flags() & std::ios::basefield) {}
    ~StreamStateGuard() {
        d_out.fill(d_fill);
        d_out.width(d_width);
        d_out.setf(d_base, std::ios::basefield);
    }
    StreamStateGuard(const StreamStateGuard&) = delete;
    StreamStateGuard& operator=(const StreamStateGuard&) = delete;

private:
    std::ostream& d_out;
    char d_fill;
    std::streamsize d_width;
    std::ios::fmtflags d_base;
};

// Prints hexadecimal digits, padded with "0", in the case that is set in the stream.
void printHex(std::ostream& out, unsigned value, int digits);

// ---- Numbers on the wire, big-endian ----

// Initial size for short-lived encodings; most fit.
constexpr unsigned usualEncodingLength = 512;

// Writes all length prefixes. If a length does not fit its prefix, throws ERROR_SIZE, and writes nothing.
void writeLength(zvtsslData& data, unsigned prefixBytes, std::size_t length);

inline unsigned peekNumber(const zvtsslData& data, unsigned bytes) {  // throws ERROR_SHORT if too few remain
    if (data.getRemaining() < bytes)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "more data is required");
    const unsigned char* in = data.getBoundsCheckedPointer(bytes);
    unsigned value = 0;
    for (unsigned i = 0; i < bytes; ++i)
        value = value << 8 | in[i];
    return value;
}

inline void writeNumber(zvtsslData& data, unsigned bytes, unsigned value) {  // the low bytes of the value
    unsigned char out[4];
    for (unsigned i = 0; i < bytes; ++i)
        out[i] = static_cast<unsigned char>(value >> 8 * (bytes - 1 - i));
    data.write(out, bytes);
}

// An unsigned number of 1 to 4 bytes.
template <unsigned Bytes>
class UIntField : public zvtsslDissector {
public:
    UIntField() = default;
    explicit UIntField(std::uint32_t value) { set(value); }

    static constexpr std::string_view className = Bytes == 1   ? "zvtsslDissector_8Bits"
                                                  : Bytes == 2 ? "zvtsslDissector_16Bits"
                                                  : Bytes == 3 ? "zvtsslDissector_24Bits"
                                                               : "zvtsslDissector_32Bits";
    ZVT_KINDS(className)

    std::uint32_t get() const { return d_value; }
    void set(std::uint32_t value) { d_value = value & mask; }

    void decode(zvtsslData& data) override {
        d_value = peekNumber(data, Bytes);
        data.advance(Bytes);
    }
    void encode(zvtsslData& data) override { writeNumber(data, Bytes, d_value); }
    unsigned size() const override { return Bytes; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString&) const override {
        out << indentString(out, indent);
        printHex(out, d_value, Bytes == 3 ? 8 : 2 * Bytes);
        return out << '\n';
    }

private:
    static constexpr std::uint32_t mask = Bytes == 4 ? 0xFFFFFFFF : (1U << 8 * (Bytes % 4)) - 1;
    std::uint32_t d_value = 0;
};

using zvtsslDissector_8Bits = UIntField<1>;
using zvtsslDissector_16Bits = UIntField<2>;
using zvtsslDissector_24Bits = UIntField<3>;
using zvtsslDissector_32Bits = UIntField<4>;

// Three 32-bit words, the most significant first.
class zvtsslDissector_96Bits : public zvtsslDissector {
public:
    ZVT_KINDS("zvtsslDissector_96Bits")

    void set(std::uint32_t high, std::uint32_t middle, std::uint32_t low);
    void get(std::uint32_t& high, std::uint32_t& middle, std::uint32_t& low) const;
    void getBytes(ZVTFastBuffer& bytes) const;  // the 12 encoded bytes

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    unsigned size() const override { return 12; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;

private:
    std::uint32_t d_words[3] = {};
};

// ---- Byte strings ----

// Bytes without a length prefix: as many as `expectedLength` says or, with `takeRest`, all that remain.
class zvtsslDissector_Opaque : public zvtsslDissector {
public:
    zvtsslDissector_Opaque() = default;
    explicit zvtsslDissector_Opaque(unsigned exactLength) : expectedLength(exactLength), takeRest(false) {}
    ZVT_KINDS("zvtsslDissector_Opaque")

    std::uint32_t expectedLength = 0;
    bool takeRest = true;
    ZVTFastBuffer value;

    void setExpectedLength(unsigned count);  // also clears takeRest
    void setValue(ZVTFastBuffer bytes);      // also sets expectedLength, but does not change takeRest
    void setValue(ZVTASNCBuffer bytes) { setValue(ZVTFastBuffer(bytes)); }
    const ZVTFastBuffer& getValue() const { return value; }

    void decode(zvtsslData& data) override;
    void encode(zvtsslData& data) override;
    unsigned size() const override { return expectedLength; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

std::ostream& displayBytes(const zvtsslDissector& field, std::ostream& out, int indent, const ZVTString& label, unsigned length, ZVTASNCBuffer bytes);

// Bytes after a length prefix of 1 to 3 bytes. Setters keep `length` and `value` consistent; encode refuses a value that was changed without them.
template <unsigned PrefixBytes>
class LengthVector : public zvtsslDissector {
public:
    static constexpr std::string_view className = PrefixBytes == 1   ? "zvtsslDissector_Length1ByteVector"
                                                  : PrefixBytes == 2 ? "zvtsslDissector_Length2ByteVector"
                                                                     : "zvtsslDissector_Length3ByteVector";
    ZVT_KINDS(className)

    std::uint32_t length = 0;
    ZVTFastBuffer value;

    unsigned setValue(ZVTFastBuffer bytes) {
        value = std::move(bytes);
        return length = value.getLength();
    }
    unsigned setValue(ZVTASNCBuffer bytes) { return setValue(ZVTFastBuffer(bytes)); }
    const ZVTFastBuffer& getValue() const { return value; }

    void decode(zvtsslData& data) override {
        length = peekNumber(data, PrefixBytes);
        if (data.getRemaining() - PrefixBytes < length)  // the position stays before the prefix
            throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "more data is required");
        data.advance(PrefixBytes);
        data.readInto(value, length);
    }
    void encode(zvtsslData& data) override {
        if (length != value.getLength())
            throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "vector length does not match its value");
        data.expect(PrefixBytes + length);
        writeLength(data, PrefixBytes, length);
        data.write(value);
    }
    unsigned size() const override { return length; }
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override {
        return displayBytes(*this, out, indent, label, length, value);
    }
};

using zvtsslDissector_Length1ByteVector = LengthVector<1>;
using zvtsslDissector_Length2ByteVector = LengthVector<2>;
using zvtsslDissector_Length3ByteVector = LengthVector<3>;

// ---- Composites ----

class zvtsslDissector_Composite : public zvtsslDissector {
public:
    ZVT_KINDS("zvtsslDissector_Composite")

    virtual unsigned count() const = 0;
    bool empty() const { return count() == 0; }
    virtual const zvtsslDissector& at(unsigned index) const = 0;  // throws std::out_of_range
    zvtsslDissector& at(unsigned index) { return const_cast<zvtsslDissector&>(std::as_const(*this).at(index)); }

    unsigned size() const override;  // the sum of the children's
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
    void accept(zvtsslDissectorSnoop& visitor) const override;

protected:
    template <class... Members>
    static constexpr std::tuple<Members...> list(Members... members) {
        return {members...};
    }
    [[noreturn]] static void throwOutOfRange() { throw std::out_of_range("vector::_M_range_check"); }
};

// A composite whose children are the members listed in T::fields.
template <class T, class Base = zvtsslDissector_Composite>
class Message : public Base {
public:
    void decode(zvtsslData& data) override {
        eachField(static_cast<T&>(*this), [&data]<class Field>(Field& field) { field.Field::decode(data); });
    }
    void encode(zvtsslData& data) override {
        eachField(static_cast<T&>(*this), [&data]<class Field>(Field& field) { field.Field::encode(data); });
    }
    unsigned count() const override { return std::tuple_size_v<std::remove_cvref_t<decltype(T::fields)>>; }
    using Base::at;
    const zvtsslDissector& at(unsigned index) const override {
        const zvtsslDissector* found = nullptr;
        unsigned i = 0;
        eachField(static_cast<const T&>(*this), [&](const zvtsslDissector& field) {
            if (i++ == index)
                found = &field;
        });
        if (found == nullptr)
            Base::throwOutOfRange();
        return *found;
    }

private:
    template <class Self, class F>
    static void eachField(Self& self, F f) {
        std::apply([&](auto... members) { (f(self.*members), ...); }, T::fields);
    }
};

// A list that owns its elements and decodes them until the end of the input. It has no length prefix.
//
// T may be the base class of a family. A copy of the list then contains objects of T itself, with the same bytes.
template <class T>
class OwnedList : public zvtsslDissector_Composite {
public:
    OwnedList() = default;
    OwnedList(OwnedList&&) noexcept = default;
    OwnedList& operator=(OwnedList&&) noexcept = default;
    OwnedList(const OwnedList& other) : zvtsslDissector_Composite(other) {
        d_children.reserve(other.d_children.size());
        for (const auto& child : other.d_children)
            d_children.push_back(copyOf(*child));
    }
    OwnedList& operator=(const OwnedList& other) {
        OwnedList copy(other);
        d_children.swap(copy.d_children);
        return *this;
    }

    T& addChild(std::unique_ptr<T> child) {
        d_children.push_back(std::move(child));
        return *d_children.back();
    }
    template <class U>
    requires std::derived_from<U, T> U& addChild(U child) {
        auto owned = std::make_unique<U>(std::move(child));
        U& added = *owned;
        d_children.push_back(std::move(owned));
        return added;
    }
    unsigned count() const override { return static_cast<unsigned>(d_children.size()); }
    const T& at(unsigned index) const override {
        if (index >= d_children.size())
            throwOutOfRange();
        return *d_children[index];
    }
    T& at(unsigned index) { return const_cast<T&>(std::as_const(*this).at(index)); }
    void erase(unsigned index) {
        if (index >= d_children.size())
            throwOutOfRange();
        d_children.erase(d_children.begin() + index);
    }
    void clear() { d_children.clear(); }

    // If an element fails, the exception is passed on, and the list keeps the elements before it.
    void decode(zvtsslData& data) override {
        clear();
        while (data.getRemaining() != 0) {
            auto child = std::make_unique<T>();
            child->decode(data);
            d_children.push_back(std::move(child));
        }
    }
    // Appends at the END of the stream, and does not change the position: pass a new stream.
    void encode(zvtsslData& data) override {
        zvtsslData encoded;
        encoded.expect(usualEncodingLength);
        for (const auto& child : d_children)
            child->encode(encoded);
        data.append(encoded);
    }

private:
    std::vector<std::unique_ptr<T>> d_children;

    static std::unique_ptr<T> copyOf(T& child) {
        if (typeid(child) == typeid(T))
            return std::make_unique<T>(child);
        auto copy = std::make_unique<T>();
        copy->assign(child);
        return copy;
    }
};

// ---- Lists of small elements by value ----

// Replaces the elements by those decoded from the bytes. If one fails, those before it are kept.
template <class Element>
void decodeElements(ZVTFastBuffer& bytes, std::vector<Element>& elements) {
    elements.clear();
    zvtsslInnerData in(bytes);
    if constexpr (std::derived_from<Element, zvtsslDissector_16Bits>)
        elements.reserve(in.getLength() / 2);
    while (in.getRemaining() != 0) {
        Element element;
        element.Element::decode(in);
        elements.push_back(std::move(element));
    }
}

template <class Element>
ZVTFastBuffer encodeElements(std::vector<Element>& elements) {
    zvtsslData out;
    for (Element& element : elements)
        element.Element::encode(out);
    return out.takeBuffer();
}

// Reads and writes a list of elements after a length prefix of 1 to 3 bytes.
template <unsigned PrefixBytes, class Element>
void decodeList(zvtsslData& data, std::vector<Element>& elements) {
    LengthVector<PrefixBytes> bytes;
    bytes.decode(data);
    decodeElements(bytes.value, elements);
}

template <unsigned PrefixBytes, class Element>
void encodeList(zvtsslData& data, std::vector<Element>& elements) {
    LengthVector<PrefixBytes> bytes;
    bytes.setValue(encodeElements(elements));
    bytes.encode(data);
}
