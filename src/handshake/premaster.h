#pragma once

#include <array>
#include <span>

#include "cms/crypto/key.h"
#include "state/cipherspec.h"
#include "state/forward.h"

// RSA key transport: the client makes 48 bytes, the version it offered and 46 random ones, and enciphers them with the server's key.

constexpr unsigned premasterLength = 48;

ZVTBuffer makePremaster(const SSLHandle& shp);  // marked sensitive

// What a client has enciphered. Always 48 bytes: in place of a bad premaster secret stand random ones, and neither time nor alerts tell which it
// was. The handshake then ends when the Finished messages disagree.
ZVTBuffer decryptPremaster(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted);

// The same for the secret part of a master key of SSL 2.0, which is shorter and carries no version: always `length` bytes.
ZVTBuffer decryptSecret(const SSLHandle& shp, const ZVTKRYKey& privateKey, ZVTASNCBuffer encrypted, unsigned length);

// The version that a premaster secret must carry.
struct PremasterVersion {
    ProtocolVersion offered;
    bool exact;  // else any from SSL 3.0 on will do: old clients put the agreed version here
};

// Replaces `premaster` by the one in a decrypted block, unless the block is wrong anywhere. No branch and no address depends on the bytes.
void takePremaster(std::span<unsigned char, premasterLength> premaster, ZVTASNCBuffer block, PremasterVersion version);
