#pragma once

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/stream/data.h"
#include "engine/alerts.h"
#include "handshake/versions.h"

// Reading and writing message bodies, for all messages of this folder.

// Adds the header and everything else that a message needs, and sends it. Returns > 0 or a negative code.
int sendMessage(SSLV3Protocol& protocol, std::uint8_t type, ZVTFastBuffer body);

// The current message: `take` removes it from the input and adds it to the transcript; `peek` leaves it in the input until takeMessage is called.
zvtsslData takeBody(SSLV3Protocol& protocol, const char* traceName);
zvtsslData peekBody(SSLV3Protocol& protocol, const char* traceName);
void takeMessage(SSLV3Protocol& protocol);

void traceBytes(const char* title, ZVTASNCBuffer bytes);  // dumps bytes that are not secret

// Reads fields of a body. If the body ends too early, the message is refused.
template <class Read>
void readFields(SSLV3Protocol& protocol, Read&& read, Alert::Description alert = Alert::handshakeFailure, int code = Code::Engine::badPeer,
                const char* text = "message has wrong length.") {
    try {
        read();
    } catch (const zvtsslDissectorException&) {
        failWithAlert(protocol, alert, code, text);
    }
}
