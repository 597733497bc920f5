#pragma once

#include <cstdint>

#include "catalogue/ciphersuite.h"

struct SecureSocSettings;

// What the environment's provider lacks of the library's abilities, and what it demands. Queried once, right after the provider is attached.
struct ProviderLimits {
    std::uint32_t missingVersions = 0;  // a mask
    CipherSpecList missingSuites;
    bool demandsExtendedMasterSecret = false;  // before TLS 1.3

    void applyTo(SecureSocSettings& settings) const;  // call this before each hello: the application may have set lists since
};
