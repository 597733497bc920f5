// The post-quantum share: a public key in the ClientHello, its ciphertext in the HelloRetryRequest.

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "tls13/extensions/processors.h"
#include "tls13/keys/pqc.h"

namespace {

// Returns false if the KEM finds the peer's value malformed.
template <class Step>
bool isTakenByKEM(Step step) {
    // Only badPeerKey becomes false, so that the caller can answer with an alert about the peer's
    // value. Other KEM errors are rethrown, because they do not show that the peer's value is at
    // fault.
    try {
        step();
        return true;
    } catch (const ZVTKRYException& failure) {
        if (failure.getError() != ZVTError::badPeerKey)
            throw;
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return false;
    }
}
}  // namespace

void tls13ClientHelloPQCKeyShare::encode(TLSV13SingleExtension& extension) {
    if (!settings().pqcDemoEnable)
        return;
    TLSV13Extension_PQCKeyShare share;
    // The key pair must stay in this `kyber` object: when the HelloRetryRequest arrives,
    // decapsulate is given only the ciphertext and needs the private key from here.
    share.key_exchange.setValue(owner.getHellos().pqcCryptoProcessor.kyber.generateKeyPair());
    write(extension, share);
}

void tls13ClientHelloPQCKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto share = read<TLSV13Extension_PQCKeyShare>(extension);
    // The server encapsulates as soon as it reads the share. Ciphertext and shared secret wait in
    // `kyber` until tls13HelloRetryPQCKeyShare::encode collects them.
    if (!isTakenByKEM([&] { owner.getHellos().pqcCryptoProcessor.kyber.encapsulate(share.key_exchange.getValue()); }))
        refuse(Alert::illegalParameter, Code::badMessage);
    present = true;
}

void tls13HelloRetryPQCKeyShare::encode(TLSV13SingleExtension& extension) {
    if (!settings().pqcDemoNegotiated)
        return;
    tls13PQCCryptoProcessor& processor = owner.getHellos().pqcCryptoProcessor;
    // The server hands the secret to the key schedule when it builds the HelloRetryRequest, and
    // the client does so when it reads that message, so both have it from the same point of the
    // handshake.
    processor.keySchedule.sharedSecret = processor.kyber.getSharedSecret();
    TLSV13Extension_PQCKeyShare share;
    share.key_exchange.setValue(processor.kyber.ciphertext);
    write(extension, share);
}

void tls13HelloRetryPQCKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto share = read<TLSV13Extension_PQCKeyShare>(extension);
    // Outside the post-quantum mode, the share is parsed but not used. The mode must therefore be
    // settled before this call, which is why tls13HelloRetryRequestExtns::decode reads the cookie
    // first.
    if (settings().pqcDemoNegotiated) {
        tls13PQCCryptoProcessor& processor = owner.getHellos().pqcCryptoProcessor;
        if (!isTakenByKEM([&] { processor.kyber.decapsulate(share.key_exchange.getValue()); }))
            refuse(Alert::illegalParameter, Code::badMessage);
        processor.keySchedule.sharedSecret = processor.kyber.getSharedSecret();
    }
    present = true;
}
