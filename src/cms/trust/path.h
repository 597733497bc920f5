#pragma once

#include <vector>

#include "cms/trust/validation.h"

// A path as libcrypto found it, with all that it had to say about it.
struct ZVTCertificatePath {
    struct Finding {
        int status;  // a 575 number
        ZVTASNx509Certificate certificate;
    };
    ZVTASNCertificateContainer certificates;  // the end entity first
    std::vector<Finding> findings;
};

// Looks for a path to one of the validator's trust points. Without judging, only names, signatures and CA marks are looked at.
ZVTCertificatePath zvtFindPath(const ZVTValidator& validator, const ZVTASNx509Certificate& endEntity, const ZVTASNCertificateContainer* helpers,
                               bool judging);
