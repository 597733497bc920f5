#pragma once

#include "cms/base/buffer.h"

// Where one encoded element begins and ends. This is the only place that reads identifier and length octets.
struct ZVTASNElement {
    unsigned char first = 0;  // the identifier octet
    bool indefinite = false;
    ZVTASNCBuffer content;
    unsigned length = 0;  // of the whole element

    // The element at the start of the bytes; false when there is no complete one. Identifiers have one octet.
    bool parse(ZVTASNCBuffer bytes) { return parse(bytes, 0); }

    bool isConstructed() const { return (first & 0x20) != 0; }
    ZVTASNCBuffer behind(ZVTASNCBuffer bytes) const { return bytes.sub(length, bytes.getLength() - length); }

private:
    bool parse(ZVTASNCBuffer bytes, int depth);
};

// Puts identifier and length octets before the content that begins at `start` and ends the buffer.
void ZVTASNWriteHeader(ZVTBuffer& out, unsigned start, unsigned char first);
