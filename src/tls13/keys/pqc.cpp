/*
 * Runs a Kyber KEM between client and server and turns its shared secret into two secrets, one for
 * each direction, that encrypt key shares with AES-GCM. The client calls generateKeyPair and later
 * decapsulate, the server encapsulate, and getSharedSecret then reads the result on either side.
 * That value has to be in the key schedule's sharedSecret before makeHandshakeSecrets runs, which
 * in turn has to run before seal and open. Each side seals with its own secret and opens with the
 * peer's.
 */
#include "tls13/keys/pqc.h"

#include "cms/base/trace.h"
#include "cms/crypto/utility.h"
#include "codec/codes.h"
#include "codec/exceptions.h"
#include "record/keys.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/protocolprocessor.h"
#include "tls13/records/recordprocessor.h"

namespace {

constexpr int parameterSet = 1024;
// A sealed key share starts with the IV, and open splits it at ivLength, so both peers must agree
// on this number. A key of 32 bytes selects AES-256, whatever cipher the connection itself uses.
constexpr unsigned ivLength = 12, keyLength = 32;
constexpr std::string_view associatedData = "zvt8 key sharing";  // both sides need the same 16 bytes; they are not secret

[[noreturn]] void refuseSequence() {
    throwError<ZVTSSLException>(Code::wrongState, "bad sequence of calls");
}
ZVTKRYKey makeSealingKey(ZVTASNCBuffer secret) {
    return {ZVTKRYKey::secretKey, ZVTKRYKey::AES, ZVTKRYKey::raw, secret.sub(0, keyLength)};
}

}  // namespace

// ---- The KEM ----

tls13KyberCrypto::tls13KyberCrypto(const ZVTKRYAlgorithmFactory* factory)
    : d_factory(factory != nullptr ? factory : ZVTKRYUtility::getDefaultAlgorithmFactory()) {}

// Makes a new object for each exchange. The check for null is done here, so the callers can use
// the result at once.
std::unique_ptr<ZVTKRYKEMAlgorithm> tls13KyberCrypto::makeKEM() const {
    std::unique_ptr<ZVTKRYKEMAlgorithm> kem = d_factory->make_Kyber_KEMAlgorithm(ZVTASNKyberParms(parameterSet));
    if (!kem)
        throwError(ZVTError::invalidPointer, "Attempting to use invalid object pointer");
    return kem;
}

// The private half stays in d_keyPair until decapsulate needs it. A second call replaces the pair,
// and a ciphertext for the earlier public key then no longer fits.
ZVTBuffer tls13KyberCrypto::generateKeyPair() {
    d_keyPair = makeKEM();
    return d_keyPair->getPublicKey().getKeyBlob();
}

// The KEM object is kept after the call because getSharedSecret reads the secret from it. The peer
// needs the ciphertext to get the same secret.
void tls13KyberCrypto::encapsulate(ZVTASNCBuffer peerPublicKey) {
    d_encapsulation = makeKEM();
    ciphertext = d_encapsulation->encapsulate(ZVTKRYKey(ZVTKRYKey::publicKey, ZVTKRYKey::KEM, ZVTKRYKey::rawKEM, peerPublicKey));
}

void tls13KyberCrypto::decapsulate(ZVTASNCBuffer received) {
    if (!d_keyPair)
        refuseSequence();
    d_keyPair->decapsulate(received);
}

ZVTBuffer tls13KyberCrypto::getSharedSecret() const {
    // An encapsulation takes precedence over a key pair, so an object that has done both returns
    // the secret of the encapsulation.
    const ZVTKRYKEMAlgorithm* const kem = d_encapsulation ? d_encapsulation.get() : d_keyPair.get();
    if (kem == nullptr)
        refuseSequence();
    ZVTBuffer secret = kem->getSharedSecret().getKeyBlob();
    secret.setSensitiveData();
    return secret;
}

// ---- Secrets and sealed key shares ----

tls13CryptoPQCKeySchedule::tls13CryptoPQCKeySchedule(tls13ProtocolProcessor* owner, SSLHandle* engine) : d_owner(owner), d_engine(engine) {
    sharedSecret.setSensitiveData();
}

// Follows the key schedule of TLS 1.3, with the KEM's secret where the Diffie-Hellman secret would
// be. The crypto processor must already have its cipher suite, which determines the hash and its
// length.
void tls13CryptoPQCKeySchedule::makeHandshakeSecrets() {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13CryptoPQCKeySchedule::makeHandshakeSecrets");
    tls13CryptoProcessor& crypto = *d_owner->d_cryptoProcessor;
    if (sharedSecret.empty())
        refuseSequence();
    const auto extract = [&](ZVTASNCBuffer salt, ZVTASNCBuffer input) {
        return tls13CryptoHKDF::extract(crypto.cipherSuite.hashKind, salt, input, crypto.algorithmFactory);
    };
    // Always uses the early secret of a handshake without a ticket: the client cannot know yet whether the server will accept its ticket.
    ZVTBuffer noTicket;
    noTicket.resize(crypto.cipherSuite.hashLength);
    const tls13CryptoHKDF secret = extract(extract({}, noTicket).deriveSecret("derived"), sharedSecret);
    // Both sides hash everything before the second ClientHello, which the server has already recorded.
    const ZVTFastBuffer messages = d_owner->getRecordProcessor()->transcript.getBinderHSTraffic(d_engine->isServer);
    // The labels differ, so the two directions get different keys from the same secret and the
    // same messages.
    clientSecret = secret.deriveSecret("c hs yrlpqc", messages);
    serverSecret = secret.deriveSecret("s hs yrlpqc", messages);
}

ZVTBuffer tls13CryptoPQCKeySchedule::seal(ZVTASNCBuffer keyExchange) {
    const ZVTKRYKey key = makeSealingKey(d_engine->isServer ? serverSecret : clientSecret);
    // The buffer holds just the IV while it is passed to the encryption, so the text must be
    // appended afterwards. The IV is random for each call and travels in front, since the peer has
    // no other way to learn it.
    ZVTBuffer sealed = d_owner->d_cryptoProcessor->genPublicRandomBytes(ivLength);
    const ZVTBuffer text = ZVTKRYUtility::encryptData_AESGCM(key, sealed, ZVTASNCBuffer(associatedData), keyExchange);
    sealed.append(ZVTASNCBuffer(text));
    return sealed;
}

ZVTBuffer tls13CryptoPQCKeySchedule::open(ZVTASNCBuffer sealed) {
    // A ZVTException from the key, the split or the decryption is replaced, so the caller sees one
    // error for all of them.
    try {
        const ZVTKRYKey key = makeSealingKey(d_engine->isServer ? clientSecret : serverSecret);
        const ZVTASNCBuffer iv = sealed.sub(0, ivLength), text = sealed.sub(ivLength, sealed.getLength() - ivLength);
        return ZVTKRYUtility::decryptData_AESGCM(key, iv, ZVTASNCBuffer(associatedData), text);
    } catch (const ZVTException&) {
        throwError<ZVTSSLException>(Code::cryptoFailed, "bad data");
    }
}

// Both members keep pointers to what they are given here, so the owner and the engine must outlive
// this object.
tls13PQCCryptoProcessor::tls13PQCCryptoProcessor(tls13ProtocolProcessor* owner, SSLHandle* engine)
    : kyber(&getAlgorithmFactory(*engine)), keySchedule(owner, engine) {
    const TraceFunctionGuard trace(ZVTTraceMask::library, "tls13PQCCryptoProcessor::tls13PQCCryptoProcessor");
}
