#pragma once

#include <cstdint>

#include "state/handle.h"

// The cipher suites of a connection: what it offers, and what it chooses from a peer's offer. An offer is the content of a cipher_suites field.
// Functions that choose return the suite, or -1.

ZVTBuffer ssl_GetV3CipherSuite(SSLHandle& shp);      // permanently restricts the lists to the enabled versions; throws if nothing is left
ZVTBuffer ssl_GetV3CipherSuiteInV2(SSLHandle& shp);  // like ssl_GetV3CipherSuite, but with three-byte entries, for a hello in SSLv2 format
// The signalling values at the start of the offer. ssl_GetV3SpecialCipherSuite is for the TLS 1.3 hello, and returns none unless an older TLS version
// is enabled.
ZVTBuffer ssl_GetV3SpecialCipherSuite(const SSLHandle& shp);
ZVTBuffer getSignallingSuites(const SSLHandle& shp);
bool ssl_GetHaveECCCipherSuite(const SSLHandle& shp);

int ssl_SelectV3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer);
int ssl_SelectV3CipherFromV2(const SSLHandle& shp, ZVTASNCBuffer offer);  // for an offer with three-byte entries
int ssl_SelectV2Cipher(const SSLHandle& shp, ZVTASNCBuffer offer);        // for an offer with three-byte entries
int ssl_Select_RSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer);   // only suites that a key of this type can serve
int ssl_Select_DSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer);
int ssl_Select_ECDSA_V3Cipher(const SSLHandle& shp, ZVTASNCBuffer offer);

bool GetIsV3CipherIncluded(std::uint32_t suite, ZVTASNCBuffer offer);  // false for an offer of odd length
