#pragma once

#include <initializer_list>
#include <span>

#include "cms/base/buffer.h"
#include "cms/base/library.h"

// libcrypto's FIPS provider has its own library context, without any other provider that computes. So no foreign algorithm or random generator can be
// used there by mistake, and environments without FIPS mode are not affected.

// Loads the provider, unless it is loaded already, with the settings that `openssl fipsinstall` has written. Throws notSupported if there is none or
// it fails its tests; the next call tries again.
void loadFipsProvider();
bool isFipsProviderLoaded();
// Whether the provider makes an additional check, such as those that `openssl fipsinstall -pedantic` enables. `name` is the provider's parameter for
// the check. Call this only after the provider has been loaded.
bool isFipsSwitchOn(const char* name);
OSSL_LIB_CTX* cryptoLibrary(bool fips);  // with fips, only after the provider has been loaded

// Key derivations by the FIPS provider. `hash` is libcrypto's name of the hash function.
ZVTBuffer fipsExtractHKDF(const char* hash, ZVTASNCBuffer salt, ZVTASNCBuffer secret, unsigned hashLength);
ZVTBuffer fipsExpandHKDF(const char* hash, ZVTASNCBuffer secret, ZVTASNCBuffer info, unsigned length);
void fipsComputePRF(const char* hash, ZVTASNCBuffer secret, std::initializer_list<ZVTASNCBuffer> seeds, std::span<unsigned char> out);  // TLS 1.2
