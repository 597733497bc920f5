/*
 * Holds the algorithm choices of one environment: lists of signature algorithms, schemes and
 * groups, mode switches, and parameters for Diffie-Hellman, DSS and pre-shared keys. It is plain
 * data without checks of its own; EnvironmentHandle creates and owns it, and its constructor
 * completes the defaults given here.
 */
#pragma once

#include <optional>

#include "catalogue/groups.h"
#include "catalogue/signatures.h"
#include "cms/asn1/structures.h"
#include "state/environment.h"

// Which algorithms a handshake may use, and this side's own parameters.
struct AlgorithmSettings {
    // Of these two, EnvironmentHandle's constructor fills only sigAlgAllowedList; sigAlgList keeps
    // what its own type starts with.
    ZVTSigAlgList sigAlgList, sigAlgAllowedList;                           // (245, 284)
    ZVTTLSV13SignatureSchemeList sigSchemes, sigSchemesAllowed;            // (2001, 2002)
    ZVTTLSV13SignatureSchemeCertificateList sigSchemesCert;                // (2003)
    ZVTTLSV13SignatureSchemeCertificateAllowedList sigSchemesCertAllowed;  // (2004)
    ZVTTLSV13SupportedGroupsList supportedGroups, supportedGroupsAllowed;  // (2005, 2006)
    bool strictSigAlg = false;                                             // (466)
    bool allowRsaPssCertificates = false;                                  // (4010)
    bool allowSha3Certificates = false;                                    // (4015)

    std::uint32_t fipsModeProcessing = ZVT_FIPS_MODE_PROCESSING_OFF;        // (415)
    std::uint32_t sslFipsMode = ZVT_SSL_FIPS_MODE_PROCESSING_OFF;           // (420)
    std::uint32_t qorFipsMode = 0;                                          // 0: not set (421)
    bool suiteBMode = false, suiteB128Mode = false, suiteB192Mode = false;  // (454 to 456)
    bool nistSp800131aMode = false;                                         // (477)

    ZVTString dhParamsLabel, dssParamsLabel, preSharedKeyLabel;  // (285, 286, 287)
    // Empty means that no parameters are stored, which a default-made object could not show.
    std::optional<ZVTASNDHParms> dhParams;
    std::optional<ZVTASNDssParms> dssParams;
    bool dhParamsEphemeral = false;           // (4009)
    std::int32_t dhParamsMinimumBits = 2048;  // (342)
    // EnvironmentHandle's constructor does the marking, so a settings object made elsewhere would
    // need its own.
    ZVTBuffer preSharedKey;                   // marked sensitive
    std::int32_t minPreSharedKeyLength = 16;
};
