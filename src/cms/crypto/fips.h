#pragma once

#include <initializer_list>
#include <span>

#include "cms/base/buffer.h"
#include "cms/base/library.h"

// libcrypto's FIPS provider lives in a library context of its own, in which nothing else computes: no algorithm and no random generator of
// another provider can slip in there, and environments without FIPS mode never meet it.

// Loads the provider, unless that has been done, with the settings that `openssl fipsinstall` has written. Throws notSupported where there is none or
// it fails its tests; what has been mended since counts at the next call.
void loadFipsProvider();
bool isFipsProviderLoaded();
// One of the checks beyond the usual ones, which `openssl fipsinstall -pedantic` switches on, by the name of the provider's parameter for it.
bool isFipsSwitchOn(const char* name);
OSSL_LIB_CTX* cryptoLibrary(bool fips);  // with fips, only after the provider has been loaded

// Key derivations as the provider makes them. hash: as libcrypto calls it.
ZVTBuffer fipsExtractHKDF(const char* hash, ZVTASNCBuffer salt, ZVTASNCBuffer secret, unsigned hashLength);
ZVTBuffer fipsExpandHKDF(const char* hash, ZVTASNCBuffer secret, ZVTASNCBuffer info, unsigned length);
void fipsComputePRF(const char* hash, ZVTASNCBuffer secret, std::initializer_list<ZVTASNCBuffer> seeds, std::span<unsigned char> out);  // TLS 1.2
