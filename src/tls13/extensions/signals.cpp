// Extensions with little inside: cookie, padding, post_handshake_auth, and the share of the post-quantum mode.

#include "cms/base/trace.h"
#include "codec/codes.h"
#include "tls13/extensions/processors.h"
#include "tls13/keys/cryptoprocessor.h"
#include "tls13/keys/pqc.h"

namespace {

// False when the KEM finds the peer's value malformed.
template <class Step>
bool isTakenByKEM(Step step) {
    try {
        step();
        return true;
    } catch (const ZVTKRYException& failure) {
        // Only a malformed value of the peer becomes false, which the callers answer with
        // illegal_parameter. Other failures pass through, so that a local problem is not blamed on
        // the peer.
        if (failure.getError() != ZVTError::badPeerKey)
            throw;
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        return false;
    }
}
}  // namespace

// ---- cookie: a server that takes part in the post-quantum mode marks it ----

void tls13Cookie::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_Cookie cookie;
    if (!connection.isServer) {
        // Reading the flag also clears it, so a received cookie is echoed once. A first
        // ClientHello has no cookie pending and leaves here.
        if (!std::exchange(owner.getHellos().cookiePending, false))
            return;
        cookie.cookie.setValue(owner.getHellos().cookie);
    } else {
        TLSV13Random random;
        // The cookie has the form of a hello random, because the client's decode checks for that
        // length and then for the mark. The crypto processor must exist by now.
        owner.d_cryptoProcessor->genHelloRandom(random);
        cookie.cookie.setValue(random.getValue());
    }
    write(extension, cookie);
}

void tls13Cookie::decode(TLSV13SingleExtension& extension) {
    const auto cookie = read<TLSV13Extension_Cookie>(extension, "Extn type was not a cookie type.");
    owner.getHellos().cookie = cookie.cookie.getValue();
    // Tells the next encode on the client that there is a cookie to echo.
    owner.getHellos().cookiePending = true;
    // The length is compared first, so isRandomMarked sees only values as long as a hello random.
    // Other cookies are simply echoed. tls13HelloRetryPQCKeyShare::decode reads the flag that is
    // set here, so the cookie has to be decoded before that share for its mark to count.
    if (settings().pqcDemoEnable && owner.getHellos().cookie.getLength() == helloRandomLength &&
        owner.d_cryptoProcessor->randomMASH.isRandomMarked(owner.getHellos().cookie))
        settings().pqcDemoNegotiated = true;
    present = true;
}

// ---- padding: some servers fail on hellos of 256 to 511 bytes ----

void tls13Padding::encode(TLSV13SingleExtension& extension) {
    if (!environment().paddingExtensionEnable)
        return;
    // A ZVTException here does not stop the handshake: it is traced, and the hello goes out
    // without padding.
    try {
        write(extension, SSLV3Extension_PADDING(connection.paddingLength));
    } catch (const ZVTException& notNeeded) {
        notNeeded.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
    }
}

void tls13Padding::decode(TLSV13SingleExtension& extension) {
    demandServer("Clients cannot decode clienthello padding extns");
    try {
        read<SSLV3Extension_PADDING>(extension, "Extn type was not a padding type.");
    } catch (const zvtsslDissectorException& failure) {
        failure.trace(ZVTTraceMask::library, *ZVTTrace::s_defaultTracePtr);
        // Bad padding is accepted only if the dissector reports exactly the padding error and this
        // side has the padding extension switched off. With the extension enabled, or with another
        // dissector error, the peer gets decode_error.
        const bool isTolerated = failure.getError() == ZVTSSLPROTOCOLDISSECTOR_ERROR_PADDING && !environment().paddingExtensionEnable;
        traceMessage(isTolerated ? "PADDING Not valid" : "PADDING Not correct");
        if (!isTolerated)
            refuse(Alert::decodeError, Code::badMessage);
    }
    present = true;
}

// ---- post_handshake_auth ----

void tls13ClientHelloPostHandshakeAuth::encode(TLSV13SingleExtension& extension) {
    demandClient("isServer");
    // The extension has no content. Its presence alone states that the client is willing.
    write(extension, TLSV13Extension_PostHandshakeAuth());
}

void tls13ClientHelloPostHandshakeAuth::decode(TLSV13SingleExtension& extension) {
    demandServer("!isServer");
    // The result is dropped on purpose: reading only checks the form.
    read<TLSV13Extension_PostHandshakeAuth>(extension, "Extn type was not a post_handshake_auth type.");
    present = true;
}

// ---- The post-quantum share: a public key in the ClientHello, its ciphertext in the HelloRetryRequest ----

void tls13ClientHelloPQCKeyShare::encode(TLSV13SingleExtension& extension) {
    TLSV13Extension_PQCKeyShare share;
    // The kyber object keeps the private half of the pair, which decapsulate needs when the
    // HelloRetryRequest arrives. It must therefore stay the same object in getHellos() until then.
    share.key_exchange.setValue(owner.getHellos().pqcCryptoProcessor.kyber.generateKeyPair());
    write(extension, share);
}

void tls13ClientHelloPQCKeyShare::decode(TLSV13SingleExtension& extension) {
    demandServer("Clients cannot decode clienthello keyshare extns");
    const auto share = read<TLSV13Extension_PQCKeyShare>(extension, "Extn type was not a key_share type.");
    // Encapsulating leaves both the ciphertext and the shared secret in the kyber object.
    // tls13HelloRetryPQCKeyShare::encode takes them from there, so this step has to come first on
    // a server.
    if (!isTakenByKEM([&] { owner.getHellos().pqcCryptoProcessor.kyber.encapsulate(share.key_exchange.getValue()); }))
        refuse(Alert::illegalParameter, Code::badMessage);
    present = true;
}

void tls13HelloRetryPQCKeyShare::encode(TLSV13SingleExtension& extension) {
    tls13PQCCryptoProcessor& processor = owner.getHellos().pqcCryptoProcessor;
    processor.keySchedule.sharedSecret = processor.kyber.getSharedSecret();
    TLSV13Extension_PQCKeyShare share;
    share.key_exchange.setValue(processor.kyber.ciphertext);
    write(extension, share);
}

void tls13HelloRetryPQCKeyShare::decode(TLSV13SingleExtension& extension) {
    const auto share = read<TLSV13Extension_PQCKeyShare>(extension, "Extn type was not a key_share type.");
    // Without the negotiated mode, the share is parsed and accepted but not decapsulated, and the
    // key schedule stays as it was.
    if (settings().pqcDemoNegotiated) {
        tls13PQCCryptoProcessor& processor = owner.getHellos().pqcCryptoProcessor;
        if (!isTakenByKEM([&] { processor.kyber.decapsulate(share.key_exchange.getValue()); }))
            refuse(Alert::illegalParameter, Code::badMessage);
        // This is the counterpart of the assignment in encode: both sides now have the KEM's
        // secret in their key schedules.
        processor.keySchedule.sharedSecret = processor.kyber.getSharedSecret();
    }
    present = true;
}
