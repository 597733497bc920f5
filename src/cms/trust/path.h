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
    std::optional<Finding> fault;             // the first one; what comes after it was not checked
    std::optional<Finding> reservation;       // an unknown critical extension, which the application may know
};

// Looks for a path to one of the validator's trust points. If the path has a fault, tries other issuers with the same names. If `judging` is false,
// dates, unknown critical extensions, policies and the validator's stricter settings do not count.
ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging);

// Finds the path of our own certificate, as zvtFindPath does without judging. The path is chosen once and presented for years, so this returns the
// one that lasts longest.
ZVTCertificatePath zvtFindOwnPath(const ZVTValidator& validator, const ZVTASNx509Certificate& certificate);

// Whether the certificate's signature uses a hash with practical collisions: MD5, or one of its predecessors.
bool isSignedOverBrokenHash(const ZVTASNx509Certificate& certificate);
