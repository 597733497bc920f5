/*
 * Fits the settings to the provider in place: removes the suites it lacks from each protocol's
 * list, and turns on the extended master secret if demanded.
 */
#include "state/providerlimits.h"

#include "catalogue/tables.h"
#include "state/settings.h"

void ProviderLimits::applyTo(SecureSocSettings& settings) const {
    for (unsigned i = 0; i < cipherProtocolCount && !missingSuites.empty(); ++i)  // an ordinary provider lacks none
        std::erase_if(settings.cipherSuite[static_cast<CipherProtocol>(i)], [&](std::uint32_t suite) { return contains(missingSuites, suite); });
    if (demandsExtendedMasterSecret)
        settings.emsClientEnable = settings.emsServerEnable = settings.emsCritical = true;
}
