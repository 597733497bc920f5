#pragma once

#include "handshake/hello.h"

// How a server processes a ClientHello up to TLS 1.2, in the order of the steps in RcvClientHello. A negative result or an exception ends the
// handshake.

struct ClientHelloOffer {
    bool isV2Format = false;
    ZVTBuffer sessionId;
    ZVTBuffer cipherSuites;   // two bytes each, in either format
    ZVTBuffer v2CipherSpecs;  // the three-byte entries of an SSLv2-format hello
    ZVTBuffer extensions;     // the block with its length; empty: the hello has none
};

// Decodes the current hello, chooses the compression method, and processes the signalling suites.
int readClientHello(SSLV3Protocol& protocol, ClientHelloOffer& offer);

// Decide whether to resume a session. The result is in the session's newSession, and the hello's extensions can still change it.
void findOfferedSession(SSLV3Protocol& protocol, const ClientHelloOffer& offer);
void judgeResumption(SSLV3Protocol& protocol, bool wasResumed, bool hadLongTermSupport);  // call this after the extensions have been read
void settleResumption(SSLV3Protocol& protocol);                                           // the final check; adopts what the session has agreed on

// Chooses the own key and the cipher suite. The result is in negotiatedCipher.
int chooseSuite(SSLV3Protocol& protocol, const ClientHelloOffer& offer);
