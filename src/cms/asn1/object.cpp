/*
 * Implements reading and writing for the ASN.1 model. read checks the identifier and form and
 * passes the content to decode_value; write lets encode_value append the content and then inserts
 * the header before it. Composites do the same for the objects listed by fields(), so both
 * directions recurse through a structure. Sets add matching in any order and sorting, while a
 * choice has no header of its own and hands the work to the selected alternative. Cursors move
 * after success, and failed writes truncate what they appended.
 */
#include "cms/asn1/object.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <string_view>

#include "cms/asn1/element.h"

namespace {

// length must not exceed the size of bytes, or the subtraction wraps around.
ZVTASNCBuffer behind(ZVTASNCBuffer bytes, unsigned length) {
    return bytes.sub(length, bytes.getLength() - length);
}

}  // namespace

// ZVTASNObject

int ZVTASNObject::read(ZVTASNCBuffer& cursor) {
    ZVTASNElement element;
    if (!element.parse(cursor) || !accepts(element.first))
        return ZVTError::badDER;
    if (const Form allowed = form(); allowed != Form::either && element.isConstructed() != (allowed == Form::constructed))
        return ZVTError::badDER;
    // Comes before decode_value, so that an override can already ask how the element was encoded.
    set_form(element.isConstructed(), element.indefinite);
    // decode_value moves the cursor it gets. This one covers the content only; the caller's moves
    // past the whole element once decoding has succeeded.
    ZVTASNCBuffer content = element.content;
    if (const int error = decode_value(content, content.getLength()); error != 0)
        return error;
    cursor = element.behind(cursor);
    return 0;
}

int ZVTASNObject::write(ZVTBuffer& out) const {
    if (is_left_out())
        return 0;
    // The content goes first because its size determines how many length octets the header needs.
    const unsigned start = out.getLength();
    if (const int error = encode_value(out); error != 0) {
        out.truncate(start);
        return error;
    }
    // Form::either is written as primitive. A sequence has identifier 0x10 and gets 0x30.
    ZVTASNWriteHeader(out, start, static_cast<unsigned char>(identifier() | (form() == Form::constructed ? 0x20 : 0)));
    return 0;
}

// Uses drop rather than calling itself, then decodes the stored default like content that has been
// read.
int ZVTASNObject::emptyi() {
    drop();
    if (d_marks.defaultValue == nullptr)
        return 0;
    ZVTASNCBuffer content = *d_marks.defaultValue;
    set_form(form() == Form::constructed, false);
    return decode_value(content, content.getLength());
}

// Compares encodings, so it works for every type. An object without a value fails to encode and
// therefore is not the default.
bool ZVTASNObject::is_default_value() const {
    ZVTBuffer content;
    return d_marks.defaultValue != nullptr && encode_value(content) == 0 && content.compare(*d_marks.defaultValue) == 0;
}

void ZVTASNObject::set_form(bool constructed, bool indefinite) {
    d_constructed = constructed;
    d_indefinite = indefinite;
}

// Keeps the content octets of the current value. Copies of the object share this buffer, which is
// const.
void ZVTASNObject::set_default() {
    ZVTBuffer content;
    if (const int error = encode_value(content); error != 0)
        throwError<ZVTASNException>(error, "A default needs a value");
    d_marks.defaultValue = std::make_shared<const ZVTBuffer>(std::move(content));
}

// For a composite this encodes all of its fields when it has a default, so the cost grows with the
// structure.
bool ZVTASNObject::is_left_out() const {
    return (is_optional() && !is_present()) || (is_defaultable() && is_default_value());
}

// ZVTASNPrimitive

int ZVTASNPrimitive::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    if (length > cursor.getLength())
        return ZVTError::badDER;
    set(cursor.sub(0, length));
    cursor = behind(cursor, length);
    return 0;
}

int ZVTASNPrimitive::encode_value(ZVTBuffer& out) const {
    if (!d_present)
        return ZVTError::noValue;
    out.append(d_value);
    return 0;
}

void ZVTASNPrimitive::set_secure(bool secure) {
    ZVTASNObject::set_secure(secure);
    if (secure)
        d_value.setSensitiveData();
}

void ZVTASNPrimitive::drop() {
    d_value.clear();
    d_present = false;
}

void ZVTASNPrimitive::set(ZVTASNCBuffer bytes) {
    d_value.assign(bytes.getLength(), bytes.getValue());
    d_present = true;
}

void ZVTASNPrimitive::set(const ZVTBuffer& bytes) {
    d_value = bytes;
    d_present = true;
}

// ZVTASNComposite

