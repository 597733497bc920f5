/*
 * Provides the wrappers that give an element a context tag, and the lists behind SEQUENCE OF and
 * SET OF. A wrapper holds its element by value and leaves presence, default and optionality to it,
 * so that this state exists once. An implicit tag also leaves the content to the element, whereas
 * an explicit tag reads and writes a complete element as its content. A list owns its elements and
 * reads them one after another until the content is used up. The decoders of explicit tags and
 * lists move the caller's cursor past the content only after accepting all of it.
 */
#pragma once

#include <cstddef>
#include <iterator>
#include <memory>
#include <vector>

#include "cms/asn1/object.h"

// Common to implicit and explicit tags: the field contains one element, and forwards to it. `*field` and `field->` access the element.
template <class T, int cls, unsigned long tag, class Base>
class ZVTASNTagged : public Base {
    // The value 31 in the low five bits announces a tag number in further octets, which
    // identifier() cannot express.
    static_assert(tag < 31, "identifiers have one octet");

public:
    T& operator*() { return d_element; }
    const T& operator*() const { return d_element; }
    T* operator->() { return &d_element; }
    const T* operator->() const { return &d_element; }

    int emptyi() override { return d_element.emptyi(); }
    bool is_valid() const override { return d_element.is_valid(); }
    bool is_present() const override { return d_element.is_present(); }
    bool is_optional() const override { return d_element.is_optional(); }
    void set_optional(bool optional) override { d_element.set_optional(optional); }
    bool is_defaultable() const override { return d_element.is_defaultable(); }
    bool is_default_value() const override { return d_element.is_default_value(); }
    void set_default() override { d_element.set_default(); }
    unsigned get_child_count() const override { return d_element.get_child_count(); }
    void set_secure(bool secure = true) override { d_element.set_secure(secure); }
    // Tag 3 of class 2 gives 2 << 6 | 3 = 0x83. The bit 0x20 for constructed elements is not
    // included; is_constructed() tells about it.
    unsigned char identifier() const override { return static_cast<unsigned char>(cls << 6 | tag); }
    void drop() override { d_element.drop(); }
    const ZVTASNObject* find_child(unsigned index) const override {
        // Decided during compilation, so that element types without find_child can be wrapped too.
        if constexpr (std::derived_from<T, ZVTASNComposite>)
            return d_element.find_child(index);
        else
            return nullptr;
    }

protected:
    ZVTASNTagged() { this->set_empty_permitted(false); }

    T d_element;
};

// The tag replaces the element's own.
template <class T, int cls, unsigned long tag>
class ZVTASNImplicit : public ZVTASNTagged<T, cls, tag, ZVTASNComposite> {
public:
    ZVTASNImplicit() {
        // A CHOICE is recognized by the tag of its alternative, which an implicit tag would
        // replace. The test runs on construction, so a wrong declaration compiles and throws as
        // soon as an object containing it is made.
        if (this->d_element.is_polymorphic())
            throwError<ZVTASNException>(ZVTError::implicitChoice, "Attempted to implicitly tag polymorphic object");
    }
    // Accepts whatever the element can be assigned from. Assigning a wrapper of the same type uses
    // the ordinary copy assignment instead, as a template never replaces that.
    template <class V>
    ZVTASNImplicit& operator=(const V& value) {
        this->d_element = value;
        return *this;
    }

    // Identifier and length belong to the wrapper, so the element handles its bare content here.
    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override { return this->d_element.decode_value(cursor, length); }
    int encode_value(ZVTBuffer& out) const override { return this->d_element.encode_value(out); }
    // An implicit tag keeps the form of its element: [0] is A0 around a SEQUENCE but 80 around an
    // OCTET STRING.
    bool is_constructed() const override { return this->d_element.is_constructed(); }
    bool is_indefinite_length() const override { return this->d_element.is_indefinite_length(); }
    ZVTASNObject::Form form() const override { return this->d_element.form(); }
    void set_form(bool constructed, bool indefinite) override { this->d_element.set_form(constructed, indefinite); }
};

// The tag surrounds the element, which keeps its own tag. So the element can be a CHOICE.
template <class T, int cls, unsigned long tag>
class ZVTASNExplicit : public ZVTASNTagged<T, cls, tag, ZVTASNSequence> {
public:
    template <class V>
    ZVTASNExplicit& operator=(const V& value) {
        this->d_element = value;
        return *this;
    }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override {
        if (length > cursor.getLength())
            return ZVTError::badDER;
        // A separate cursor limited to the content, so the element cannot read beyond the length
        // of its wrapper.
        ZVTASNCBuffer content = cursor.sub(0, length);
        if (int error = this->d_element.read(content); error != 0)
            return error;
        // The element must fill the content exactly. With a length of 5, the INTEGER 02 01 02
        // would leave two octets over, which is an error.
        if (!content.empty())
            return ZVTError::badDER;
        cursor = cursor.sub(length, cursor.getLength() - length);
        return 0;
    }
    // Uses write and not encode_value, because the element's own identifier and length are part of
    // the content.
    int encode_value(ZVTBuffer& out) const override { return this->d_element.write(out); }

protected:
    Fields fields() const override { return {&this->d_element}; }
};

// Iterates over the elements of a list.
template <class T, class Pointer>
class ZVTASNElementIterator {
public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = std::remove_const_t<T>;
    using difference_type = std::ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    ZVTASNElementIterator() = default;
    explicit ZVTASNElementIterator(const Pointer* at) : d_at(at) {}
    // Dereferences twice, so that loops see the elements and not the pointers that own them.
    T& operator*() const { return **d_at; }
    T* operator->() const { return d_at->get(); }
    ZVTASNElementIterator& operator++() {
        ++d_at;
        return *this;
    }
    ZVTASNElementIterator operator++(int) { return ZVTASNElementIterator(d_at++); }
    bool operator==(const ZVTASNElementIterator&) const = default;

private:
    // Points into the vector of the list. Adding or dropping elements can invalidate it, even
    // though pointers to the remaining elements stay good.
    const Pointer* d_at = nullptr;
};

