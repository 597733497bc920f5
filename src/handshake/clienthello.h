#pragma once

#include "handshake/hello.h"

// How a server takes a ClientHello up to TLS 1.2, in the order of the steps that RcvClientHello runs. Each one answers 0, or a negative code
// that ends the handshake, or throws.

struct ClientHelloOffer {
    bool isV2Format = false;
    ZVTBuffer sessionId;
    ZVTBuffer cipherSuites;   // two bytes each, in either format
    ZVTBuffer v2CipherSpecs;  // the three-byte entries of an SSLv2-format hello
    ZVTBuffer extensions;     // the block with its length; empty: the hello ends without one
};

// Takes the hello at hand apart, chooses the compression method and acts on the signalling suites.
int readClientHello(SSLV3Protocol& protocol, ClientHelloOffer& offer);

// Sessions. Resumed or new shows in the session's newSession, which the hello's extensions can still change.
void findOfferedSession(SSLV3Protocol& protocol, const ClientHelloOffer& offer);
void judgeResumption(SSLV3Protocol& protocol, bool wasResumed, bool hadLongTermSupport);  // once the extensions are read
void settleResumption(SSLV3Protocol& protocol);                                           // the last look; takes over what the session has agreed

// Own key and cipher suite: the result stands in negotiatedCipher.
int chooseSuite(SSLV3Protocol& protocol, const ClientHelloOffer& offer);
