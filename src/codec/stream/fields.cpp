/*
 * Implements the parts of the field framework that need no templates: fixed-size and raw byte
 * fields, length prefixes, text output and the walk over nested messages. Decoding compares the
 * remaining bytes with the need before it takes them, so short input raises a dissector exception
 * instead of the stream's range exception. Composites reach their children through count and at;
 * size, text and visiting recurse from there. Text output keeps its indentation in the object,
 * where indentString sets it and later lines reuse it.
 */
#include "codec/stream/fields.h"

#include <algorithm>
#include <iomanip>
#include <istream>

bool zvtsslDissector::isKindOf(std::string_view name) const {
    const auto names = kinds();
    // The base name is accepted for every object, even if its own list lacks it.
    return std::find(names.begin(), names.end(), name) != names.end() || name == "zvtsslDissector";
}

ZVTString zvtsslDissector::getClassName() const {
    const auto names = kinds();
    return names.empty() ? ZVTString("zvtsslDissector") : ZVTString(names.front());
}

std::ostream& zvtsslDissector::display(std::ostream& out, int, const ZVTString&) const {
    return printIndent(out);
}

void zvtsslDissector::accept(zvtsslDissectorSnoop& visitor) const {
    visitor.visit(*this);
}

ZVTString zvtsslDissector::indentString(std::ostream&, int count) const {
    indentation = static_cast<unsigned>(std::max(count, 0));
    return getIndentString();
}

ZVTString zvtsslDissector::indentLines(std::istream& in) const {
    ZVTString text;
    std::string line;
    while (in) {  // the last read fails, and adds an empty line
        line.clear();
        std::getline(in, line);
        text += getIndentString() + line + '\n';
    }
    return text;
}

void zvtsslDissector::assign(zvtsslDissector& source) {
    zvtsslData encoded;
    encoded.expect(usualEncodingLength);
    source.encode(encoded);
    // Writing moves the position to the end, so without this decode would find nothing left.
    encoded.rewind();
    decode(encoded);
}

ZVTString toHex(std::string_view bytes) {
    constexpr char digits[] = "0123456789ABCDEF";
    ZVTString text;
    text.reserve(2 * bytes.size());
    for (const char byte : bytes) {
        // A plain char may be signed: without the cast, 0xAB could become a negative index.
        text += digits[static_cast<unsigned char>(byte) >> 4];
        text += digits[byte & 15];
    }
    return text;
}

void printHex(std::ostream& out, unsigned value, int digits) {
    const StreamStateGuard guard(out);
    out << std::hex << std::setfill('0') << std::setw(digits) << value;
}

void writeLength(zvtsslData& data, unsigned prefixBytes, std::size_t length) {
    // For a prefix of 1 byte, length 255 shifts to 0 and passes, while 256 shifts to 1 and throws.
    // The 64-bit type keeps a shift by 32 defined for a prefix of 4.
    if (std::uint64_t(length) >> 8 * prefixBytes != 0)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "content does not fit its length");
    writeNumber(data, prefixBytes, static_cast<unsigned>(length));
}

void zvtsslDissector_96Bits::set(std::uint32_t high, std::uint32_t middle, std::uint32_t low) {
    d_words[0] = high;
    d_words[1] = middle;
    d_words[2] = low;
}

void zvtsslDissector_96Bits::get(std::uint32_t& high, std::uint32_t& middle, std::uint32_t& low) const {
    high = d_words[0];
    middle = d_words[1];
    low = d_words[2];
}

void zvtsslDissector_96Bits::getBytes(ZVTFastBuffer& bytes) const {
    zvtsslData encoded;
    // The words are written here because encode is not const and cannot be called.
    for (const std::uint32_t word : d_words)
        writeNumber(encoded, 4, word);
    bytes = encoded.takeBuffer();
}

