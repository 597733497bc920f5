#pragma once

#include <cstdint>

#include "cms/crypto/key.h"

class SSLHandle;
class tls13CryptoProcessor;

// The (EC)DHE half of the key exchange: one key pair of one group at a time.
//
// Code::unsupported means that the crypto provider lacks the group, Code::internal everything else, a bad value of the peer among it.
class tls13CryptoEphemeralKeyExchange {
public:
    static constexpr std::uint32_t noGroup = 0xFFFF;

    explicit tls13CryptoEphemeralKeyExchange(SSLHandle* engine);

    void generateKeyPair(std::uint32_t group);                                                    // replaces the one held: once per hello
    void makeSharedSecret(ZVTASNCBuffer peerKeyExchange, tls13CryptoProcessor& cryptoProcessor);  // into its key schedule
    ZVTBuffer getParameters() const;                                                              // the own key_exchange value
    void forgetKeyPair() { d_keyPair = {}; }                                                      // the group stays
    std::uint32_t getNamedGroup() const;

private:
    SSLHandle* d_engine;
    ZVTKRYKeyPair d_keyPair;
    std::uint32_t d_namedGroup = noGroup;
};
