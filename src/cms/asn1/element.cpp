/*
 * Splits an encoded element into identifier, content and total length, and puts identifier and
 * length octets in front of content already in a buffer. The second octet decides how parse finds
 * the end: directly, through further length octets, or by calling itself on the inner elements.
 * ZVTASNWriteHeader writes definite lengths in the shortest form.
 */
#include "cms/asn1/element.h"

#include <cstdint>
#include <cstring>

bool ZVTASNElement::parse(ZVTASNCBuffer bytes, int depth) {
    constexpr int deepest = 32;  // nesting of indefinite lengths
    if (bytes.getLength() < 2 || (bytes[0] & 0x1F) == 0x1F)
        return false;
    first = bytes[0];
    indefinite = bytes[1] == 0x80;
    unsigned header = 2;
    std::uint64_t size = bytes[1];

    if (indefinite) {  // extends over the elements inside, up to two zero octets
        if (!isConstructed() || depth == deepest)
            return false;
        ZVTASNCBuffer rest = bytes.sub(header, bytes.getLength() - header);
        ZVTASNElement inner;
        while (rest.getLength() >= 2 && !(rest[0] == 0 && rest[1] == 0)) {
            if (!inner.parse(rest, depth + 1))
                return false;
            rest = inner.behind(rest);
        }
        if (rest.getLength() < 2)
            return false;
        // The offset of the two zero octets: content stops before them, length includes them.
        const unsigned end = bytes.getLength() - rest.getLength();
        content = bytes.sub(header, end - header);
        length = end + 2;
        return true;
    }
    if (size > 0x80) {
        const unsigned count = bytes[1] & 0x7F;
        if (count > bytes.getLength() - header)
            return false;
        size = 0;
        for (; header < 2 + count; ++header) {
            // The check in each round keeps size within the buffer, so the shift cannot overflow.
            // 30 82 01 00 gives count 2, size 256 and length 260.
            size = size << 8 | bytes[header];
            if (size > bytes.getLength())
                return false;
        }
    }
    if (size > bytes.getLength() - header)
        return false;
    content = bytes.sub(header, static_cast<unsigned>(size));
    length = header + static_cast<unsigned>(size);
    return true;
}

void ZVTASNWriteHeader(ZVTBuffer& out, unsigned start, unsigned char first) {
    const unsigned size = out.getLength() - start;
    unsigned char header[6] = {first, static_cast<unsigned char>(size)};
    unsigned length = 2;
    if (size >= 0x80) {
        for (int shift = 24; shift >= 0; shift -= 8) {
            // Drops leading zero octets but keeps inner ones: 300 is written as 82 01 2C.
            if (size >> shift != 0)
                header[length++] = static_cast<unsigned char>(size >> shift);
        }
        header[1] = static_cast<unsigned char>(0x80 | (length - 2));
    }
    out.append(length, header);  // makes room
    unsigned char* at = out.getValue() + start;
    // The ranges may overlap, hence memmove.
    std::memmove(at + length, at, size);
    std::memcpy(at, header, length);
}
