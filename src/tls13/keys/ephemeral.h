#pragma once

#include <cstdint>

#include "cms/crypto/key.h"

class SSLHandle;
class tls13CryptoProcessor;

// The (EC)DHE half of the key exchange: one key pair of one group at a time.
//
// generateKeyPair and makeSharedSecret throw Code::unsupported if the crypto provider lacks the group, and Code::internal for all other failures,
// including a bad value of the peer.
class tls13CryptoEphemeralKeyExchange {
public:
    static constexpr std::uint32_t noGroup = 0xFFFF;

    explicit tls13CryptoEphemeralKeyExchange(SSLHandle* engine);

    void generateKeyPair(std::uint32_t group);                                                    // replaces the current one: call it once per hello
    void makeSharedSecret(ZVTASNCBuffer peerKeyExchange, tls13CryptoProcessor& cryptoProcessor);  // stores it in the key schedule
    ZVTBuffer getParameters() const;                                                              // this side's key_exchange value
    void forgetKeyPair() { d_keyPair = {}; }                                                      // keeps the group
    std::uint32_t getNamedGroup() const;

private:
    SSLHandle* d_engine;
    ZVTKRYKeyPair d_keyPair;
    std::uint32_t d_namedGroup = noGroup;
};