int ZVTASNComposite::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    // Keeps sub and behind within the buffer when decode_value is called without read.
    if (length > cursor.getLength())
        return ZVTError::badDER;
    // Fields that are absent from the encoding are skipped below, so they must already be empty or
    // hold their default. drop also clears d_wasRead, which is why that is set afterwards.
    drop();
    d_wasRead = true;
    ZVTASNCBuffer rest = cursor.sub(0, length);
    // One pass without going back: a field takes the next element if it accepts the identifier,
    // otherwise it must be omissible. For an extension without `critical`, extnID takes the first
    // element, critical keeps false and extnValue takes the second.
    for (const ZVTASNObject* field : fields()) {
        if (rest.empty() || !field->accepts(rest[0])) {
            if (!field->is_optional() && !field->is_defaultable())
                return ZVTError::badDER;
        } else if (const int error = const_cast<ZVTASNObject*>(field)->read(rest); error != 0) {
            return error;
        }
    }
    // Elements that no field has taken, such as unknown or repeated ones, make the structure
    // invalid.
    if (!rest.empty())
        return ZVTError::badDER;
    cursor = behind(cursor, length);
    return 0;
}

int ZVTASNComposite::encode_value(ZVTBuffer& out) const {
    const unsigned start = out.getLength();
    for (const ZVTASNObject* field : fields()) {
        if (const int error = field->write(out); error != 0) {
            out.truncate(start);
            return error;
        }
    }
    return 0;
}

// A field that write would omit needs no value of its own.
bool ZVTASNComposite::is_valid() const {
    const Fields all = fields();
    return std::all_of(all.begin(), all.end(), [](const ZVTASNObject* field) { return field->is_left_out() || field->is_valid(); });
}

// Defaults alone do not count: a new extension with nothing but critical = false is absent, so an
// optional one is not written.
bool ZVTASNComposite::is_present() const {
    const Fields all = fields();
    return d_wasRead || std::any_of(all.begin(), all.end(), [](const ZVTASNObject* field) { return field->is_present() && !field->is_left_out(); });
}

void ZVTASNComposite::set_secure(bool secure) {
    ZVTASNObject::set_secure(secure);
    for (const ZVTASNObject* field : fields())
        const_cast<ZVTASNObject*>(field)->set_secure(secure);
}

void ZVTASNComposite::drop() {
    d_wasRead = false;
    // emptyi and not drop, so that fields with a default return to it.
    for (const ZVTASNObject* field : fields())
        const_cast<ZVTASNObject*>(field)->emptyi();
}

const ZVTASNObject* ZVTASNComposite::find_child(unsigned index) const {
    const Fields all = fields();
    return index < all.size() ? all[index] : nullptr;
}

// ZVTASNSorted

namespace {

// The lowest bit keeps the result from being 0, which d_orderAsRead reserves for "in DER order".
std::size_t hashOf(ZVTASNCBuffer encoding) {
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(encoding.getValue()), encoding.getLength()}) | 1;
}

}  // namespace

// The fields of a SET may come in any order.
int ZVTASNSorted::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    if (length > cursor.getLength())
        return ZVTError::badDER;
    drop();
    const ZVTASNCBuffer content = cursor.sub(0, length);
    const Fields all = fields();
    // Fields still without an element. Each one is erased after its read, so a second element for
    // the same field finds no taker and fails. If several fields accept an identifier, the one
    // listed first gets it.
    std::vector<Fields::Field> missing(all.begin(), all.end());
    for (ZVTASNCBuffer rest = content; !rest.empty();) {
        const auto field = std::find_if(missing.begin(), missing.end(), [&](const ZVTASNObject* candidate) { return candidate->accepts(rest[0]); });
        if (field == missing.end())
            return ZVTError::badDER;
        if (const int error = const_cast<ZVTASNObject*>(*field)->read(rest); error != 0)
            return error;
        missing.erase(field);
    }
    if (!std::all_of(missing.begin(), missing.end(), [](const ZVTASNObject* field) { return field->is_optional() || field->is_defaultable(); }))
        return ZVTError::badDER;
    d_wasRead = true;
    // Has to follow the reading, because it may encode the fields again.
    noteOrder(content);
    cursor = behind(cursor, length);
    return 0;
}

int ZVTASNSorted::encode_value(ZVTBuffer& out) const {
    const Fields all = fields();
    // Encoding into separate buffers leaves out untouched on failure. A field that is left out
    // yields an empty part, which adds nothing wherever it is sorted.
    std::vector<ZVTBuffer> parts(all.size());
    ZVTBuffer asIs;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (const int error = all[i]->write(parts[i]); error != 0)
            return error;
        asIs.append(parts[i]);
    }
    // A matching hash is taken to mean that nothing has changed since noteOrder, so the parts keep
    // the order of fields(). After a change the hash differs and the set is sorted.
    if (parts.size() < 2 || (d_orderAsRead != 0 && d_orderAsRead == hashOf(asIs))) {
        out.append(asIs);
        return 0;
    }
    std::sort(parts.begin(), parts.end(), [](const ZVTBuffer& a, const ZVTBuffer& b) { return ZVTASNCBuffer(a) < ZVTASNCBuffer(b); });
    for (const ZVTBuffer& part : parts)
        out.append(part);
    return 0;
}

