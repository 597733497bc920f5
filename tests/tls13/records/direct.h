#pragma once

#include "codec/exceptions.h"
#include "tls13/records/recordprocessor.h"

// Single records, past the flights. Both throw the event of a socket that blocks.

inline tls13PlainRecord readRecord(tls13RecordProcessor& records) {
    if (const std::optional<tls13PlainRecord> record = records.tryRead())
        return *record;
    throw ZVTSSLIOWantReadEventException();
}

inline void writeRecord(tls13RecordProcessor& records, std::uint8_t type, ZVTASNCBuffer content) {
    records.queuedWrite(type, content);
    records.flush();
}
