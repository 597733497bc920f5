// Secure renegotiation (RFC 5746): every handshake on a protected connection contains the Finished values of the previous one.
//
//              first handshake    renegotiation
//   client     empty              client's
//   server     empty              client's, server's

#include "extension/methods.h"
#include "state/connection.h"
#include "state/environment/hellos.h"

namespace TLSExtnMethod {

namespace {

// An empty value still gives one byte of data, the zero length, so the extension has length 1 and
// not 0.
ZVTBuffer makeInfo(const ZVTBuffer& verifyData) {
    zvtsslDissector_Length1ByteVector renegotiated_connection;
    renegotiated_connection.setValue(verifyData);
    return encodeExtension(RI::type, encodeExtension(renegotiated_connection));
}

// Both peers must join the values in this order, or the comparison fails. Two values of 12 bytes
// make 24, which makeInfo sends as 25 with the length byte.
ZVTBuffer bothVerifyData(const SSLHandle& shp) {
    ZVTBuffer both = shp.clientVerifyData;
    both.append(shp.serverVerifyData);
    return both;
}

}  // namespace

// The minimum of one byte is the length itself. An empty result therefore means that the peer sent
// an empty value, not that its data was missing.
ZVTBuffer RI::readVerifyData(ZVTASNCBuffer extension) {
    const ZVTBuffer body = readBody(extension, "RI Length Not valid", 1);
    return decode<zvtsslDissector_Length1ByteVector>(body, "RI List Length Not valid").getValue();
}

ZVTBuffer RI::getExtensionRequest() {
    // On a protected connection the stored value is sent whatever the settings say; they decide
    // only about hellos before that.
    if (shp.renegotiation_protected)
        return makeInfo(shp.clientVerifyData);
    if (environment().hellos->renegotiationIndicationEnable && environment().hellos->renegotiationIndicationRiExtn)
        return makeInfo({});
    return {};
}

void RI::parseExtensionReply(ZVTASNCBuffer extension) {
    const ZVTBuffer received = readVerifyData(extension);
    // This branch does not depend on renegotiation_protected: while no values are stored, anything
    // that is not empty differs from them and is refused.
    if (!received.empty()) {
        if (!equalInConstantTime(received, bothVerifyData(shp)))
            refuse(Alert::handshakeFailure, "Server RI does not match our stored state data");
        return;
    }
    if (shp.renegotiation_protected)
        refuse(Alert::handshakeFailure, "zero length RI is illegal as we are in RI protected mode");
    // For the server, this is a first handshake; for this side, a renegotiation: so there is an attacker in the middle.
    if (shp.renegotiating)
        refuse(Alert::handshakeFailure, "Empty RI is illegal due renegotiation");
    // From now on, this side sends its stored value in each hello and refuses an empty reply.
    shp.renegotiation_protected = true;
}

ZVTBuffer RI::parseExtensionRequest(ZVTASNCBuffer extension) {
    // With the indication disabled, the extension is neither checked nor answered, and the
    // connection is not marked as protected.
    if (!environment().hellos->renegotiationIndicationEnable)
        return {};
    const ZVTBuffer received = extension.empty() ? ZVTBuffer() : readVerifyData(extension);
    if (received.empty()) {
        if (shp.renegotiation_protected)
            refuse(Alert::handshakeFailure, shp.renegotiating ? "zero length RI is illegal as we are in RI protected mode"
                                                              : "Empty RI is illegal as we are in RI protected mode");
        if (shp.renegotiating)
            refuse(Alert::handshakeFailure, "Empty RI is illegal due renegotiation");
        shp.renegotiation_protected = true;
        return makeInfo({});
    }
    // The client proves only its own Finished value, while the answer below contains both.
    if (!equalInConstantTime(received, shp.clientVerifyData))
        refuse(Alert::handshakeFailure, "Client RI does not match our stored state data");
    shp.renegotiation_protected = true;
    return makeInfo(bothVerifyData(shp));
}

}  // namespace TLSExtnMethod