// Compares neighbouring elements and stops at the first one that is smaller than its predecessor.
// Sorted content leaves 0, so encode_value sorts as usual.
void ZVTASNSorted::noteOrder(ZVTASNCBuffer content) {
    d_orderAsRead = 0;
    ZVTASNCBuffer previous;
    ZVTASNElement element;
    for (ZVTASNCBuffer rest = content; !rest.empty() && element.parse(rest); rest = element.behind(rest)) {
        const ZVTASNCBuffer current = rest.sub(0, element.length);
        if (current < previous) {
            ZVTBuffer again;
            // Hashes a new encoding and not the content read, since encode_value compares with a
            // new one too, and the two may differ, for example in indefinite lengths. The base
            // version is named because it does not sort.
            if (ZVTASNComposite::encode_value(again) == 0)
                d_orderAsRead = hashOf(again);
            return;
        }
        previous = current;
    }
}

// ZVTASNChoice

int ZVTASNChoice::selected() const {
    const Fields all = fields();
    const auto present = std::find_if(all.begin(), all.end(), [](const ZVTASNObject* field) { return field->is_present(); });
    if (d_selected >= 0 && (present == all.end() || all[static_cast<std::size_t>(d_selected)]->is_present()))
        return d_selected;
    return present != all.end() ? static_cast<int>(present - all.begin()) : -1;
}

// Keeps the value of the chosen alternative. An index out of range empties all of them and leaves
// none selected.
void ZVTASNChoice::select(int index) {
    const Fields all = fields();
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (static_cast<int>(i) != index)
            const_cast<ZVTASNObject*>(all[i])->emptyi();
    }
    d_selected = index >= 0 && index < static_cast<int>(all.size()) ? index : -1;
}

int ZVTASNChoice::read(ZVTASNCBuffer& cursor) {
    const Fields all = fields();
    for (std::size_t i = 0; !cursor.empty() && i < all.size(); ++i) {
        if (!all[i]->accepts(cursor[0]))
            continue;
        // Empties the other alternatives first, so that a used object does not keep an old value
        // beside the new one. The alternative then reads the whole element, including its header.
        select(static_cast<int>(i));
        return const_cast<ZVTASNObject*>(all[i])->read(cursor);
    }
    return ZVTError::badDER;
}

int ZVTASNChoice::write(ZVTBuffer& out) const {
    if (is_left_out())
        return 0;
    const int index = selected();
    return index >= 0 ? find_child(static_cast<unsigned>(index))->write(out) : static_cast<int>(ZVTError::noValue);
}

// Content octets carry no identifier to choose by, so an alternative must have been selected
// before.
int ZVTASNChoice::decode_value(ZVTASNCBuffer& cursor, unsigned length) {
    const int index = selected();
    return index >= 0 ? get_child(static_cast<unsigned>(index))->decode_value(cursor, length) : static_cast<int>(ZVTError::badDER);
}

int ZVTASNChoice::encode_value(ZVTBuffer& out) const {
    const int index = selected();
    return index >= 0 ? find_child(static_cast<unsigned>(index))->encode_value(out) : static_cast<int>(ZVTError::noValue);
}

bool ZVTASNChoice::is_valid() const {
    const int index = selected();
    return index >= 0 && find_child(static_cast<unsigned>(index))->is_valid();
}

bool ZVTASNChoice::is_constructed() const {
    const int index = selected();
    return index >= 0 && find_child(static_cast<unsigned>(index))->is_constructed();
}

bool ZVTASNChoice::is_indefinite_length() const {
    const int index = selected();
    return index >= 0 && find_child(static_cast<unsigned>(index))->is_indefinite_length();
}

// Returns 0 while no alternative is in use. To test an incoming element, use accepts, which asks
// all alternatives regardless of the selection.
unsigned char ZVTASNChoice::identifier() const {
    const int index = selected();
    return index >= 0 ? find_child(static_cast<unsigned>(index))->identifier() : static_cast<unsigned char>(0);
}

bool ZVTASNChoice::accepts(unsigned char first) const {
    const Fields all = fields();
    return std::any_of(all.begin(), all.end(), [first](const ZVTASNObject* field) { return field->accepts(first); });
}

void ZVTASNChoice::drop() {
    ZVTASNComposite::drop();
    // Without this, selected() would still report the old alternative after all of them have been
    // emptied.
    d_selected = -1;
}
