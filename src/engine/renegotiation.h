#pragma once

#include "cms/base/buffer.h"

class SSLHandle;
class HandshakeEngine;

// The peer of an established connection wants a new handshake. The settings decide; a refusal sends its alert and throws.
int answerHelloRequest(HandshakeEngine& protocol);        // client
int answerRenegotiationHello(HandshakeEngine& protocol);  // server

// Tells the application that new keys are about to replace those in use: by a renegotiation, or by a key update of TLS 1.3.
void callCipherReset(SSLHandle& shp);

// Goes on with the running handshake for a call that is no read. 0 once none is running; wantRead also when reads have to do the work, because one is
// inside or application data stand in the way. Only a call that is repeated may keep those for the reads.
int driveHandshake(HandshakeEngine& protocol, bool isRepeated);

// The same for a write without events, which sends nothing while data are held back. It waits for the peer, and beside a reader for that one.
// What the peer sends meanwhile is kept for the next reads; wantRead when that is too much.
int finishHandshakeBeforeData(HandshakeEngine& protocol);

// A renegotiation must not put another peer in the place of the first, where the environment insists on that. `certificate` is what the peer
// shows now, empty for none. A refusal sends its alert and throws.
void checkIdentity(HandshakeEngine& protocol, ZVTASNCBuffer certificate);

// True while a renegotiation has put another certificate into the session, of a chain or a resumed session, and the peer has not yet proved that
// it is its own. Data that come then belong to neither name.
bool isPeerChanging(const SSLHandle& shp);
