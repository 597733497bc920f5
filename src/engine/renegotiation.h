#pragma once

class SSLV3Protocol;

// The peer of an established connection wants a new handshake. The settings decide; a refusal sends its alert and throws.
int answerHelloRequest(SSLV3Protocol& protocol);        // client
int answerRenegotiationHello(SSLV3Protocol& protocol);  // server
