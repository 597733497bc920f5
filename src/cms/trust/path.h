#pragma once

#include <optional>

#include "cms/trust/validation.h"

// A path found by libcrypto, with its faults.
struct ZVTCertificatePath {
    struct Finding {
        int status;  // a 575... code
        ZVTASNx509Certificate certificate;
    };
    ZVTASNCertificateContainer certificates;  // the end entity first
    std::optional<Finding> fault;             // ends the search: later checks were not made
    std::optional<Finding> reservation;       // an unknown critical extension, which the application may know
};

// Looks for a path to one of the validator's trust points, and for another one if an issuer has a namesake. Without judging, checks only names,
// signatures and CA marks.
ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging);

// The same without judging, for our own certificate. Its path is chosen once and presented for years, so this returns the one that lasts longest.
ZVTCertificatePath zvtFindOwnPath(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate);

// Whether the certificate's signature uses a hash with practical collisions: MD5, or one of its predecessors.
bool isSignedOverBrokenHash(const ZVTASNx509Certificate& certificate);
