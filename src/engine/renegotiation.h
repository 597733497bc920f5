#pragma once

#include "cms/base/buffer.h"

class SSLHandle;
class HandshakeEngine;

// The peer of an established connection wants a new handshake. The settings decide. A refusal sends its alert and throws. A client can also
// ignore the request.
int answerHelloRequest(HandshakeEngine& protocol);        // client
int answerRenegotiationHello(HandshakeEngine& protocol);  // server

// Tells the application that new keys are about to replace those in use: by a renegotiation, or by a key update of TLS 1.3.
void callCipherReset(SSLHandle& shp);

// Continues the current handshake for a call that is no read. Returns 0 once no handshake is running. Returns wantRead also if only a read can go on,
// because one is inside already, or because application data is in the way. Only a repeated call may set that data aside for the reads.
int driveHandshake(HandshakeEngine& protocol, bool isRepeated);

// Completes a handshake that holds back the data of a write without I/O events. Waits for the peer, or for a reader that is already inside. Data that
// the peer sends meanwhile is kept for the next reads; returns wantRead if there is too much of it.
int finishHandshakeBeforeData(HandshakeEngine& protocol);

// Ensures that a renegotiation does not replace the peer by another one, if the environment insists on that. `certificate` is what the peer shows
// now; empty for none. A refusal sends its alert and throws.
void checkIdentity(HandshakeEngine& protocol, ZVTASNCBuffer certificate);

// True while a renegotiation has put another certificate into the session, from a chain or a resumed session, and the peer has not yet proven that it
// owns it. Application data that arrives then belongs to neither identity.
bool isPeerChanging(const SSLHandle& shp);
