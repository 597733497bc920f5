#pragma once

#include "codec/codes.h"
#include "codec/exceptions.h"
#include "codec/numbers.h"
#include "codec/stream/data.h"
#include "engine/alerts.h"
#include "handshake/versions.h"

// The way of a message body in and out, for all messages of this folder.

// Adds the header, and everything else that a message needs on its way. > 0 or a negative code.
int sendMessage(SSLV3Protocol& protocol, std::uint8_t type, ZVTFastBuffer body);

// The message at hand: `take` consumes it and enters it into the transcript, `peek` leaves it where it is until takeMessage is called.
zvtsslData takeBody(SSLV3Protocol& protocol, const char* traceName);
zvtsslData peekBody(SSLV3Protocol& protocol, const char* traceName);
void takeMessage(SSLV3Protocol& protocol);

void traceBytes(const char* title, ZVTASNCBuffer bytes);  // a dump of what is no secret

// Reads fields of a body. One that ends too early is refused.
template <class Read>
void readFields(SSLV3Protocol& protocol, Read&& read, Alert::Description alert = Alert::handshakeFailure, int code = Code::Engine::badPeer,
                const char* text = "message has wrong length.") {
    try {
        read();
    } catch (const zvtsslDissectorException&) {
        failWithAlert(protocol, alert, code, text);
    }
}
