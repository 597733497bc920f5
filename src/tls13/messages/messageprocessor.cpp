/*
 * Turns away messages of an unexpected or unknown type.
 */
#include "tls13/messages/messageprocessor.h"

#include "codec/codes.h"
#include "codec/numbers.h"

void tls13HandshakeMessageProcessor::demandType(const TLSV13Handshake& message, unsigned type) const {
    if (message.hs_msg_type.get() != type)
        refuse(Alert::unexpectedMessage, Code::badPeer);
}

void tls13BadMessage::decode(TLSV13Handshake&) {
    refuse(Alert::unexpectedMessage, Code::badPeer);
}
void tls13BadMessage::encode(TLSV13Handshake&) {
    // Asking for such a message is a local state error, so no refusal is sent.
    throwError<ZVTSSLException>(Code::wrongState, "tls13BadMessage");
}
