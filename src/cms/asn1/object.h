#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <memory>
#include <type_traits>
#include <vector>

#include "cms/base/buffer.h"
#include "cms/base/exception.h"

// The model of all ASN.1 data. Objects are ordinary values: they have no parent and store no encoding, so a change appears in the next write of
// everything around them.
//
// Functions that return int return 0 or a code of ZVTError. After a failure, the cursor and `out` are unchanged, but the object may contain parts
// that have been read.
class ZVTASNObject {
public:
    virtual ~ZVTASNObject() = default;

    virtual int read(ZVTASNCBuffer& cursor);                               // reads one whole element, and moves the cursor past it
    virtual int write(ZVTBuffer& out) const;                               // appends the element, or nothing if it may be omitted
    virtual int decode_value(ZVTASNCBuffer& cursor, unsigned length) = 0;  // reads only the content octets
    virtual int encode_value(ZVTBuffer& out) const = 0;

    virtual int emptyi();                 // removes the value; if there is a default, that becomes the value
    virtual bool is_valid() const = 0;    // holds a complete value
    virtual bool is_present() const = 0;  // holds something
    virtual bool is_optional() const { return d_marks.optional; }
    virtual void set_optional(bool optional) { d_marks.optional = optional; }
    virtual bool is_defaultable() const { return d_marks.defaultValue != nullptr; }
    virtual bool is_default_value() const;
    virtual bool is_polymorphic() const { return false; }               // a CHOICE or ANY: its identifier is that of the value inside
    virtual bool is_constructed() const { return d_constructed; }       // as it was read
    virtual bool is_indefinite_length() const { return d_indefinite; }  // as it was read
    virtual unsigned get_child_count() const { return 0; }
    virtual void set_secure(bool secure = true) { d_marks.secure = secure; }  // marks its current and later values as sensitive

    // How the parts of the model work together. Users of a structure need none of these.
    enum class Form { primitive, constructed, either };
    virtual unsigned char identifier() const = 0;  // class and number, without the constructed bit
    virtual Form form() const = 0;                 // what read accepts; write uses the constructed form only for `constructed`
    virtual bool accepts(unsigned char first) const { return (first & 0xDF) == identifier(); }
    virtual void set_form(bool constructed, bool indefinite);
    virtual void set_default();  // makes the current value the default
    virtual void drop() = 0;     // removes the value, even if there is a default
    bool is_left_out() const;    // true if write adds nothing

protected:
    // Marks belong to the place of a value: assigning another value does not change them.
    struct Marks {
        bool optional = false;
        bool secure = false;
        bool emptyPermitted = true;
        std::shared_ptr<const ZVTBuffer> defaultValue;  // content octets

        Marks() = default;
        Marks(const Marks&) = default;
        Marks& operator=(const Marks&) { return *this; }
    };
    Marks d_marks;

    ZVTASNObject() = default;
    ZVTASNObject(const ZVTASNObject&) = default;
    ZVTASNObject& operator=(const ZVTASNObject&) = default;

private:
    bool d_constructed = false;
    bool d_indefinite = false;
};

// A value without parts.
class ZVTASNPrimitive : public ZVTASNObject {
public:
    const ZVTBuffer& getValue() const { return d_value; }  // content octets, without the count of unused bits; for an ANY the whole element

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    bool is_valid() const override { return d_present; }
    bool is_present() const override { return d_present; }
    void set_secure(bool secure = true) override;
    Form form() const override { return Form::primitive; }
    void drop() override;

protected:
    void set(ZVTASNCBuffer bytes);
    void set(const ZVTBuffer& bytes);  // copies the sensitive mark too

    ZVTBuffer d_value;
    bool d_present = false;
};

// The fields of a structure. Every read and write lists them, so the list needs no heap memory for up to six.
class Fields {
public:
    using Field = const ZVTASNObject*;

