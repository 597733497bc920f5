// ServerHelloDone: the server's flight is complete, and the client answers with its own.

#include "codec/numbers.h"
#include "handshake/hello.h"
#include "state/states.h"

int SSLV3Protocol::SendServerDone() {
    SSLV3Handshake message(HandshakeType::serverHelloDone, {});
    return SendHandshake(message);
}

int SSLV3Protocol::RcvServerDone() {
    SSLV3Handshake message;
    GetHandshakeFromSHP(message);

    // The answer to a CertificateRequest; suites without certificates do not need it.
    const bool isCertificateDue = shp->certificateRequested && !shp->pendingCipherSpec.withoutCertificate();
    if (isCertificateDue) {
        if (const int result = SendCertificate(); result < 0)
            return result;
    }
    if (const int result = SendClientKeyExchange(); result < 0)
        return result;
    if (isCertificateDue && shp->certificateOwed) {  // false if there was no certificate to send
        if (const int result = SendCertificateVerify(); result < 0)
            return result;
    }
    ChangeState(state_ChangeCipherSpecPending);
    return SendChangeCipherSpec();
}
