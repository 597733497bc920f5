#pragma once

#include <vector>

#include "codec/numbers.h"
#include "codec/stream/fields.h"

// Splits a sequence of plain records, for the tests and fuzz targets of their contents.

struct PlainRecord {
    unsigned type;
    ZVTFastBuffer fragment;
};

enum class Framing { stream = 2, datagram = 10 };  // the bytes between a record's type and its length

// Returns the complete records.
inline std::vector<PlainRecord> recordsIn(ZVTASNCBuffer bytes, Framing framing = Framing::stream) {
    std::vector<PlainRecord> records;
    zvtsslData in(bytes);
    try {
        while (in.getRemaining() != 0) {
            zvtsslDissector_8Bits type;
            zvtsslDissector_Opaque between(static_cast<unsigned>(framing));
            zvtsslDissector_Length2ByteVector fragment;
            type.decode(in);
            between.decode(in);
            fragment.decode(in);
            records.push_back({type.get(), std::move(fragment.value)});
        }
    } catch (const ZVTException&) {
    }
    return records;
}

inline ZVTFastBuffer handshakeBytesIn(ZVTASNCBuffer stream) {
    ZVTFastBuffer messages;
    for (const PlainRecord& record : recordsIn(stream))
        if (record.type == ContentType::handshake)
            messages.append(record.fragment);
    return messages;
}
