/*
 * Checks, in a process of its own, which cipher suites are reported as missing when OpenSSL cannot
 * load its provider modules.
 */
#include "context/steps.h"

#include <gtest/gtest.h>

#include "catalogue/tables.h"

namespace {

// Runs in a new process, which has not fetched any cipher yet.
TEST(ProviderLimits, NameTheSuitesOfMissingCiphers) {
#if defined(ZVT_EMULATED)
    GTEST_SKIP() << "the emulator starts no further program of its kind";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto askWithoutOldCiphers = [] {
        // Must come before the first use of a cipher, as OpenSSL looks here for modules.
        setenv("OPENSSL_MODULES", "/nowhere", 1);
        const ProviderLimits limits = findProviderLimits(ZVTKRYAlgorithmFactory());
        // Prints 1 for a missing suite, so "10010010" means 0x0005, 0xC007 and 0x010080.
        for (const std::uint32_t suite : {0x0005, 0x000A, 0x002F, 0xC007, 0xCCA8, 0x1303, 0x010080, 0x0700C0})
            std::cerr << contains(limits.missingSuites, suite);
        std::cerr << ' ' << limits.missingVersions << limits.demandsExtendedMasterSecret;
        std::exit(0);
    };
    EXPECT_EXIT(askWithoutOldCiphers(), ::testing::ExitedWithCode(0), "10010010 00");
}

}  // namespace
