#pragma once

#include "codec/exceptions.h"
#include "tls13/records/recordprocessor.h"

// Single records, without the handshake flights. Both functions throw the event of a blocked socket.

inline tls13PlainRecord readRecord(tls13RecordProcessor& records) {
    if (const std::optional<tls13PlainRecord> record = records.tryRead())
        return *record;
    throw ZVTSSLIOWantReadEventException();
}

inline void writeRecord(tls13RecordProcessor& records, std::uint8_t type, ZVTASNCBuffer content) {
    records.queuedWrite(type, content);
    records.flush();
}
