#pragma once

#include "state/environment.h"

// What hellos offer and demand, and renegotiation.
struct HelloSettings {
    bool strictClientVersionCheck = false;  // (468)
    bool fallbackScsvClient = false;        // (496)
    bool fallbackScsvServer = false;        // (495)
    bool tlsv13MiddleboxMode = true;        // (4034)
    // The digits after the keyword ZVT_CLIENTHELLOVERSIONTOLERANCE of ZVT_USER_ENVPTR; "302" offers version 3.2 regardless of the enabled versions.
    ZVTString clientHelloVersionOverride;
    bool clientDeflateEnable = false;              // (444, 469)
    bool serverDeflateEnable = false;              // (470, inverse of 445)
    bool certReqDnListEnable = true;               // (457)
    bool certStatusRequestEnable = false;          // (440)
    bool multipleCertStatusRequestEnable = false;  // (479)
    bool paddingExtensionEnable = false;           // (487)
    std::int32_t maxFragmentSize = 0;              // 0 none, else 512 to 4096 (321)
    std::int32_t extendedRandomSize = 0;           // (322, 323)
    bool extendedRandomCritical = false;           // (322 clears it, 323 sets it)

    bool allowRenegotiation = false;              // (446, inverse of 442)
    bool allowAbbreviatedRenegotiation = false;   // (443)
    bool allowOnlyExtendedRenegotiation = true;   // (447)
    bool renegotiationIndicationEnable = true;    // (448)
    bool renegotiationIndicationScsv = true;      // (449)
    bool renegotiationIndicationRiExtn = false;   // (450)
    bool renegotiationCriticalClient = false;     // (451)
    bool renegotiationCriticalServer = false;     // (452)
    bool renegotiationPeerIdentityCheck = false;  // (453)
    std::int32_t retiredProtocolLimit = 10;       // how often a connection may change its version
};
