// NextProtocol: under the new keys, the client names the application protocol that it has chosen from the server's list.

#include "codec/codes.h"
#include "handshake/hello.h"

// Nothing to send at this level; 0 means success, as in the TLS method below.
int SSLV3Protocol::SendNextProtocol(bool) {
    return 0;
}

int TLSV10Protocol::SendNextProtocol(bool record) {
    SSLV3Handshake_NP message;
    if (shp->selectedNextProtocol)
        message.selected_protocol.setValue(*shp->selectedNextProtocol);
    zvtsslData encoded;
    message.encode(encoded);
    const ZVTFastBuffer& bytes = encoded.getBuffer();
    const int length = static_cast<int>(bytes.getLength());
    if (record) {
        // The saved copy and the type come from the same encoded bytes that are written below.
        SaveV3Msg(true, bytes.getValue(), length);
        shp->lastSentType = bytes[0];
    }
    const int result = WriteHskMsg(bytes.getValue(), length);
    // A positive result, such as 71, becomes 0; a negative code passes through.
    return result > 0 ? 0 : result;
}

int TLSV10Protocol::RcvNextProtocol() {
    SSLV3Handshake_NP message;
    try {
        shp->decodeCurrentRecord(message);
    } catch (const ZVTException&) {
        failWithAlert(*this, Alert::decodeError, Code::Engine::badMessage, "NPN Receive Next Protocol");
    }
    // The choice is stored before the message is taken from the input. A body that cannot be
    // decoded ends in the alert above, with the earlier choice untouched.
    shp->selectedNextProtocol = message.selected_protocol.value;
    SSLV3Handshake taken;
    return GetHandshakeFromSHP(taken);
}
