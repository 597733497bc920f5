#pragma once

#include <cstdint>

#include "catalogue/ciphersuite.h"

struct SecureSocSettings;

// Where the provider of an environment stops short of what the library knows, and what it demands. Asked once, right after it was attached.
struct ProviderLimits {
    std::uint32_t missingVersions = 0;  // a mask
    CipherSpecList missingSuites;
    bool demandsExtendedMasterSecret = false;  // before TLS 1.3

    void applyTo(SecureSocSettings& settings) const;  // due before each hello: the application may have set lists since
};