// The interface of SEQUENCE OF and SET OF. Elements keep their addresses until they are deleted.
template <class T, class Base>
class ZVTASNListOf : public Base {
public:
    ZVTASNListOf() = default;
    // The base is copied first, then each element is cloned, since the owning pointers cannot be
    // shared between two lists.
    ZVTASNListOf(const ZVTASNListOf& other) : Base(other) { copy(other); }
    ZVTASNListOf(ZVTASNListOf&&) = default;
    ZVTASNListOf& operator=(const ZVTASNListOf& other) {
        // Without this test, assigning a list to itself would delete the elements before copying
        // them.
        if (this != &other) {
            Base::operator=(other);
            d_elements.clear();
            copy(other);
        }
        return *this;
    }
    ZVTASNListOf& operator=(ZVTASNListOf&&) = default;

    T* add_child() { return insert(d_elements.end()); }           // a new last element, owned by the list
    T* add_child_before() { return insert(d_elements.begin()); }  // a new first one

    using iterator = ZVTASNElementIterator<T, std::unique_ptr<T>>;
    using const_iterator = ZVTASNElementIterator<const T, std::unique_ptr<T>>;
    iterator begin() { return iterator(d_elements.data()); }
    // An empty vector may return null from data(). Adding zero to it is allowed, and begin()
    // equals end().
    iterator end() { return iterator(d_elements.data() + d_elements.size()); }
    const_iterator begin() const { return const_iterator(d_elements.data()); }
    const_iterator end() const { return const_iterator(d_elements.data() + d_elements.size()); }

    int decode_value(ZVTASNCBuffer& cursor, unsigned length) override {
        if (length > cursor.getLength())
            return ZVTError::badDER;
        // Decoding replaces earlier elements and does not append. After an error, the elements
        // read up to that point remain in the list.
        drop();
        const ZVTASNCBuffer content = cursor.sub(0, length);
        for (ZVTASNCBuffer rest = content; !rest.empty();) {
            // Tested before another element is made: 65535 elements are accepted, and any octets
            // after them are an error.
            if (d_elements.size() == mostElements)
                return ZVTError::badDER;
            auto element = makeElement();
            if (int error = element->read(rest); error != 0)
                return error;
            d_elements.push_back(std::move(element));
        }
        // Only bases derived from ZVTASNSorted have noteOrder. It needs the whole content as
        // received, which the loop's own cursor has used up.
        if constexpr (std::derived_from<Base, ZVTASNSorted>)
            this->noteOrder(content);
        cursor = cursor.sub(length, cursor.getLength() - length);
        return 0;
    }
    int encode_value(ZVTBuffer& out) const override {
        // The same condition as in is_valid(), so an empty list is refused here too unless empty
        // lists are permitted.
        return d_elements.empty() && !this->get_empty_permitted() ? static_cast<int>(ZVTError::noValue) : Base::encode_value(out);
    }
    bool is_valid() const override { return (!d_elements.empty() || this->get_empty_permitted()) && Base::is_valid(); }
    // An empty list counts as absent even where it is permitted. After reading a SEQUENCE OF with
    // length zero, this returns false.
    bool is_present() const override { return !d_elements.empty(); }
    void set_optional(bool optional) override {  // an optional list is never written empty, not even if it becomes mandatory later
        if (optional)
            this->set_empty_permitted(false);
        Base::set_optional(optional);
    }
    unsigned get_child_count() const override { return static_cast<unsigned>(d_elements.size()); }
    const ZVTASNObject* find_child(unsigned index) const override { return index < d_elements.size() ? d_elements[index].get() : nullptr; }
    void drop() override { d_elements.clear(); }

protected:
    // Collected on each call because the number of elements varies. The pointers do not own the
    // elements, so the result must not outlive them.
    Fields fields() const override {
        std::vector<Fields::Field> all;
        all.reserve(d_elements.size());
        for (const auto& element : d_elements)
            all.push_back(element.get());
        return Fields(std::move(all));
    }

private:
    // An element of two octets becomes an object of up to a kilobyte. This limit keeps peers from filling the memory.
    static constexpr std::size_t mostElements = 0xFFFF;

    std::vector<std::unique_ptr<T>> d_elements;

    T* insert(typename std::vector<std::unique_ptr<T>>::iterator where) { return d_elements.insert(where, makeElement())->get(); }
    // Passes on the secure mark before the caller can read or store anything in the new element.
    std::unique_ptr<T> makeElement() const {
        auto element = std::make_unique<T>();
        if (this->d_marks.secure)
            element->set_secure();
        return element;
    }
    // Appends, so d_elements must be empty: it is in the copy constructor, and the assignment
    // clears it first.
    void copy(const ZVTASNListOf& other) {
        d_elements.reserve(other.d_elements.size());
        for (const auto& element : other.d_elements)
            d_elements.push_back(std::make_unique<T>(*element));
    }
};

template <class T>
class ZVTASNSequenceOf : public ZVTASNListOf<T, ZVTASNSequence> {};
template <class T>
class ZVTASNSetOf : public ZVTASNListOf<T, ZVTASNSet> {};

// Just a vector of values, without the encoding or the stable addresses of the lists above.
template <class T>
using ZVTASNTemplateContainer = std::vector<T>;