void zvtsslDissector_96Bits::decode(zvtsslData& data) {
    // Asks for all 12 bytes at once, so short input changes neither the words nor the position.
    // The check in peekNumber would fail only at the word that is cut off.
    if (data.getRemaining() < 12)
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "more data is required");
    for (std::uint32_t& word : d_words) {
        word = peekNumber(data, 4);
        data.advance(4);
    }
}

void zvtsslDissector_96Bits::encode(zvtsslData& data) {
    for (const std::uint32_t word : d_words)
        writeNumber(data, 4, word);
}

std::ostream& zvtsslDissector_96Bits::display(std::ostream& out, int indent, const ZVTString&) const {
    out << indentString(out, indent);
    printHex(out, d_words[0], 8);
    // Only the first word is padded: 1, 2 and 3 print as 00000001 2 3.
    for (const std::uint32_t word : {d_words[1], d_words[2]}) {
        out << ' ';
        printHex(out, word, 0);
    }
    return out << '\n';
}

void zvtsslDissector_Opaque::setExpectedLength(unsigned count) {
    expectedLength = count;
    takeRest = false;
}

void zvtsslDissector_Opaque::setValue(ZVTFastBuffer bytes) {
    value = std::move(bytes);
    expectedLength = value.getLength();
}

void zvtsslDissector_Opaque::decode(zvtsslData& data) {
    value.clear();
    if (takeRest)
        expectedLength = data.getRemaining();
    else if (expectedLength > data.getRemaining())
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SHORT, "buf does not match expected Opaque size");
    data.readInto(value, expectedLength);
}

void zvtsslDissector_Opaque::encode(zvtsslData& data) {
    // Catches a value that was changed without its expected length, before anything is written.
    if (expectedLength != value.getLength())
        throwDissector(ZVTSSLPROTOCOLDISSECTOR_ERROR_SIZE, "Opaque size does not match data buffer size");
    data.write(value);
}

std::ostream& displayBytes(const zvtsslDissector& field, std::ostream& out, int indent, const ZVTString& label, unsigned length,
                           ZVTASNCBuffer bytes) {
    out << field.indentString(out, indent) << "Length: ";
    {
        // The guard ends with this block, so the caller's base and fill are back before the dump
        // starts. A length of 5 prints as 05.
        const StreamStateGuard guard(out);
        out << std::dec << std::setfill('0') << std::setw(2) << length;
    }
    out << '\n';
    return zvtsslData::display(out, indent, label, bytes);
}

std::ostream& zvtsslDissector_Opaque::display(std::ostream& out, int indent, const ZVTString& label) const {
    return displayBytes(*this, out, indent, label, expectedLength, value);
}

unsigned zvtsslDissector_Composite::size() const {
    unsigned sum = 0;
    // Children leave out their length prefixes, so the sum can be less than encode writes: a
    // 16-bit number and a 2-byte-prefix vector of 5 bytes give 2 + 5 = 7, but encode to 9.
    for (unsigned i = 0; i < count(); ++i)
        sum += at(i).size();
    return sum;
}

std::ostream& zvtsslDissector_Composite::display(std::ostream& out, int indent, const ZVTString& label) const {
    // A negative indent is passed on unchanged, because -1 + 2 would turn indentation on for the
    // children.
    const int childIndent = indent >= 0 ? indent + 2 : indent;
    for (unsigned i = 0; i < count(); ++i) {
        const zvtsslDissector& child = at(i);
        out << indentString(out, childIndent) << child.getClassName() << '\n';
        child.display(out, childIndent, label) << '\n';
    }
    return out;
}

void zvtsslDissector_Composite::accept(zvtsslDissectorSnoop& visitor) const {
    for (unsigned i = 0; i < count(); ++i) {
        const zvtsslDissector& child = at(i);
        // A composite's accept visits only what is below it, so its parent has to visit it here.
        // Simple fields visit themselves in accept; without this test they would be visited twice.
        if (child.isKindOf("zvtsslDissector_Composite"))
            visitor.visit(child);
        child.accept(visitor);
    }
}
