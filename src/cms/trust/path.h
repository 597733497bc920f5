#pragma once

#include <optional>

#include "cms/trust/validation.h"

// A path as libcrypto found it, with what speaks against it.
struct ZVTCertificatePath {
    struct Finding {
        int status;  // a 575 number
        ZVTASNx509Certificate certificate;
    };
    ZVTASNCertificateContainer certificates;  // the end entity first
    std::optional<Finding> fault;             // ends the search: what follows it in the order of the checks was not looked at
    std::optional<Finding> reservation;       // an unknown critical extension, which the application may know
};

// Looks for a path to one of the validator's trust points, and for another one where an issuer has a namesake. Without judging, only names,
// signatures and CA marks are looked at.
ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging);

// The same without judging, for an own certificate: its path is chosen once and shown for years, so the one that lasts longest is taken.
ZVTCertificatePath zvtFindOwnPath(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate);

// Is the certificate signed over a hash whose collisions can be made at will: MD5, or one of its forerunners?
bool isSignedOverBrokenHash(const ZVTASNx509Certificate& certificate);
