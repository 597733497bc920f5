#pragma once

#include <array>
#include <span>

#include "cms/crypto/key.h"
#include "state/cipherspec.h"
#include "state/forward.h"

// RSA key transport: the client creates 48 bytes, the version it has offered and 46 random ones, and encrypts them with the server's key.

constexpr unsigned premasterLength = 48;

ZVTBuffer makePremaster(const SSLHandle& shp);  // marked sensitive

// Decrypts the client's premaster secret. Always returns 48 bytes: a bad secret is replaced by random bytes, and neither timing nor alerts reveal
// that. The handshake then fails because the Finished messages do not match.
ZVTBuffer decryptPremaster(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted);

// Decrypts the secret part of an SSL 2.0 master key, and hides a bad one in the same way. Always returns `length` bytes; no version is among them.
ZVTBuffer decryptSecret(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted, unsigned length);

// The version that a premaster secret must contain.
struct PremasterVersion {
    ProtocolVersion offered;
    bool exact;  // otherwise any version from SSL 3.0 on is accepted: old clients write the agreed version here
};

// Replaces `premaster` with the secret in a decrypted block, unless the block is wrong in any way. No branch and no address depends on the bytes.
void takePremaster(std::span<unsigned char, premasterLength> premaster, ZVTASNCBuffer block, PremasterVersion version);
