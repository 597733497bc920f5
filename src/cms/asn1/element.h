#pragma once

#include "cms/base/buffer.h"

// Finds the limits of one encoded element. No other code decodes lengths.
struct ZVTASNElement {
    unsigned char first = 0;  // the identifier octet
    bool indefinite = false;
    ZVTASNCBuffer content;
    unsigned length = 0;  // of the whole element

    // Reads the element at the start of the bytes; false if there is no complete one. Only one-octet identifiers are supported.
    bool parse(ZVTASNCBuffer bytes) { return parse(bytes, 0); }

    bool isConstructed() const { return (first & 0x20) != 0; }
    ZVTASNCBuffer behind(ZVTASNCBuffer bytes) const { return bytes.sub(length, bytes.getLength() - length); }

private:
    bool parse(ZVTASNCBuffer bytes, int depth);
};

// Inserts identifier and length octets before the content, which starts at `start` and ends the buffer.
void ZVTASNWriteHeader(ZVTBuffer& out, unsigned start, unsigned char first);
