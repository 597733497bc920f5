#pragma once

#include <cstdint>

class HandshakeEngine;

// Checks the whole handshake message in recordData against the table of states, and calls its operation. A message in the wrong place is refused with
// an alert and an exception. Reads no input itself, so it also serves callers that have assembled the message. Arguments and result are those of
// HandshakeEngine::StateMachine.
int takeHandshakeMessage(HandshakeEngine& protocol, std::uint8_t* buffer, int capacity, bool& done);
