/*
 * Holds the limits for the size and padding of records and the switches that restrict how much one
 * key protects; by default the restrictions are off.
 */
#pragma once

#include "state/environment.h"

// What a record holds, and how much a key may protect.
struct RecordSettings {
    // 131072 bytes are 128 KiB, as much as eight full TLS records of 16384 bytes.
    std::int32_t maxSslMessageSize = 131072;                             // (320)
    std::int32_t cbcProtectionMethod = 0;                                // (329)
    std::int32_t paddingCheckProtectMaxSize = 0;                         // (350)
    std::int32_t paddingProtectMaxSize = 0;                              // (351)
    // Three independent flags: nothing in this struct keeps two of them from being true at once.
    bool paddingSmart = false, paddingMax = false, paddingFlip = false;  // keywords of ZVT_USER_ENVPTR
    bool strictCbcPadBytes = true;                                       // (471)
    bool strictCbcPadBytesSsl = false;                                   // (472)
    bool specialRecordCoalesce = false;                                  // (419)
    bool enforceRc4Restriction = false;                                  // (482)
    bool enforceGcmRestriction = false;                                  // (498)
    bool enforceGcmRestrictionEx = false;                                // (4024)
    bool enforceTdeaRestriction = false;                                 // (463)
};
