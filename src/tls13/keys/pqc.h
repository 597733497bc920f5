#pragma once

#include <memory>

#include "cms/crypto/factory.h"

class SSLHandle;
class tls13ProtocolProcessor;

// The post-quantum mode of this library. A KEM runs in the first exchange of hellos, and its secret seals the key shares of the second one:
// whoever wants the keys of the connection has to break both the lattice and the curve.
//
//     ClientHello        marked random, public key of the KEM   ->
//                                                               <-  HelloRetryRequest  marked cookie, ciphertext
//     ClientHello        sealed key share                       ->
//                                                               <-  ServerHello        marked random, sealed key share
//
// A peer that does not know the marks sees an ordinary handshake.

class tls13KyberCrypto {
public:
    explicit tls13KyberCrypto(const ZVTKRYAlgorithmFactory* factory);

    ZVTBuffer ciphertext;  // of the last encapsulate

    ZVTBuffer generateKeyPair();                    // client; answers the public key. ZVTError::invalidPointer under FIPS, which lacks the KEM
    void encapsulate(ZVTASNCBuffer peerPublicKey);  // server
    void decapsulate(ZVTASNCBuffer received);       // client
    ZVTBuffer getSharedSecret() const;              // Code::wrongState "bad sequence of calls" when there is none

private:
    const ZVTKRYAlgorithmFactory* d_factory;
    std::unique_ptr<ZVTKRYKEMAlgorithm> d_keyPair, d_encapsulation;

    std::unique_ptr<ZVTKRYKEMAlgorithm> makeKEM() const;
};

class tls13CryptoPQCKeySchedule {
public:
    tls13CryptoPQCKeySchedule(tls13ProtocolProcessor* owner, SSLHandle* engine);

    ZVTBuffer sharedSecret;  // of the KEM
    ZVTBuffer clientSecret, serverSecret;

    void makeHandshakeSecrets();  // Code::wrongState without a shared secret
    ZVTBuffer seal(ZVTASNCBuffer keyExchange);
    ZVTBuffer open(ZVTASNCBuffer sealedKeyExchange);  // Code::cryptoFailed "bad data" for what does not open

private:
    tls13ProtocolProcessor* d_owner;
    SSLHandle* d_engine;
};

class tls13PQCCryptoProcessor {
public:
    tls13PQCCryptoProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine);

    tls13KyberCrypto kyber;
    tls13CryptoPQCKeySchedule keySchedule;
};