    Fields() = default;
    Fields(std::initializer_list<Field> all) : d_count(all.size()) {
        if (d_count <= d_few.size())
            std::copy(all.begin(), all.end(), d_few.begin());
        else
            d_many = all;
    }
    explicit Fields(std::vector<Field> all) : d_many(std::move(all)), d_count(d_many.size()) {}

    std::size_t size() const { return d_count; }
    const Field* begin() const { return d_many.empty() ? d_few.data() : d_many.data(); }
    const Field* end() const { return begin() + d_count; }
    Field operator[](std::size_t index) const { return begin()[index]; }

private:
    std::array<Field, 6> d_few{};
    std::vector<Field> d_many;
    std::size_t d_count = 0;
};

// A value made of others. A structure names its fields in the order of the encoding:
//
//     class ZVTASNx509Extension : public ZVTASNSequence {
//     public:
//         ZVTASNObjectID extnID;
//         ZVTASNBoolean critical = DEFAULT(false);
//         ZVTASNOctetString extnValue;
//     protected:
//         Fields fields() const override { return {&extnID, &critical, &extnValue}; }
//     };
class ZVTASNComposite : public ZVTASNObject {
public:
    ZVTASNObject* get_child(unsigned index) { return const_cast<ZVTASNObject*>(find_child(index)); }  // null past the end
    const ZVTASNObject* get_child(unsigned index) const { return find_child(index); }
    bool get_empty_permitted() const { return d_marks.emptyPermitted; }
    void set_empty_permitted(bool permitted) { d_marks.emptyPermitted = permitted; }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    bool is_valid() const override;
    bool is_present() const override;
    unsigned get_child_count() const override { return static_cast<unsigned>(fields().size()); }
    void set_secure(bool secure = true) override;
    unsigned char identifier() const override { return 0x10; }
    Form form() const override { return Form::constructed; }
    void drop() override;

    virtual const ZVTASNObject* find_child(unsigned index) const;

protected:
    virtual Fields fields() const { return {}; }  // in the order of the encoding

    bool d_wasRead = false;  // distinguishes a structure that contained only defaults from a missing one
};

class ZVTASNSequence : public ZVTASNComposite {};

// A set is written in DER order. But one that has been read and not changed keeps its order, because many signed names are not sorted.
class ZVTASNSorted : public ZVTASNComposite {
public:
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;

protected:
    void noteOrder(ZVTASNCBuffer content);  // call this after the children have been read from these octets

private:
    std::size_t d_orderAsRead = 0;  // a hash of the encoding; 0 if it was in DER order
};

class ZVTASNSet : public ZVTASNSorted {
public:
    unsigned char identifier() const override { return 0x11; }
};

// One of several alternatives, which are the fields. In a new object, just set one; in a used one, call select first.
class ZVTASNChoice : public ZVTASNComposite {
public:
    int selected() const;    // index of the alternative in use, -1: none
    void select(int index);  // empties the others

    int read(ZVTASNCBuffer& cursor) override;
    int write(ZVTBuffer& out) const override;
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override;
    int encode_value(ZVTBuffer& out) const override;
    bool is_valid() const override;
    bool is_present() const override { return selected() >= 0; }
    bool is_polymorphic() const override { return true; }
    bool is_constructed() const override;
    bool is_indefinite_length() const override;
    unsigned char identifier() const override;
    Form form() const override { return Form::either; }
    bool accepts(unsigned char first) const override;
    void drop() override;

private:
    int d_selected = -1;
};

template <class T>
concept ZVTASNField = std::derived_from<T, ZVTASNObject>;

// Marks for fields: `ZVTASNInteger length = OPTIONAL;`
struct ZVTASNOptionalMark {
    template <ZVTASNField T>
    operator T() const {
        T field;
        field.set_optional(true);
        return field;
    }
};
inline constexpr ZVTASNOptionalMark OPTIONAL;

template <class V>
struct ZVTASNDefaultMark {
    V value;

    template <ZVTASNField T>
    operator T() const {
        T field;
        field = value;
        field.set_default();
        return field;
    }
};
template <class V>
ZVTASNDefaultMark<V> DEFAULT(const V& value) {
    return {value};
}
