#pragma once

#include <memory>

#include "cms/crypto/factory.h"

class SSLHandle;
class tls13ProtocolProcessor;

// The post-quantum mode of this library. The first exchange of hellos runs a KEM, and its secret encrypts the key shares of the second exchange. So
// an attacker has to break both the lattice and the curve to get the connection's keys.
//
//     ClientHello        marked random, public key of the KEM   ->
//                                                               <-  HelloRetryRequest  marked cookie, ciphertext
//     ClientHello        sealed key share                       ->
//                                                               <-  ServerHello        marked random, sealed key share
//
// To a peer that does not know the marks, this is an ordinary handshake.

class tls13KyberCrypto {
public:
    explicit tls13KyberCrypto(const ZVTKRYAlgorithmFactory* factory);

    ZVTBuffer ciphertext;  // result of the last encapsulate

    ZVTBuffer generateKeyPair();                    // client; returns the public key. Throws ZVTError::invalidPointer under FIPS, which lacks the KEM
    void encapsulate(ZVTASNCBuffer peerPublicKey);  // server
    void decapsulate(ZVTASNCBuffer received);       // client
    ZVTBuffer getSharedSecret() const;              // throws Code::wrongState "bad sequence of calls" if there is none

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

    void makeHandshakeSecrets();  // throws Code::wrongState without a shared secret
    ZVTBuffer seal(ZVTASNCBuffer keyExchange);
    ZVTBuffer open(ZVTASNCBuffer sealedKeyExchange);  // throws Code::cryptoFailed "bad data" if it cannot be opened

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
