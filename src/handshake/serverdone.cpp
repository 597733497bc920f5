// ServerHelloDone: the server has said all, and the client answers with its whole flight.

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

    // What a CertificateRequest asks for; suites without certificates have no use for one.
    const bool isCertificateDue = shp->certificateRequested && !shp->pendingCipherSpec.withoutCertificate();
    if (isCertificateDue) {
        if (const int result = SendCertificate(); result < 0)
            return result;
    }
    if (const int result = SendClientKeyExchange(); result < 0)
        return result;
    if (isCertificateDue && shp->certificateOwed) {  // cleared when there was none to send
        if (const int result = SendCertificateVerify(); result < 0)
            return result;
    }
    ChangeState(state_ChangeCipherSpecPending);
    return SendChangeCipherSpec();
}
