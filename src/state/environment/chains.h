/*
 * Collects the settings that steer how a peer's chain is checked. The plain values carry default
 * initializers, so a default-constructed ChainSettings starts with full client and server
 * authentication, no callbacks and the validation service off. Agents are held by shared pointers,
 * so a copy of the struct shares them with the original.
 */
#pragma once

#include "state/environment.h"

// How the peer's chain is judged, and whether by the library or the application.
struct ChainSettings {
    std::uint32_t clientAuthType = ZVT_CLIENT_AUTH_FULL;          // (401)
    std::uint32_t serverAuthType = ZVT_SERVER_AUTH_FULL;          // (410)
    zvt_clientCertCallback clientCertCallback = nullptr;          // (802)
    // The braces make members without initializers of their own start at zero or null instead of
    // an indeterminate value.
    CertValidationCallbackRecord certValidationCallback{};        // (805)
    std::int32_t validationMaxChainLength = 35;                   // (344)
    std::int32_t validationMaxChainAttempts = 10;                 // (345)
    std::int32_t validationStatusCacheSize = 0;                   // (348)
    std::int32_t validationStatusCacheEntryLifetime = 3600;       // s (349)
    bool validationServiceEnable = false;                         // (4033)
    std::int32_t validationServiceMaxThreads = 2;                 // (347)
    zvt_validationDoneCallback validationDoneCallback = nullptr;  // (816)
    std::shared_ptr<ZVTValidationDoneCallbackAgent> validationDoneAgent;
    // Separates "never set" from "set to null", which a null pointer alone cannot tell apart.
    bool peerCertReadyCallbackSet = false;  // (817) true even for a null function
    std::shared_ptr<ZVTPeerCertReadyCallbackAgent> peerCertReadyAgent;

    bool pkixCertValidationMode = false;  // (422)
    ZVTString userInitialPolicySet;       // (270)
    // Kept apart from the text above, so a policy set can be stored while the switch is still off.
    bool userInitialPolicySetEnabled = false;
    bool validateExtendedKeyUsage = false;          // (430)
    bool validateExtendedKeyUsageCritical = false;  // (4008)
    bool allowNonCriticalBasicConstraint = false;   // (432)
    bool allowNonCriticalInhibitAnyPolicy = false;  // (4021)
    bool allowNonCriticalNameConstraints = false;   // (4049)
    bool allowIgnoreSymantecCaPolicy = false;       // (4023)
    bool allowIgnorePkixPolicy = false;             // (4040)
    bool strictBasicConstraint = false;             // (489)
    bool strictEeKeyUsageCheck = false;             // (478)
    bool binaryDnMatching = false;                  // (441)
    bool checkPeerCertChain = false;                // (488)
    bool truncatePeerCertChain = false;             // (4043)
    bool tlsFeaturesExtnEnable = false;             // (4013)
};
