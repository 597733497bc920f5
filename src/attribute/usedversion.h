/*
 * Translates the engine's major and minor version into the constant and the word that applications
 * see, by taking the first matching row of a table.
 */
#pragma once

#include "state/handle.h"
#include "zvtssl.h"

// The protocol version of a connection as applications see it: a value of ZVT_PROTOCOL_USED, and a word of ZVT_CONNECT_SEC_TYPE.
struct UsedVersion {
    int value;
    const char* word;
};

inline UsedVersion getUsedVersion(const SSLHandle& engine) {
    constexpr int anyOther = -1;
    static constexpr struct {
        int major, minor;
        UsedVersion names;
    } versions[] = {
        {2, anyOther, {ZVT_PROTOCOL_USED_SSLV2, "SSLV2"}}, {3, 4, {ZVT_PROTOCOL_USED_TLSV13, "TLSV13"}},
        {3, 3, {ZVT_PROTOCOL_USED_TLSV12, "TLSV12"}},      {3, 2, {ZVT_PROTOCOL_USED_TLSV11, "TLSV11"}},
        {3, 1, {ZVT_PROTOCOL_USED_TLSV1, "TLSV0"}},        {3, anyOther, {ZVT_PROTOCOL_USED_SSLV3, "SSLV3"}},
        {1, 2, {ZVT_PROTOCOL_USED_DTLSV12, "DTLSV12"}},    {1, 0, {ZVT_PROTOCOL_USED_DTLSV10, "DTLSV10"}},
    };
    // A row with anyOther matches on the major number alone, so the one for 3 must stay below the
    // exact rows: 3.3 gives TLSV12, while 3.0 and an unlisted 3.5 both reach SSLV3. 1.1 matches
    // nothing and is UNDEFINED.
    for (const auto& row : versions) {
        if (engine.version.major == row.major && (row.minor == anyOther || engine.version.minor == row.minor))
            return row.names;
    }
    return {ZVT_NULL, "UNDEFINED"};
}
