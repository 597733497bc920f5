#pragma once

#include <cstdint>

class HandshakeEngine;

// Judges the whole handshake message in recordData by the table of states, and hands it to its operation; a message out of its place is refused with
// an alert and an exception. Reads nothing to get the message, so it serves whoever has put one together. Arguments and result are those of
// HandshakeEngine::StateMachine.
int takeHandshakeMessage(HandshakeEngine& protocol, std::uint8_t* buffer, int capacity, bool& done);
